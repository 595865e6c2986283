export {
  type AdminSession,
  type AdminSessionOptions,
  adminSession,
  SIGN_IN_STATUSES,
  type SignedIn,
} from './admin-session.ts';
export { type CookieOptions, clearCookie, parseCookies, sentToken, writeCookie } from './cookies.ts';
export { hashPassword, isPassword, type PasswordHash, passwordOf } from './passwords.ts';
export { clientAddress, type GuardPolicy, type SignInGuard, signInGuard } from './sign-in-guard.ts';
export {
  type Claims,
  expiryFirst,
  type SignedForm,
  type SignedValues,
  signatureOf,
  signedValues,
  subjectFirst,
  type ValueFault,
  type Verified,
} from './signed-values.ts';
