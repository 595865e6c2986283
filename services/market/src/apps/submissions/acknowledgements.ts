import { asRecord, isAbsent, isRecord, Refusal, textOf } from '#common';
import type { GateCheck, ReviewRecord } from '#contracts/market-apps';

/** What a person may let pass although no machine could confirm it. */
const ACKABLE_GATES = ['backend'];
const SHORTEST_REASON = 6;

export type Acknowledgements = NonNullable<ReviewRecord['acknowledgements']>;

/** The reason for each gate that the reviewer lets pass. */
export function parseAck(ack: unknown): Map<string, string> {
  if (isAbsent(ack)) return new Map();
  if (!isRecord(ack)) throw new Refusal('bad_ack', 'ack 必须是对象：{ backend: { reason } }');
  return new Map(Object.entries(ack).map(([id, given]) => [id, reasonFor(id, given)]));
}

function reasonFor(id: string, given: unknown): string {
  if (!ACKABLE_GATES.includes(id))
    throw new Refusal('bad_ack', `ack 里出现未知的关：${id}（只接受 ${ACKABLE_GATES.join(' / ')}）`);
  const reason = textOf(asRecord(given).reason);
  if (reason.length < SHORTEST_REASON)
    throw new Refusal('bad_ack', `ack.${id}.reason 至少 6 个字（写清楚为什么可以放行，会写进审计）`);
  return reason;
}

/** The checks with what was acknowledged. A gate that asks for nothing this time takes no acknowledgement. */
export function applyAcks(
  checks: GateCheck[],
  reasons: Map<string, string>,
  by: string,
): { checks: GateCheck[]; acknowledgements: Acknowledgements } {
  const at = new Date().toISOString();
  const acknowledgements: Acknowledgements = [];
  const applied = checks.map((check) => {
    const reason = reasons.get(check.id);
    if (!reason || !check.requiresAck) return check;
    acknowledgements.push({ check: check.id, reason, by, at });
    const detail = `${check.detail}（管理员已确认：${reason}）`;
    return { ...check, detail, acknowledged: true, ackReason: reason, ackBy: by, ackAt: at };
  });
  return { checks: applied, acknowledgements };
}
