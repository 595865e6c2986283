export interface MarketFailure {
  ok: false;
  /** A fixed code, such as `signature_invalid`. */
  error: string;
  /** More for a person to go by; may be empty. */
  detail: string;
}

export function failure(error: string, detail = ''): MarketFailure {
  return { ok: false, error, detail };
}
