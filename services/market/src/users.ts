/** Everybody's one account in the system. Each operation takes the market's data folder first, and throws refusals. */
export { ROLES, SERVICE_KEYS, SERVICE_VALUES } from '#contracts/market-people';
export {
  decide,
  getById,
  listUsers,
  resetPassword,
  setGrants,
  setServices,
  setStatus,
} from './people/users/administration.ts';
export { publicUser } from './people/users/record.ts';
export { ensureBuiltins, type Registration, register } from './people/users/registration.ts';
export { isValidEmail, isValidPassword, isValidPhone, validateServices } from './people/users/rules.ts';
export {
  authenticate,
  authenticatePassword,
  type Credentials,
  changePassword,
  login,
  logout,
  type SignedIn,
} from './people/users/sign-in.ts';
