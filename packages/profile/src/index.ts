// Whose client this is: its services, its brand, its folders and the market account signed in to.
export { brandCssVars, brandFile, DEFAULT_BRAND, readBrand, saveBrand, validateBrand } from './brand.ts';
export {
  agentHome,
  ensureFolder,
  isWorkspaceThere,
  missingWorkspace,
  readWorkspaceDir,
  USER_DATA_APP_DIR,
  userDataRoot,
} from './folders.ts';
export {
  installMarketSessionFile,
  marketSession,
  marketSessionFile,
  marketToken,
  readMarketSessionDoc,
  SESSION_LIFETIME_MS,
  userMarketSessionFile,
  writeMarketSessionDoc,
} from './market-session.ts';
export {
  deleteServiceProfile,
  gatewayBase,
  keepDataKey,
  type ProfileChange,
  resetServicesConfig,
  saveServiceProfile,
  servicesConfig,
  servicesPublicView,
  switchServiceProfile,
} from './services.ts';
export {
  activeServiceProfile,
  installServicesFile,
  normalizeServicesDoc,
  readServicesDoc,
  servicesFile,
  userServicesFile,
} from './services-document.ts';
