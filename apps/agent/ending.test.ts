/*
 * Checks on real processes that nothing the agent started outlives it. The tests learn the pids of
 * the agent, its tool server, a shell command or a script, bring about an end, and poll until they
 * are gone. The ends differ: a signal, a killed starter, an output nobody reads, a session that
 * doesn't exist.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { isAlive, killTree } from '#common';
import { modelScript } from '#tests/doubles/model';
import { notOnWindows, until } from '#tests/support';
import { agentBench, ENTRY, serverRow } from './bench.fixture.ts';

test('a run ends with whoever started it, and with it all that it started', notOnWindows, async (t) => {
  const { model, workspace, home } = await agentBench(t);
  const patch = path.join(home, 'servers.patch.yml');
  fs.writeFileSync(patch, serverRow('eyes', { FIXTURE_STAYS: '1' }));
  const work = [
    { tool: 'look', input: { what: 'pid' } },
    { tool: 'bash', input: { command: 'echo $$ > pid; sleep 600' } },
  ];
  const env = {
    ...process.env,
    DEEPSEEK_BASE_URL: model.url,
    DEEPSEEK_API_KEY: 'key',
    DSH_HOME: home,
    DSH_PERMISSION_MODE: 'danger-full-access',
  };
  // A process between the test and the agent, so that it can be killed as the starter. It passes
  // on the agent's output and prints the agent's pid, which comes first because data can't arrive
  // before this code has run through.
  const program = `
    const args = ${JSON.stringify([ENTRY, '--patch', patch, '--json', modelScript(...work)])};
    const agent = require('node:child_process').spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'ignore'], detached: true });
    agent.stdout.on('data', (text) => process.stdout.write(text));
    console.log(agent.pid);`;
  for (const ending of ['agent asked to end', 'starter killed']) {
    const starter = spawn(process.execPath, ['-e', program], {
      cwd: workspace,
      env,
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    t.after(() => starter.kill('SIGKILL'));
    let output = '';
    starter.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
    const file = path.join(workspace, 'pid');
    // An empty file gives an empty string, which counts as not yet there, so a file just created
    // but not yet written is waited out.
    const command = Number(
      await until('the command', () => fs.existsSync(file) && fs.readFileSync(file, 'utf8').trim()),
    );
    // Parsing stops at the line break after the pid, whatever JSON follows.
    const agent = Number.parseInt(output, 10);
    const server = Number((await until('the answer of the server', () => /"result":"(\d+)"/.exec(output)))[1]);
    assert.ok([agent, server, command].every(isAlive));
    // A killed starter can't pass anything on: the agent has to notice by itself, from its changed
    // parent or its broken output. The SIGTERM goes to the agent alone, which then has to end the
    // others.
    if (ending === 'starter killed') starter.kill('SIGKILL');
    else process.kill(agent, 'SIGTERM');
    await until(`the end of all: ${ending}`, () => ![agent, server, command].some(isAlive));
    // Otherwise the second round would find the pid of the first command and take it for its own.
    fs.rmSync(file);
  }
});

test('a run that nobody hears, or that can’t begin, leaves nothing behind', notOnWindows, async (t) => {
  const { start } = await agentBench(t);
  const patch = serverRow('eyes', { FIXTURE_STAYS: '1' });
  // Without a session id the agent begins and waits on a model that hangs, with its output closed;
  // with an unknown one it fails at the start, after the same patch with a server.
  for (const session of [undefined, 'session-gone']) {
    const { child, ended } = start([[{ hang: true }]], { patch, session });
    if (!session) child.stdout!.destroy();
    await ended;
    await until(`the end of its process group: ${session}`, () => {
      try {
        // Signal 0 sends nothing and only asks whether the group still has a process. It throws
        // once there is none, which is the end awaited here.
        return !process.kill(-child.pid!, 0);
      } catch {
        return true;
      }
    });
  }
});

test('a script ends with the run, also when that is killed', notOnWindows, async (t) => {
  const { start, workspace } = await agentBench(t);
  // The endless loop never gives way, so the script can neither finish nor react to an event; it
  // has to be stopped from outside.
  const code = "(await import('node:fs')).writeFileSync('pid', String(process.pid)); for (;;);";
  const { child } = start([{ tool: 'script', input: { code } }]);
  const file = path.join(workspace, 'pid');
  // An empty file parses to NaN, which also counts as not yet.
  const script = await until(
    'the script',
    () => fs.existsSync(file) && Number.parseInt(fs.readFileSync(file, 'utf8'), 10),
  );
  // If the check below fails, the loop would go on using a processor after the tests.
  t.after(() => isAlive(Number(script)) && process.kill(Number(script), 'SIGKILL'));
  killTree(child);
  await until('its end', () => !isAlive(Number(script)));
});
