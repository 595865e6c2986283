// npm run approve: shows what the agent wants to switch and lets it go, one by one.
// Outside the demonstration DATA_AUTH_ADMIN_TOKEN names the administrator's token, as at the start.
import { createInterface } from 'node:readline/promises';
import { type FetchResult, plainLine } from '#common';
import { askService, type ServiceReply } from '#contracts/ask-service';
import type { Call, PathValues } from '#contracts/call';
import { type ApprovalTicket, approveHeldWrite, heldWrites } from '#contracts/capability';
import { demoApprover } from './lib/demo.ts';

const own = process.env.DATA_AUTH_ADMIN_TOKEN;
const { gateway, token } = own
  ? { gateway: `http://127.0.0.1:${process.env.MOCK_PORT || 18080}`, token: own }
  : (demoApprover() ?? fail('Set DATA_AUTH_ADMIN_TOKEN to the token that Tarnello was started with.'));

const { approvals: waiting } = await ask(heldWrites, {}, { status: 'pending' });
if (!waiting.length) console.log('Nothing waits for approval.');
const terminal = createInterface({ input: process.stdin, output: process.stdout });
const left = new AbortController();
terminal.once('close', () => left.abort());
for (const ticket of waiting.reverse()) {
  const question = terminal.question(`${describe(ticket)}\nApprove it? [y/N] `, { signal: left.signal });
  const answer = await question.catch(() => ''); // who closes the terminal approves nothing
  if (!/^y(es)?$/i.test(answer.trim())) continue;
  const reply = await send(approveHeldWrite, { id: ticket.id }, {});
  if (reply.ok) console.log(`Approved: ${reply.data.status}.`);
  else if (reply.status)
    console.error(reasonOf(reply)); // somebody else was faster, or the device failed: the others still wait
  else fail(reasonOf(reply));
}
terminal.close();

function describe({ id, deviceCode, capabilityId, params, createdAt }: ApprovalTicket): string {
  const { code, value } = params;
  const change = code ? `${code} = ${JSON.stringify(value)}` : capabilityId;
  return plainLine(`${change} on ${deviceCode} (${id}, asked ${new Date(createdAt).toLocaleTimeString()})`);
}

async function ask<Sent, Given>(call: Call<Sent, Given>, values: PathValues, sent: Sent): Promise<Given> {
  const reply = await send(call, values, sent);
  return reply.ok ? reply.data : fail(reasonOf(reply));
}

function send<Sent, Given>(call: Call<Sent, Given>, values: PathValues, sent: Sent): Promise<ServiceReply<Given>> {
  return askService(gateway, call, values, sent, { headers: { 'x-data-auth-admin': token }, timeoutMs: 30_000 });
}

function reasonOf({ status, json, error }: Pick<FetchResult, 'status' | 'json' | 'error'>): string {
  if (error) return `Tarnello doesn't answer at ${gateway} (${error}). Start it first.`;
  // with a data service set up, the gateway has no approvals of its own
  if (status === 404 && !json?.reason) return 'Approvals are decided in the workbench of your data service.';
  if (status === 403) return `${json?.message} Set DATA_AUTH_ADMIN_TOKEN to the token that Tarnello was started with.`;
  return json?.message ?? `HTTP ${status}`;
}

function fail(text: string): never {
  console.error(text);
  process.exit(1);
}
