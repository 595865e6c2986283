// What the pages of an app may do in a browser that runs them for somebody.

/** They load from their own origin, and ask nobody else. */
const OWN_ORIGIN = [
  "default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob:",
  "connect-src 'self'",
  "img-src 'self' data: blob:",
  "style-src 'self' 'unsafe-inline'",
  "script-src 'self' 'unsafe-inline' 'unsafe-eval'",
];

/** Sent with each page of a published web app: besides, its own origin alone may frame it. */
export const RUN_CSP = [...OWN_ORIGIN, "frame-ancestors 'self'"].join('; ');

/** Sent with the files of an app in the workspace: the client's pages frame it from another port. */
export const PREVIEW_CSP = [...OWN_ORIGIN, "form-action 'self'"].join('; ');

/**
 * Added to what the back end of a hosted app answers: opened as a page, it must not act as one of the service that passes
 * it on.
 */
export const FROM_AN_APP = { 'content-security-policy': 'sandbox' };
