/**
 * The profiles under which people publish apps. Each operation takes the market's data folder first, and throws
 * refusals.
 */
export { closeApply, createApply, decideApply, listApplies, reconcileApplies } from './people/devs/applies.ts';
export { decide, ensureForUser, findByEmail, listDevs, quotaOf, setQuota, setStatus } from './people/devs/profiles.ts';
export { authenticate, type DevSignedIn, login, logout, signIn, sso } from './people/devs/sign-in.ts';
export { isValidEmail, isValidPassword, isValidPhone } from './people/users/rules.ts';
