// Runs an app through its whole life in containers of the environment service, on the server where that service runs.
// ENV_BASE, ENV_TOKEN and APP_ID name the service, its token and the app.
import { cutUnits, fetchJson, inTries, runChild, withoutSlash } from '#common';
import { type Call, type PathValues, requestOf } from '#contracts/call';
import { deployToVm } from '#contracts/environment-releases';
import * as calls from '#contracts/environments';
import { replyOf } from './lib/ask.ts';
import { checkList, endWith } from './lib/checks.ts';

/**
 * ask puts the address of a call straight behind this base, so a slash at its end would come out
 * doubled.
 */
const base = withoutSlash(process.env.ENV_BASE || 'http://127.0.0.1:8095');
const appId = process.env.APP_ID || 'pump-card-demo';
const token = process.env.ENV_TOKEN ?? '';

/** A deployment may have to fetch an image first. */
const ANSWER_MS = 15 * 60_000;
/**
 * Limits how often a rolled-back app is asked for its version; one such request may itself take up
 * to the 3000 ms that summary allows.
 */
const BACK_ATTEMPTS = 40;

// The functions below are hoisted, but constants are not: whatever the run reads has to be
// declared above this line.
await endWith(deployAndBack(), { says: '远端验收异常：', code: 2 });

/**
 * The steps build on one another: the id from the creation goes into each later call, and port
 * follows the app from release to release. A failed check is only recorded, so the run still
 * reaches the deletion and one early failure can bring later ones with it.
 */
async function deployAndBack(): Promise<boolean> {
  const { check, results } = checkList({ passed: '✓', failed: '✗', detail: ' → ' });
  console.log(`\ndocker 真部署验收：${base}\n`);

  const { status, data } = await ask(calls.envHealth);
  const isDocker = status === 200 && data.driver === 'docker' && data.adapter?.available === true;
  check('驱动是 docker 且可用', isDocker, JSON.stringify(data.adapter));

  // The name takes the last four digits of the clock: 1700000012345 gives docker-e2e-2345. Names
  // can therefore come round again after ten seconds.
  const machine = { name: `docker-e2e-${Date.now() % 10_000}`, cpu: 1, memMB: 512, diskGB: 5, appId };
  const created = await ask(calls.createVm, {}, machine);
  // A refused creation leaves no id; the check below then fails, as it wants the id besides the
  // 201.
  const id = created.data.id ?? '';
  check('创建环境（docker）', created.status === 201 && id, `HTTP ${created.status} ${created.reason}`);
  const container = `davudov-vm-${id}`;

  const first = await ask(deployToVm, { id }, { appId, version: '1.0.0' });
  let port = first.data.vm?.port;
  // The app is probed only after the service has reported the deployment, since a refusal may
  // leave port undefined.
  const isUp = first.status === 200 && first.data.deployed === true && (await probe(port, '/health', 2000)).ok;
  check('真部署 1.0.0（容器起来 + 端口健康）', isUp, `HTTP ${first.status} port=${port}`);

  const told = await summary(port);
  const isRight = told.ok && told.appId === appId && told.version === '1.0.0';
  check('/api/summary 返回正确 appId 与版本', isRight, JSON.stringify({ appId: told.appId, version: told.version }));

  const running = await docker('ps', '--filter', `label=davudov.vm=${id}`, '--format', '{{.Names}} {{.Status}}');
  // The text of a failed docker command could quote the container's name, so the ERR that docker()
  // puts in front is ruled out first.
  const isListed = !running.startsWith('ERR') && running.includes(container);
  check('容器在跑（docker ps 可见）', isListed, cutUnits(running, 120));

  const saved = await ask(calls.snapshotVm, { id });
  const { tag, dir } = saved.data.snapshot ?? {};
  check('快照（镜像 tag + 配置目录）', saved.status === 200 && tag && dir, JSON.stringify({ tag, dir }));

  const second = await ask(deployToVm, { id }, { appId, version: '2.0.0' });
  // A new release may listen on another port. If the reply names none, the former one stays in
  // use.
  port = second.data.vm?.port ?? port;
  const { version } = await summary(port);
  check('升到 2.0.0 生效', second.status === 200 && version === '2.0.0', `version=${version}`);

  const back = await ask(calls.rollBackVm, { id });
  port = back.data.vm?.port ?? port;
  // Three outcomes: false for a refused rollback, the old version on success, or another value if
  // the app did not come back as expected. The detail below tells the first from the others.
  const restored = back.status === 200 && (await versionWhenBack(port, '1.0.0'));
  check('回滚恢复 1.0.0', restored === '1.0.0', restored ? `version=${restored}` : `HTTP ${back.status}`);

  await ask(calls.stopVm, { id });
  const stopped = await probe(port, '/health', 2000);
  check('停止后不再提供健康', !stopped.ok, JSON.stringify(stopped));

  const removed = await ask(calls.deleteVm, { id });
  // With -a stopped containers are listed too. This one was stopped before its deletion, so a
  // plain ps would not show it even if it were left over.
  const left = await docker('ps', '-a', '--filter', `label=davudov.vm=${id}`, '--format', '{{.Names}}');
  const isGone = removed.status === 200 && !left.includes(container);
  check('删除后容器清掉', isGone, `HTTP ${removed.status} left=${cutUnits(left, 60)}`);

  const { passed, failed } = results;
  console.log(`\n结果：${passed} 通过 / ${failed.length} 失败 / 共 ${passed + failed.length}`);
  if (failed.length) console.log('失败项：');
  for (const { name, detail } of failed) console.log(`  - ${name}${detail && ` → ${detail}`}`);
  return failed.length === 0;
}

/** Of a refusal `data` is empty. */
async function ask<Sent, Given>(call: Call<Sent, Given>, values: PathValues = {}, sent?: Sent) {
  const { address, ...how } = requestOf(call, values, sent);
  const headers: Record<string, string> = token ? { 'x-env-token': token } : {};
  const { status, json } = await replyOf(base + address, { ...how, headers, timeoutMs: ANSWER_MS });
  // Callers read fields of data without a guard; after a refusal each of them is undefined, which
  // is what Partial makes them reckon with.
  return { status, data: (json?.data ?? {}) as Partial<Given>, reason: json?.reason ?? '' };
}

/** What the app itself answers. */
async function probe(port: unknown, path: string, timeoutMs: number) {
  const { ok, json, error } = await fetchJson(`http://127.0.0.1:${port}${path}`, { timeoutMs });
  // The app's fields come after ok, so an ok in its own JSON takes the place of the one from the
  // request.
  return error ? { ok, error } : { ok, ...json };
}

function summary(port: unknown) {
  return probe(port, '/api/summary', 3000);
}

/** An app that was taken back needs a moment until it answers. */
async function versionWhenBack(port: unknown, expected: string): Promise<unknown> {
  // The caller compares the version once more, as what comes back here is no promise of a match.
  const { version } = await inTries(BACK_ATTEMPTS, 300, async () => {
    const { version } = await summary(port);
    return { ok: version === expected, version };
  });
  return version;
}

async function docker(...args: string[]): Promise<string> {
  const { ok, stdout, stderr, error } = await runChild('docker', args, { timeoutMs: 30_000 });
  return ok ? stdout.trim() : `ERR ${cutUnits(error || stderr.trim(), 120)}`;
}
