import { asRecord, Refusal } from '#common';
import { type Answer, answer } from '#server';

/** The market said no, or nothing at all. The page gets the market's own status, and its words where it had any. */
export class MarketRefusal extends Refusal {
  readonly status: number;

  constructor(status: number, reason: string, message: string, detail?: Record<string, unknown>) {
    super(reason, message, detail);
    this.status = status;
  }
}

/** Runs what the market may refuse. A page then gets the market's own status, which is the code as well. */
export async function relayed<Data>(work: () => Promise<Data>): Promise<Data | Answer<never>> {
  try {
    return await work();
  } catch (error) {
    if (!(error instanceof MarketRefusal)) throw error;
    const { status, reason, message, detail } = error;
    return answer({ status, body: { code: status, reason, message, ...asRecord(detail) } });
  }
}
