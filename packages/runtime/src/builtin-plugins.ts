export { capabilityPath, DEFAULT_ENGINE_ROWS, readEngineRows, writeEngineRows } from './builtin-plugins/agent-rows.ts';
export { buildBuiltinPatch, capabilityNotices, patchPath, writeBuiltinPatch } from './builtin-plugins/patch.ts';
export {
  configPath,
  DEFAULTS,
  defaultConfig,
  LIMITS,
  PROVIDER_IDS,
  PROVIDERS,
  readBuiltinConfig,
  TIMEZONES,
  validateBuiltinConfig,
  writeBuiltinConfig,
} from './builtin-plugins/settings.ts';
