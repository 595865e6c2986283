/*
 * Lists the environments with buttons to start, stop, snapshot, roll back or delete them. Apart
 * from snapshots, the row buttons go through `act`, which sends the call, reports by toast and on
 * success loads the list again and then renews the overview. Creation and snapshots are given
 * `afterVmChange` for the same end. Besides the view, the caller gets `all`, which reads the rows
 * the list holds at that moment.
 */
import { html, type TemplateResult } from 'lit';
import type { Call } from '#contracts/call';
import type { PublicVm } from '#contracts/environments';
import * as calls from '#contracts/environments';
import { type ConfirmOptions, confirm, pageHead, titled, twoLines, type View, whileBusy } from '#kit';
import { ask, errText } from './api.ts';
import { list, rowsOf } from './list.ts';
import { ensure, reload, renew } from './loads.ts';
import { askForEnvironment, askForSnapshot } from './new-ones.ts';
import { refreshButton } from './refresh-button.ts';
import { toast } from './say.ts';
import { vmStatus } from './words.ts';

/**
 * `all` is a function because the rows change with loading: call it anew instead of keeping what
 * it gave.
 */
export interface Environments {
  view: View;
  all: () => readonly PublicVm[];
}

export function environments(redraw: () => void): Environments {
  const vms = list<PublicVm>({
    label: '环境清单',
    key: ({ id }) => id,
    source: 'vms',
    load: rowsOf(calls.listVms, 'vms'),
    sum: countText,
    redraw,
    columns: [
      { title: 'ID', value: ({ id }) => id, class: 'code' },
      {
        title: '名称',
        value: nameOf,
        // An environment without a `hostId` is shown as `local`.
        cell: (vm) => twoLines(nameOf(vm), vm.hostId || 'local'),
        class: 'name',
      },
      { title: '规格', cell: ({ cpu, memMB, diskGB }) => `${cpu}C / ${memMB}MB / ${diskGB}GB`, class: 'share' },
      {
        title: '应用·版本',
        value: ({ appId }) => appId,
        // Without an `appId` the version is ignored, and the cell says that nothing is deployed.
        cell: ({ appId, appVersion }) => (appId ? twoLines(appId, `版本 ${appVersion || '—'}`) : '未部署'),
        class: 'app',
      },
      { title: '状态', value: ({ status }) => status, cell: ({ status }) => vmStatus(status) },
      { title: '端口', value: ({ port }) => port, class: 'number' },
      { title: '操作', cell: actions, class: 'actions' },
    ],
    empty: '还没有环境。点击右上角「创建环境」创建第一台。',
  });

  const tools = html`
    ${refreshButton('vms')}
    <button type="button" class="primary" @click=${() => askForEnvironment(afterVmChange)}>创建环境</button>`;
  return {
    all: () => vms.rows,
    view: {
      id: 'env',
      label: '环境',
      group: '环境与发布',
      enter: () => void ensure('vms'),
      draw: () => html`
        ${pageHead({ title: '环境', line: '创建、启动、停止、快照与回滚；回滚与删除会先做页内二次确认', tools })}
        ${titled({ title: '环境清单', hint: vms.hint, content: vms.element })}`,
    },
  };
}

/**
 * Unlike the functions around it, this constant is not hoisted, so `environments` must not be
 * called before the module has been evaluated.
 */
const nameOf = ({ name }: PublicVm) => name || '未命名环境';

/**
 * Whatever is not `running` counts as stopped, so the two figures add up to the total: 5
 * environments of which 3 run give 3 and 2.
 */
function countText(vms: readonly PublicVm[]): string {
  const running = vms.filter(({ status }) => status === 'running').length;
  return `共 ${vms.length} 台 · 运行 ${running} · 停止 ${vms.length - running}`;
}

async function afterVmChange(): Promise<void> {
  await reload('vms');
  await renew('overview');
}

/**
 * Start and stop exclude each other by the status of the row, while the other three buttons stay
 * enabled in every state.
 */
function actions(vm: PublicVm): TemplateResult {
  const isRunning = vm.status === 'running';
  const start = whileBusy(() => act(vm, calls.startVm, '启动失败', '环境已启动'));
  const stop = whileBusy(() => act(vm, calls.stopVm, '停止失败', '环境已停止'));
  const rollback = afterYes(rollbackOf(vm), () => act(vm, calls.rollBackVm, '回滚失败', '已回滚到最近快照'));
  const remove = afterYes(removalOf(vm), () => act(vm, calls.deleteVm, '删除失败', '环境已删除'));
  return html`
    <button type="button" class="small" ?disabled=${isRunning} @click=${start}>启动</button>
    <button type="button" class="small" ?disabled=${!isRunning} @click=${stop}>停止</button>
    <button type="button" class="small" @click=${() => askForSnapshot(vm, afterVmChange)}>快照</button>
    <button type="button" class="small" @click=${rollback}>回滚</button>
    <button type="button" class="small danger" @click=${remove}>删除</button>`;
}

/** What a button does that asks first: it is busy only once somebody has said yes. */
function afterYes(question: ConfirmOptions, work: () => Promise<void>) {
  // `currentTarget` is taken out before the wait because the browser resets it to null once the
  // event has been dispatched. `whileBusy` then gets an object with just that field; the original
  // event would no longer name the button.
  return async ({ currentTarget }: Event): Promise<void> => {
    if (await confirm(question)) await whileBusy(work)({ currentTarget } as Event);
  };
}

/**
 * The question is built while the row is drawn, so it names the environment as that row shows it.
 */
const rollbackOf = ({ id, name }: PublicVm): ConfirmOptions => ({
  title: '回滚环境',
  text: `将把「${name || id}」回滚到最近一次快照，恢复快照时的应用版本与配置。`,
  more: '回滚可能重启环境并替换当前版本；没有快照时服务端会拒绝。',
  action: '确认回滚',
  danger: true,
});

/**
 * The text gives the id beside the name, so environments with equal names can be told apart;
 * without a name the id stands in both places.
 */
const removalOf = ({ id, name }: PublicVm): ConfirmOptions => ({
  title: '删除环境',
  text: `删除「${name || id}」（${id}）会停止服务并从环境台账移除。`,
  more: '快照与入口将不可再用，操作不可撤销。发布历史仍按原记录保留。',
  action: '删除环境',
  danger: true,
});

/**
 * A failure stops after the toast, so neither the list nor the overview is loaded again.
 */
async function act({ id }: PublicVm, call: Call, failed: string, done: string): Promise<void> {
  const reply = await ask(call, { id });
  if (!reply.ok) return toast(`${failed}：${errText(reply)}`, 'bad');
  toast(done, 'ok');
  await afterVmChange();
}
