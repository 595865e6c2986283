import { carryOut, closeTicket } from '#capability';
import { asRecord, describeError, Refusal } from '#common';
import { type ApprovalTicket, WRITE_IN_DOUBT } from '#contracts/capability';
import type { Parts } from './parts.ts';

const CONNECTOR = 'connector:';

/** Carries out what has just been approved: once, by the capability or the connector that held it. */
export function executeTicket(
  ticket: ApprovalTicket,
  { capabilities, getDriver }: Pick<Parts, 'capabilities' | 'getDriver'>,
) {
  if (!ticket.capabilityId.startsWith(CONNECTOR)) return carryOut(ticket, () => capabilities.executeApproved(ticket));
  const [connectorId = '', ...rest] = ticket.capabilityId.slice(CONNECTOR.length).split(':');
  const driver = getDriver(connectorId);
  if (!driver) throw new Refusal('connector_not_configured', `连接器未启用：${connectorId}`);
  const command = rest.join(':'); // it may hold colons of its own, and the approver has read all of it
  return carryOut(ticket, async () => {
    const act = async () => driver.callService(ticket.deviceCode ?? '', command, ticket.params ?? {});
    const result = await act().catch(explainDoubt);
    closeTicket(ticket.id, result);
    return result;
  });
}

/** The connector had the command when it fell silent: whoever asks again may send it twice. */
function explainDoubt(fault: unknown): never {
  const { code } = asRecord(fault);
  if (code !== 'connector_timeout' && code !== 'connector_exited') throw fault;
  throw new Error(`${describeError(fault)}；${WRITE_IN_DOUBT}`);
}
