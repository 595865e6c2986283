/*
 * Writes a configuration into a temporary folder, runs nginx on it in the foreground, and returns
 * once the port answers.
 */
import { spawn } from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { endOf } from '#common';
import { until } from './support.ts';

/** Runs nginx with these lines in its `http` block until the test has ended. `port` is one that they name. */
export async function startNginx(t: TestContext, http: string, port: number): Promise<void> {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarnello-'));
  // nginx's default places for these may not be writable for the user who runs the tests.
  const places = ['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map((name) => `${name}_temp_path ${folder};`);
  const config = path.join(folder, 'nginx.conf');
  fs.writeFileSync(
    config,
    `daemon off; pid ${folder}/pid; events {} error_log stderr crit; http { ${places.join(' ')}\n${http}\n}`,
  );
  const nginx = spawn('nginx', ['-p', folder, '-e', 'stderr', '-c', config], { stdio: 'inherit' });
  const ended = endOf(nginx);
  // The folder goes only after nginx has ended, as its pid and temporary files lie there.
  t.after(async () => {
    nginx.kill();
    await ended;
    fs.rmSync(folder, { recursive: true });
  });
  const answer = until('nginx', () => fetch(`http://127.0.0.1:${port}/`, { redirect: 'manual' }).catch(() => null));
  // An nginx that ends early, say over a faulty line in `http`, fails the test at once.
  await Promise.race([answer, ended.then((code) => Promise.reject(new Error(`nginx ended with ${code}`)))]);
}
