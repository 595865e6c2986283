/*
 * Shows the alerts in a table and lets the operator evaluate them, acknowledge one or push one
 * again. The calls go out through `ask`; a failed one ends in a toast and leaves the rows as they
 * are, while a successful one reloads the source `alerts` that fills the table. The results of an
 * evaluation and of a push also go into a status line above the table, which `say` sets and
 * redraws.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { Alert } from '#contracts/environment-alerts';
import * as calls from '#contracts/environment-alerts';
import { pageHead, type Tone, titled, type View, whileBusy } from '#kit';
import { ask, errText } from './api.ts';
import { list, rowsOf } from './list.ts';
import { ensure, reload } from './loads.ts';
import { refreshButton } from './refresh-button.ts';
import { toast } from './say.ts';
import { alertStatus, severityTag, timeText } from './words.ts';

export function alerts(redraw: () => void): View {
  // Kept outside `draw`, so the text outlasts each redraw until the next `say` replaces it.
  let status: { text: string; tone: Tone } = { text: '', tone: 'plain' };
  const say = (text: string, tone: Tone = 'plain') => {
    status = { text, tone };
    redraw();
  };

  const all = list<Alert>({
    label: '运维告警',
    key: ({ id }) => id,
    source: 'alerts',
    most: 50,
    load: rowsOf(calls.listAlerts, 'alerts', { limit: 50 }),
    // Acknowledged alerts still count as not recovered: 5 rows of which 2 are resolved give 3.
    sum: (rows) => `共 ${rows.length} 条 · 未恢复 ${rows.filter((row) => row.status !== 'resolved').length}`,
    redraw,
    columns: [
      { title: '时间', value: ({ at }) => at, cell: ({ at }) => timeText(at) },
      { title: '规则', value: ({ rule }) => rule, class: 'code' },
      { title: '级别', value: ({ severity }) => severity, cell: ({ severity }) => severityTag(severity) },
      {
        title: '内容',
        value: ({ message }) => message,
        cell: ({ message }) => html`<div class="cut" title=${message}>${message}</div>`,
        class: 'message',
      },
      { title: '状态', value: ({ status }) => status, cell: ({ status }) => alertStatus(status) },
      { title: '操作', cell: actions, class: 'actions' },
    ],
    empty: '当前无告警。',
  });

  function actions({ id, status }: Alert): TemplateResult {
    const button = (label: string, act: () => Promise<void>) =>
      html`<button type="button" class="small" @click=${whileBusy(act)}>${label}</button>`;
    // An open alert offers both buttons, a resolved one neither, and one in another state can only
    // be pushed again.
    return html`
      ${status === 'open' ? button('确认', () => ackAlert(id)) : nothing}
      ${status === 'resolved' ? nothing : button('重推', () => notifyAlert(id))}`;
  }

  async function evaluate(): Promise<void> {
    const reply = await ask(calls.evaluateAlerts);
    // A failed reply may come without data, so both counts fall back to 0 before `ok` is looked
    // at.
    const { created = 0, open = 0 } = reply.data ?? {};
    const tone = reply.ok ? 'ok' : 'bad';
    const text = reply.ok ? `评估完成：新增 ${created}，当前未恢复 ${open}` : `评估失败：${errText(reply)}`;
    say(text, tone);
    toast(text, tone);
    if (!reply.ok) return;
    // The metrics wait until the reload of the alerts has settled.
    await reload('alerts');
    await reload('metrics');
  }

  async function ackAlert(id: string): Promise<void> {
    const reply = await ask(calls.ackAlert, { id });
    if (!reply.ok) return toast(`确认失败：${errText(reply)}`, 'bad');
    toast('告警已确认', 'ok');
    await reload('alerts');
  }

  async function notifyAlert(id: string): Promise<void> {
    const reply = await ask(calls.notifyAlert, { id });
    if (!reply.ok) return toast(`重推失败：${errText(reply)}`, 'bad');
    const result = reply.data.notify;
    say(`重推结果：${JSON.stringify(result)}`);
    // The call succeeded, yet the push itself may have been skipped or may have failed, so the
    // result inside the reply decides the tone. The alerts are reloaded in all three cases.
    if ('skipped' in result) toast('未配置 Webhook，已跳过外送', 'warn');
    else if (result.ok) toast('已重推告警', 'ok');
    else toast('重推失败（详见告警）', 'bad');
    await reload('alerts');
  }

  const tools = html`
    <button type="button" class="primary" @click=${whileBusy(evaluate)}>立即评估</button>${refreshButton('alerts')}`;
  return {
    id: 'alerts',
    label: '告警',
    group: '资源与告警',
    enter: () => void ensure('alerts'),
    draw: () => html`
      ${pageHead({ title: '告警', line: '自采集告警的评估、确认与外送重推；状态分为告警中 / 已确认 / 已恢复', tools })}
      ${titled({
        title: '运维告警',
        hint: all.hint,
        content: html`<p class="said ${status.tone}" role="status">${status.text}</p>${all.element}`,
      })}`,
  };
}
