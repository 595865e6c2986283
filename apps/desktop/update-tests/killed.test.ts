/*
 * Stops an install plan at one chosen point after another and checks that ordinary starts
 * afterwards lead to version 1.1.0 with the user's files in place. The stop is a promise that
 * stays pending, which leaves the files as a killed process would. The test then writes the
 * records that a real handover would have left, and counts the starts until the client runs.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { test } from 'node:test';
import { readJson } from '#common';
import { until } from '#tests/support';
import type { InstallSteps } from '../update-install/steps.ts';
import { installation } from './installation.fixture.ts';

test('wherever it is killed, the next starts end with a whole client', async (t) => {
  let ended = false;
  const end = () => {
    ended = true;
    return new Promise<never>(() => {});
  };
  /** Renames until the one that is named, and ends after it or before it. */
  const renameUntil = (last: number, after: boolean) => {
    // With `last` 2 and `after` false, the first rename happens and the second call ends without
    // renaming; with `after` true the second rename happens too, and then it ends.
    let count = 0;
    return (from: string, to: string) => {
      if (++count < last || after) fs.renameSync(from, to);
      return count < last ? undefined : end();
    };
  };
  // No health report sends the plan on its way back, where the counted renames take place.
  const broken = { waitForHealth: async () => null };
  const half = (client: Client) => () => {
    client.replace();
    return end();
  };
  const comeUp = (client: Client) => () => {
    client.write(`updates/health/${client.request.healthToken}.ok`, JSON.stringify({ version: '1.1.0' }));
    return end();
  };
  type Client = ReturnType<typeof installation>;
  const cases: [when: string, steps: (client: Client) => Partial<InstallSteps>, starts: number][] = [
    ['before the copy', () => ({ statfsImpl: end }), 2],
    ['while installing', (client) => ({ spawnInstaller: half(client) }), 3],
    ['before the new version starts', () => ({ launchApp: end }), 3],
    ['while it starts', () => ({ waitForHealth: end }), 3],
    ['once it has come up', (client) => ({ waitForHealth: comeUp(client) }), 1],
    ...[1, 2, 3, 4, 5].flatMap((step) =>
      [false, true]
        .filter((after) => step !== 3 || !after) // then there is no client to start; it takes a person, for a moment
        .map((after): [string, () => Partial<InstallSteps>, number] => [
          `in step ${step} of the way back, ${after}`,
          () => ({ ...broken, renameImpl: renameUntil(step, after) }),
          3,
        ]),
    ),
  ];
  for (const [when, steps, starts] of cases) {
    const client = installation(t);
    const pending = client.sign();
    // Shared by the cases, so it must be reset before the next plan runs, or `until` would return
    // at once.
    ended = false;
    void client.run(steps(client));
    await until(`the end ${when}`, () => ended);
    client.write('updates/pending.json', JSON.stringify({ ...pending, failures: 1 }));
    client.write('updates/install-request.json', JSON.stringify(client.request));
    const run = readJson<object>(client.at('updates/installing.json'), {});
    // The plan ran inside this living process. 2 ** 22 + 1 is 4194305, above the highest pid Linux
    // gives out, so the record now names a process that is gone.
    client.write('updates/installing.json', JSON.stringify({ ...run, pid: 2 ** 22 + 1 }));
    assert.deepEqual(await client.startUntilItRuns(), { starts, version: '1.1.0' }, when);
    assert.deepEqual(client.files(), [['config', 'dsh-home', 'var', 'version.json'], ['app']], when);
    for (const name of ['config/mine.json', 'var/data.txt', 'dsh-home/var/deep.txt']) {
      assert.ok(client.has(`install/resources/app/${name}`), `${when}: ${name}`);
    }
  }
});
