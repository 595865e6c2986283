import { Refusal } from '#common';

/** The market said no, or nothing at all. The page gets the market's own status, and its words where it had any. */
export class MarketRefusal extends Refusal {
  readonly status: number;

  constructor(status: number, reason: string, message: string, detail?: Record<string, unknown>) {
    super(reason, message, detail);
    this.status = status;
  }
}
