/** A malformed configuration or data record. The message is one sentence that names it and may be shown as it is. */
export class AuthorizationConfigError extends Error {
  override readonly name = 'AuthorizationConfigError';
  readonly detail: unknown;

  constructor(message: string, detail: unknown = null) {
    super(message);
    this.detail = detail;
  }
}

export function isConfigError(fault: unknown): fault is AuthorizationConfigError {
  return fault instanceof AuthorizationConfigError;
}
