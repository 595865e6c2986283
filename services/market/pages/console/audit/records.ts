/** Something that was done at the market. */
export interface AuditRecord {
  at: string;
  actor: string;
  action: string;
  /** What was acted on, such as `dev:<id>`. */
  target: string;
  detail?: Record<string, unknown>;
}
