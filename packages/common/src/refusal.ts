/**
 * Feature code says no with this. `reason` is for programs, `message` for people, `detail` is whatever helps them on.
 * It knows nothing of HTTP: each service has one table from reasons to statuses and one form in which it answers.
 * Where nobody but programs reads along, the reason is the message.
 */
export class Refusal<Reason extends string = string> extends Error {
  override name = 'Refusal';
  readonly reason: Reason;
  readonly detail: unknown;

  constructor(reason: Reason, message: string = reason, detail?: unknown) {
    super(message);
    this.reason = reason;
    this.detail = detail;
  }
}
