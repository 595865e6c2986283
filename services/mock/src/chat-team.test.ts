/*
 * Writes session files of sub-agents into a temporary home, hands `buildTeam` the tool steps of a
 * cancelled turn, and compares the members it returns. Steps and files overlap only in part, so
 * members come from both, from a step alone or from a file alone. The environment must point to
 * the temporary folders before `buildTeam` runs, since it looks up the sessions there.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { TraceStep } from '#contracts/chat';
import { sessionDirName } from '#runtime';
import { setEnv, tempDir } from '#tests/support';
import { buildTeam } from './chat-team.ts';

const ROOT = 'session-root';

function dispatch(callId: string, result: string): TraceStep {
  const input = { description: `派 ${callId}`, prompt: `做 ${callId}` };
  return { seq: 1, callId, name: 'subagent', t: 12, status: 'completed', input, result, resultTruncated: false };
}

test('the team of a past turn is rebuilt from its steps and from what its sub-agents left', (t) => {
  const folder = tempDir(t);
  const workspace = path.join(folder, 'workspace');
  setEnv(t, { DAVUDOV_DSH_HOME: path.join(folder, 'home'), DAVUDOV_WORKSPACE: workspace });
  const at = Date.now();
  const child = (id: string, parentSession: string, createdAt: number, ...events: object[]) => {
    const file = path.join(folder, 'home/sessions', sessionDirName(workspace), id, 'session.v4.jsonl');
    fs.mkdirSync(path.dirname(file), { recursive: true });
    const lines = [{ type: 'session', id, createdAt, cwd: workspace, parentSession }, ...events];
    fs.writeFileSync(file, lines.map((line) => `${JSON.stringify(line)}\n`).join(''));
  };
  const wrote = { type: 'tool/call', data: { name: 'write', arguments: { file_path: path.join(workspace, 'a.md') } } };
  // Has no end of its own, so the cancelled turn gives it the status `cancelled`. Its label also
  // wins over the description in the step.
  child('child-1', ROOT, at + 10, { type: 'subagent/descriptor', data: { label: '查表' } }, wrote);
  // No step names this one; it joins the team through its parent `child-1`. Its own end keeps it
  // `done` in a cancelled turn.
  child('child-2', 'child-1', at + 20, { type: 'turn/end', time: at + 50, data: { reason: { kind: 'completed' } } });
  // Created 60 s before the turn, far beyond the 5 s that are allowed, so it is left out.
  child('child-old', ROOT, at - 60_000);
  child('child-other', ROOT, at + 30); // another turn of the same chat dispatched it

  // `c2` lost its id to the cut and `c3` names a session without a file: both stay as bare members
  // with a note. `c4` is no dispatch, hence a count of 3.
  const trace = [
    dispatch('c1', 'started subagent child-1'),
    dispatch('c2', 'started sub…[truncated]'),
    dispatch('c3', 'started subagent child-gone'),
    { ...dispatch('c4', ''), name: 'read' },
  ];
  const team = buildTeam({ sessionId: ROOT, turnId: '7', at, trace, turnStatus: 'cancelled' });
  assert.deepEqual(
    team.agents.map(({ agentId, parentId, name, prompt, status, files, t: start, note = '' }) => [
      agentId,
      parentId,
      name,
      prompt,
      status,
      files.join(),
      start,
      note.slice(0, 3),
    ]),
    [
      ['child-1', ROOT, '查表', '做 c1', 'cancelled', 'a.md', at + 10, ''],
      ['', ROOT, '派 c2', '做 c2', 'done', '', 12, '这次派'],
      ['child-gone', ROOT, '派 c3', '做 c3', 'done', '', 12, '子会话'],
      ['child-2', 'child-1', '子智能体', undefined, 'done', '', at + 20, ''],
    ],
  );
  assert.deepEqual([team.source, team.dispatchCount, team.control.cancelSupported], ['sessions', 3, false]);

  // Without any session below the root, the source falls back to `trace`.
  const bare = buildTeam({ sessionId: 'session-none', turnId: '8', at, trace: [], turnStatus: 'ok' });
  assert.deepEqual([bare.agents, bare.source, bare.dispatchCount], [[], 'trace', 0]);
});
