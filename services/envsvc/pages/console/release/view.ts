/*
 * The release view: a form, the row of steps, and a log that can be copied. `progress`, `reply`
 * and `log` live in the closure of `release` and are what `draw` shows; `runRelease` sets them
 * before the request and again after the answer, with a redraw each time. A successful or failed
 * answer alike sets off `reloadAfter`, which brings the other views up to date. `fill` is the way
 * in from outside, for a build that is already registered.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { type BuildRecord, type ReleaseReply, releaseToVm } from '#contracts/environment-releases';
import type { PublicVm } from '#contracts/environments';
import { copyText, form, goTo, pageHead, type Reply, titled, type Values, type View } from '#kit';
import { ask, errText } from '../api.ts';
import { ensure, reload, renew } from '../loads.ts';
import { refreshButton } from '../refresh-button.ts';
import { toast } from '../say.ts';
import { buildReleaseLog, runningLog } from './log.ts';
import { type Progress, stepper } from './stepper.ts';

export interface Releasing {
  view: View;
  /** Takes a registered build over into the form, and goes there. */
  fill: (build: BuildRecord) => void;
}

export function release(vms: () => readonly PublicVm[], redraw: () => void): Releasing {
  let progress: Progress = 'idle';
  let reply: Reply<ReleaseReply> | null = null;
  let log = '尚未发布…';

  const fields = [
    {
      name: 'vm',
      label: '环境',
      kind: 'choice',
      // A function here and a getter below, so that the environments are looked up when the form
      // needs them and not once, while the list may still be empty.
      options: () => choices(vms()),
      get disabled() {
        return vms().length === 0;
      },
    },
    { name: 'buildId', label: 'buildId（可选，优先）', placeholder: 'bld_xxxxxxxx' },
    { name: 'appId', label: 'appId', placeholder: 'pump-card' },
    { name: 'version', label: '版本', placeholder: '1.0.0' },
    {
      name: 'artifact',
      label: '制品文件路径或 URL',
      placeholder: '/path/to/app.vapp 或 https://…/app.vapp',
      wide: true,
    },
    { name: 'sha256', label: 'sha256（可选）', placeholder: '64 位十六进制', wide: true },
  ] as const;
  const order = form({
    fields,
    submit: '开始发布',
    failed: '发布失败',
    check({ vm, appId, buildId }) {
      // Empty when `choices` had no environment to offer and gave its one entry with an empty
      // value.
      if (!vm) {
        toast('还没有可发布的环境，请先创建环境', 'warn');
        return '还没有可发布的环境，请先创建环境';
      }
      // Either of the two is enough to go on; an empty string means that nothing is wrong.
      if (appId || buildId) return '';
      order.focus('appId');
      return 'appId 必填；也可以填写 buildId 由制品登记带入';
    },
    send: runRelease,
  });

  async function runRelease(values: Values<typeof fields>): Promise<Reply<ReleaseReply>> {
    const { vm } = values;
    const body = requestBody(values);
    // Clearing `reply` takes away the banner of the release before and disables the copy button
    // until there is an answer.
    [progress, reply, log] = ['running', null, runningLog(vm, body)];
    redraw();
    reply = await ask(releaseToVm, { id: vm }, body);
    // A failed request may bring no steps. The empty list then differs from 'idle': the slots read
    // as skipped, not as waiting to be run.
    progress = reply.data?.steps ?? [];
    log = buildReleaseLog(vm, body, reply);
    if (reply.ok) order.say('发布成功', 'ok');
    redraw();
    // Not awaited, so the form gets its reply without waiting for the lists.
    void reloadAfter();
    return reply;
  }

  const copyLog = async () => {
    if (await copyText(log)) toast('日志已复制', 'ok');
    else toast('复制失败：浏览器不支持复制', 'bad');
  };

  return {
    fill({ buildId, appId, version }) {
      order.set({ buildId, appId, version });
      // After the frame has given the focus to the view as a whole.
      addEventListener('hashchange', () => requestAnimationFrame(() => order.focus('vm')), { once: true });
      // Comes after the listener above is added, as this is what changes the hash that it waits
      // for.
      goTo('#/release');
      toast('已填入发布表单（buildId 优先）');
    },
    view: {
      id: 'release',
      label: '发布',
      group: '环境与发布',
      enter: () => void ensure('vms'),
      draw() {
        order.redraw(); // there may be other environments
        return html`
          ${pageHead({ title: '发布', line: '预检 → 快照 → 部署 → 健康检查 → 失败回滚；失败步骤与错误原文会保留在日志中', tools: refreshButton('vms', '刷新环境') })}
          ${titled({
            title: '发布表单',
            hint: 'buildId 优先；制品可填本机路径或 http(s) URL',
            content: html`<div class="card">${order.element}</div>`,
          })}
          ${titled({
            title: '五步发布流水线',
            hint: '预检 → 快照 → 部署 → 健康检查 → 回滚',
            content: html`${reply ? banner(reply) : nothing}${stepper(progress)}`,
          })}
          ${titled({
            title: '发布日志',
            tools: html`<button type="button" ?disabled=${!reply} @click=${copyLog}>复制日志</button>`,
            content: logBox(log),
          })}`;
      },
    },
  };
}

function choices(vms: readonly PublicVm[]) {
  if (vms.length === 0) return [{ value: '', label: '（暂无环境）' }];
  return vms.map(({ id, name, status }) => ({
    value: id,
    label: `${name || id} · ${id}${status === 'running' ? '（运行中）' : ''}`,
  }));
}

interface Order {
  buildId: string;
  appId: string;
  version: string;
  artifact: string;
  sha256: string;
}

/**
 * Optional fields are left out when empty, while `appId`, the version and the artifact are sent in
 * any case. The artifact's key depends on its form: '/srv/app.vapp' goes out as `artifact`, an
 * http or https URL as `artifactUrl`.
 */
function requestBody({ buildId, appId, version, artifact, sha256 }: Order): object {
  return {
    ...(buildId ? { buildId } : {}),
    appId,
    version: version || '1.0.0',
    [/^https?:\/\//.test(artifact) ? 'artifactUrl' : 'artifact']: artifact,
    ...(sha256 ? { sha256 } : {}),
  };
}

/**
 * Environments come first and are waited for; the other three then load side by side. The overview
 * is renewed only if it was loaded before, whereas releases and alerts are fetched regardless.
 */
async function reloadAfter(): Promise<void> {
  await reload('vms');
  void renew('overview');
  void reload('releases');
  void reload('alerts');
}

function banner(reply: Reply<ReleaseReply>): TemplateResult {
  const { entry, release, rolledBack } = reply.data ?? {};
  if (reply.ok) {
    const address = entry || release?.entry;
    return html`<p class="notice ok" role="status">发布成功，五步流水线完成。${address ? `入口 ${address}` : nothing}</p>`;
  }
  // Three cases: undefined means that the reply says nothing about a rollback, so the banner
  // doesn't either.
  const way = rolledBack === undefined ? '' : rolledBack ? '；已自动回滚' : '；未回滚';
  return html`<p class="notice bad" role="alert">发布失败：${errText(reply)}${way}</p>`;
}

function logBox(text: string): TemplateResult {
  return html`
    <div class="log">
      <header><strong>release.log</strong><span class="hint">只读 · 12px mono · 失败原文保留</span></header>
      <pre tabindex="0" aria-label="release.log">${text}</pre>
    </div>`;
}
