/*
 * Runs a canary release from a form and shows its outcome, with the service's metrics below.
 * `result` carries the state: sending turns it to `running`, the answer replaces that with the
 * reply, good or bad, and `outcome` draws whichever it holds. Each run ends by loading again what
 * it may have changed.
 */
import { html } from 'lit';
import { type PlanReply, runPlan } from '#contracts/environment-releases';
import { form, pageHead, pageState, type Reply, titled, type View } from '#kit';
import { ask } from '../api.ts';
import { ensure, reload, renew } from '../loads.ts';
import { metrics } from './metrics.ts';
import { planResult } from './result.ts';

const HINT = '尚未执行灰度发布。成功后这里会展示 canary、批次与回滚结果。';

export function canary(redraw: () => void): View {
  const figures = metrics(redraw);
  let result: Reply<PlanReply> | 'none' | 'running' = 'none';

  const order = form({
    fields: [
      { name: 'appId', label: 'appId', placeholder: 'pump-card', required: 'appId 必填' },
      { name: 'version', label: '版本', placeholder: '1.0.1' },
      { name: 'batchSize', label: '每批台数', kind: 'number', min: 1, max: 20, value: 1 },
      { name: 'artifact', label: '制品文件路径', placeholder: '/path/to/app.vapp', wide: true },
    ],
    submit: '执行灰度发布',
    failed: '灰度失败',
    async send({ appId, version, artifact, batchSize }) {
      result = 'running';
      redraw();
      // An empty or zero size becomes 1, and the rest is held between 1 and 20: -3 gives 1, and 50
      // gives 20.
      const size = Math.min(20, Math.max(1, batchSize || 1));
      const body = { appId, version: version || '1.0.0', artifact, batchSize: size };
      // One environment after another may take its time, and nobody here knows how many there are.
      const reply = await ask(runPlan, {}, body, { timeoutMs: 0 });
      // A failed reply is kept too, since it may carry a plan whose batches and rollbacks are
      // worth showing.
      result = reply;
      if (reply.ok) order.say('灰度计划执行完成', 'ok');
      redraw();
      // This also follows a failure, because some environments may have changed before it. The
      // form does not wait for it.
      void reloadAfter();
      return reply;
    },
  });

  const outcome = () => {
    if (result === 'none') return html`<p class="hint">${HINT}</p>`;
    if (result === 'running') return pageState({ state: 'loading', text: '灰度发布中…（先 canary，再按批扩散）' });
    return planResult(result);
  };

  return {
    id: 'canary',
    label: '灰度',
    group: '环境与发布',
    enter() {
      void ensure('metrics');
      void ensure('vms');
    },
    draw: () => html`
      ${pageHead({ title: '灰度', line: '先发 canary 一台，健康检查通过后按批扩散；失败默认按部署逆序自动回滚' })}
      ${titled({
        title: '灰度发布计划',
        hint: 'POST /env/release-plan · 结果按计划 / 批次 / 回滚结构化展示',
        content: html`<div class="card">${order.element}</div><div class="card outcome">${outcome()}</div>`,
      })}
      ${figures()}`,
  };
}

/**
 * The environments are loaded first; the other three then start together, and nobody waits for
 * them.
 */
async function reloadAfter(): Promise<void> {
  await reload('vms');
  void reload('releases');
  void reload('metrics');
  void renew('overview');
}
