/*
 * Shows a submitted request with its stages and contents, and lets the user refresh or withdraw
 * it. Withdrawing takes two steps: the footer button only sets a flag on the shared config, which
 * brings up a question, and confirming that calls the service. Refreshing goes through
 * refreshData, and loading leaves this view by itself once the status no longer carries a pending
 * request. The view keeps no state of its own, so each change needs a redraw to be seen.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { cutPoints } from '#common/text';
import { facts, whileBusy } from '#kit';
import { displayName } from '../../cards/app-words.ts';
import { withdrawKeyRequest } from '../../data/apps/app-keys.ts';
import { fmtTime } from '../formats.ts';
import { callout } from './callouts.ts';
import { loadData, refreshData } from './load.ts';
import { type Config, say } from './records.ts';

/** Where the request stands, and the way to take it back. */
export function pendingView(config: Config): TemplateResult {
  // Right after sending, the status may not mention the request yet, so the copy kept in
  // config.sent fills the gap. Once the status has a request, that one wins.
  const request = config.status?.request ?? config.sent;
  const { id, createdAt, dataScopes, days, contact, purpose = '' } = request ?? {};
  // Returns a handler for either direction: ask(true) brings up the question and ask(false)
  // dismisses it. Neither contacts the service.
  const ask = (withdrawing: boolean) => () => {
    config.withdrawing = withdrawing;
    config.redraw();
  };
  // A request can be pending while the app already reads under an approved or inherited key. Only
  // in those two states does the callout say that access goes on; without a status it says that
  // reading is refused.
  const reads = ['approved', 'inherited'].includes(config.status?.status ?? '');
  const meanwhile = reads ? '应用现有的数据授权照常可用' : '应用取数仍会被拒绝';
  // The stages are fixed and the second is the current one, because loadData leaves this view when
  // the request is no longer pending. Only the time of submission varies.
  const steps = [
    ['done', '已提交', fmtTime(createdAt)],
    ['now', '数据管理员审批', '进行中 · 通常 1 个工作日'],
    ['', '签发 KEY', '待审批通过'],
    ['', '自动写入 app.json', '批准后自动完成'],
  ];
  return html`
    <button type="button" class="quiet small" @click=${() => config.go('config')}>← 返回应用配置</button>
    <header>
      <h3 tabindex="-1">申请已提交</h3>
      <p class="hint">${displayName(config.app)} · <code>${config.app.appId}</code></p>
    </header>
    ${callout('info', `等待数据管理员审批。批准后 keyId 自动写入 app.json，不需要手抄；审批期间${meanwhile}。`)}
    <section>
      <h4>审批流程 <span class="hint">${id}</span></h4>
      <ol class="steps">
        ${steps.map(
          ([state, label, text]) => html`<li data-state=${state} aria-current=${state === 'now' ? 'step' : nothing}>
            <b>${label}</b> <span class="hint">${text}</span>
          </li>`,
        )}
      </ol>
    </section>
    <section>
      <h4>申请内容</h4>
      ${facts([
        ['范围', `${dataScopes?.length ?? 0} 项`],
        ['期限', `${days || 365} 天`],
        ['联系人', contact],
        ['用途', cutPoints(purpose, 50, '…')],
      ])}
    </section>
    ${
      config.withdrawing
        ? html`<div class="notice warn">
            <span class="grow">撤回后这条申请单会关闭，需要时得重新提交。确定撤回？</span>
            <button type="button" class="small" @click=${ask(false)}>取消</button>
            <button type="button" class="small danger" @click=${whileBusy(() => withdrawRequest(config, id))}>确定撤回</button>
          </div>`
        : nothing
    }
    <footer class="row">
      <button type="button" @click=${ask(true)}>撤回申请</button>
      <span class="grow"></span>
      <button type="button" @click=${() => config.go('config')}>返回应用配置</button>
      <button type="button" class="primary" @click=${whileBusy(() => refreshData(config))}>刷新状态</button>
    </footer>`;
}

async function withdrawRequest(config: Config, id: string | undefined): Promise<void> {
  // With neither a status request nor a sent one there is no id, so confirming ends here without a
  // call or a message.
  if (!id) return;
  const { ok, status, message } = await withdrawKeyRequest(config.app.name, id);
  // The question closes on failure too. The redraw comes from say or from the steps that follow.
  config.withdrawing = false;
  if (!ok) return say(config, (status && message) || `撤回失败（HTTP ${status}）。`, 'bad');
  // Leaving first means that loadData no longer finds the pending view and doesn't change views
  // itself. The message comes last, after the fresh status is in place.
  config.go('config');
  await loadData(config);
  say(config, '申请已撤回，可以重新申请。', 'ok');
}
