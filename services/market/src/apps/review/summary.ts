import type { GateCheck } from '#contracts/market-apps';

/** A version that fails one of these can't be published. */
export const HARD_GATES: ReadonlySet<string> = new Set([
  'signature',
  'content',
  'backend',
  'connector',
  'capability_scope',
  'data_scope',
  'data_key',
  'cs_structure',
]);

export interface GateSummary {
  pass: boolean;
  failed: GateCheck[];
  /** Those that a person still has to confirm. */
  needsAck: GateCheck[];
  /** What stands in the way: what failed, then what waits for a person. */
  hard: GateCheck[];
  hardFailed: GateCheck[];
  hardAck: GateCheck[];
}

export function summarize(checks: GateCheck[]): GateSummary {
  const isHard = ({ id }: GateCheck) => HARD_GATES.has(id);
  const failed = checks.filter(({ ok }) => ok === false);
  const needsAck = checks.filter(({ ok, requiresAck, acknowledged }) => ok === null && requiresAck && !acknowledged);
  const hardFailed = failed.filter(isHard);
  const hardAck = needsAck.filter(isHard);
  const hard = [...hardFailed, ...hardAck];
  return { pass: hard.length === 0, failed, needsAck, hard, hardFailed, hardAck };
}
