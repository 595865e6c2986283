/** `replay` stands in the history: what became of it is told by the messages after it. */
export type PlanState = 'fresh' | 'replay' | 'executed' | 'cancelled';

export interface Plan {
  text: string;
  state: PlanState;
  foot: string;
  /** The plan itself can be read. */
  open: boolean;
}
