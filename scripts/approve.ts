// npm run approve: shows what the agent wants to switch and lets it go, one by one.
// Outside the demonstration DATA_AUTH_ADMIN_TOKEN names the administrator's token, as at the start.
import { createInterface } from 'node:readline/promises';
import { type FetchResult, fetchJson, plainLine } from '#common';
import type { ApprovalTicket } from '#contracts/capability';
import { demoApprover } from './lib/demo.ts';

const own = process.env.DATA_AUTH_ADMIN_TOKEN;
const { gateway, token } = own
  ? { gateway: `http://127.0.0.1:${process.env.MOCK_PORT || 18080}`, token: own }
  : (demoApprover() ?? fail('Set DATA_AUTH_ADMIN_TOKEN to the token that Tarnello was started with.'));

const waiting: ApprovalTicket[] = (await ask('/approvals?status=pending')).approvals;
if (!waiting.length) console.log('Nothing waits for approval.');
const terminal = createInterface({ input: process.stdin, output: process.stdout });
const left = new AbortController();
terminal.once('close', () => left.abort());
for (const ticket of waiting.reverse()) {
  const question = terminal.question(`${describe(ticket)}\nApprove it? [y/N] `, { signal: left.signal });
  const answer = await question.catch(() => ''); // who closes the terminal approves nothing
  if (!/^y(es)?$/i.test(answer.trim())) continue;
  const { status } = await ask(`/approvals/${ticket.id}/approve`, {});
  console.log(`Approved: ${status}.`);
}
terminal.close();

function describe({ id, deviceCode, capabilityId, params, createdAt }: ApprovalTicket): string {
  const { code, value } = params;
  const change = code ? `${code} = ${JSON.stringify(value)}` : capabilityId;
  return plainLine(`${change} on ${deviceCode} (${id}, asked ${new Date(createdAt).toLocaleTimeString()})`);
}

// biome-ignore lint/suspicious/noExplicitAny: each caller knows what it asks for
async function ask(path: string, body?: object): Promise<any> {
  const reply = await fetchJson(gateway + path, { headers: { 'x-data-auth-admin': token }, body, timeoutMs: 30_000 });
  return reply.ok ? reply.json.data : fail(reasonOf(reply));
}

function reasonOf({ status, json, error }: FetchResult): string {
  if (error) return `Tarnello doesn't answer at ${gateway} (${error}). Start it first.`;
  // with a data service set up, the gateway has no approvals of its own
  if (status === 404 && !json?.reason) return 'Approvals are decided in the workbench of your data service.';
  return json?.message ?? `HTTP ${status}`;
}

function fail(text: string): never {
  console.error(text);
  process.exit(1);
}
