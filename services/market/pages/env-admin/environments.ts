/*
 * Shows the project's environments to an administrator, with figures above a filtered table and
 * the work that can be done on each row. Loading the table also brings the figures and tells
 * whether a sign-in is needed; both are kept in variables outside the table, so the page is
 * redrawn after it. Work on a row and the backfilling of owners end with another load, so what is
 * shown comes from the service and not from a guess about the outcome. Filtering happens on the
 * loaded rows, without a request.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { EnvAction, MyEnvRow, MyEnvsView } from '#contracts/market-environments';
import {
  confirm,
  type DataTable,
  dataTable,
  pageHead,
  pageState,
  statTiles,
  twoLines,
  type View,
  whileBusy,
} from '#kit';
import { envStatusTag } from '#kit/environments';
import { backfillOwners, listEnvironments, workOn } from '../calls/environments.ts';
import { whyNot } from '../calls/market.ts';
import { askText } from './ask-text.ts';
import { sizeText, toast, typeTag, workButton } from './parts.ts';
import { noteSeen, SIGN_IN_ANEW } from './session.ts';

/**
 * `load` is handed out beside the view so that the owner of the page decides when the list is
 * first read.
 */
export interface Environments {
  view: View;
  load: () => Promise<void>;
}

/** All environments of the project, and what can be done with each. */
export function environments(redraw: () => void): Environments {
  // One object that `choose` writes into and the table's filter reads at each drawing; an empty
  // text means no restriction.
  const filter = { text: '', type: '', status: '', owner: '' };
  /** Null until it came. */
  let summary: Partial<MyEnvsView['summary']> | null = null;
  // Set anew by each answer that wasn't aborted, so the notice goes away once a load gets through.
  let mustSignIn = false;

  const table: DataTable<MyEnvRow> = dataTable<MyEnvRow>({
    label: '环境清单',
    key: ({ envId }) => envId,
    async load(signal) {
      const reply = await listEnvironments(signal);
      // An aborted load leaves the figures and the notice as they are; a late answer mustn't
      // overwrite newer ones.
      if (signal.aborted) return reply;
      mustSignIn = reply.status === 401;
      if (reply.ok) {
        noteSeen();
        // An answer without a summary becomes an empty object, which shows zeros, whereas null
        // shows dashes. After a failed load the earlier figures stay.
        summary = reply.data.summary ?? {};
      }
      // The figures and the notice stand outside the table, which doesn't draw them.
      redraw();
      // Rows on success, a text for the table to show on failure.
      return reply.ok ? reply.data.rows : `读取失败：${whyNot(reply)}`;
    },
    filter: (row) => matches(row, filter),
    tools: () => html`
      <input type="search" aria-label="筛选环境" placeholder="搜索 应用 / 环境名 / envId" autocomplete="off" spellcheck="false"
        @input=${choose('text')}>
      ${SELECTS.map(
        ({ name, options }) => html`
          <select aria-label=${options[0]![1].split('：')[0]!} @change=${choose(name)}>
            ${options.map(([value, label]) => html`<option value=${value}>${label}</option>`)}
          </select>`,
      )}`,
    columns: [
      {
        title: '应用',
        value: ({ appName, appId }) => appName || appId,
        cell: ({ appName, appId }) => twoLines(appName || appId || '（未挂应用）', appId || '—'),
        class: 'long',
      },
      { title: '环境', value: ({ name }) => name, cell: ({ name, envId }) => twoLines(name, envId), class: 'long' },
      { title: '类型', value: ({ envType }) => envType, cell: ({ envType }) => typeTag(envType) },
      { title: '状态', value: ({ status }) => status, cell: ({ status }) => envStatusTag(status) },
      { title: '版本', value: ({ appVersion }) => appVersion },
      { title: '资源', cell: sizeText },
      { title: '端口', value: ({ port }) => port, class: 'number' },
      {
        title: '归属',
        // Empty for an environment nobody owns, though the cell shows a tag; otherwise the name,
        // or the id where there is no name.
        value: ({ owner }) => (owner.unowned ? '' : owner.name || owner.ownerId),
        cell: ({ owner }) => (owner.unowned ? html`<span class="tag">未归属</span>` : owner.name || owner.ownerId),
      },
      { title: '操作', cell: (row) => actions(row, table.load), class: 'actions' },
    ],
    empty: none,
    unmatched: none,
  });

  // Makes the input handler for one filter. The table alone is redrawn, as nothing else on the
  // page depends on the filter.
  function choose(name: keyof typeof filter) {
    return ({ target }: Event) => {
      filter[name] = (target as HTMLInputElement | HTMLSelectElement).value;
      table.redraw();
    };
  }

  const backfill = workButton({
    label: '回填归属',
    look: '',
    tip: '按 appId 反查应用 owner，回填旧环境',
    async run() {
      const reply = await backfillOwners();
      if (reply.ok) {
        const { checked, filled, unowned, failed } = reply.data;
        toast(`回填完成：检查 ${checked}，回填 ${filled}，未归属 ${unowned}，失败 ${failed}`, 'ok');
      } else toast(`回填失败：${whyNot(reply)}`, 'bad');
      // Runs after a failure too, since some owners may have been filled in by then.
      await table.load();
    },
  });

  return {
    load: table.load,
    view: {
      id: 'envs',
      label: '全局环境',
      group: '算力',
      draw: () => html`
        ${pageHead({
          title: '全局环境',
          line: '整个工程的主机、配额与应用环境（管理员视图）。开发者的「我的算力」在客户端，只显示他自己的应用。',
          tools: html`<button type="button" @click=${whileBusy(table.load)}>刷新</button>${backfill}`,
        })}
        ${mustSignIn ? signInNotice : nothing}
        ${figures(summary)}
        <div class="row"><h2>环境清单</h2><span class="hint">按应用、环境名或 envId 筛选</span></div>
        ${table.element}`,
    },
  };
}

const signInNotice = html`
  <p class="notice warn" role="alert">
    <span class="grow">登录有环境权限的统一账号后，这里才有环境清单。</span><a href=${SIGN_IN_ANEW}>去登录</a>
  </p>`;

/**
 * The first option of each has an empty value and so filters nothing. The part of its label before
 * the colon names the whole select: 类型：全部 gives 类型. The names must be keys of the filter, as
 * `choose` writes under them.
 */
const SELECTS = [
  {
    name: 'type',
    options: [
      ['', '类型：全部'],
      ...['dev', 'test', 'staging', 'prod'].map((type) => [type, type] as const),
      ['unclassified', '未分类'],
    ],
  },
  {
    name: 'status',
    options: [
      ['', '状态：全部'],
      ['running', '运行中'],
      ['stopped', '已停止'],
    ],
  },
  {
    name: 'owner',
    options: [
      ['', '归属：全部'],
      ['unowned', '未归属'],
    ],
  },
] as const;

type Filter = Record<'text' | 'type' | 'status' | 'owner', string>;

/**
 * A row must pass all four conditions. The text is searched without regard to case or outer blanks
 * in the id and name of the app and of the environment, so " Pump " finds pump-card; missing parts
 * count as empty.
 */
function matches(row: MyEnvRow, { text, type, status, owner }: Filter): boolean {
  const { appId, appName, name, envId, envType } = row;
  const words = [appId, appName, name, envId].map((part) => part ?? '').join(' ');
  return (
    words.toLowerCase().includes(text.trim().toLowerCase()) &&
    (!type || (envType ?? 'unclassified') === type) &&
    (!status || row.status === status) &&
    (!owner || row.owner.unowned)
  );
}

/**
 * Serves both an empty list and a filter that lets nothing through.
 */
const none = () =>
  pageState({
    state: 'empty',
    text: '没有匹配的环境',
    more: '若开发者刚提交申请，通过后环境才会出现在这里。',
  });

/**
 * Draws dashes while the summary is null, so that "not loaded yet" can't be mistaken for zero.
 * Once there is one, whatever it lacks counts as 0.
 */
function figures(summary: Partial<MyEnvsView['summary']> | null): TemplateResult {
  const { total = 0, running = 0, byType = {}, unowned = 0 } = summary ?? {};
  const tile = (label: string, value: unknown) => ({ label, value: summary ? value : '—' });
  return statTiles([
    tile('环境总数', total),
    tile('运行中', running),
    ...(['prod', 'staging', 'test'] as const).map((type) => tile(type, byType[type] ?? 0)),
    tile('未分类 / 未归属', `${byType.unclassified ?? 0} / ${unowned}`),
  ]);
}

function actions(row: MyEnvRow, reload: () => Promise<void>): TemplateResult {
  const { envId, name, status } = row;
  // An environment without a name goes by its id, in the questions as well as in what has to be
  // typed to delete it.
  const called = name || envId;
  // Makes the handler for one action: it does the work, tells how it went, and reloads either way,
  // because the row may have changed even if the work failed.
  const act =
    (action: EnvAction, done: string, failed = '操作失败') =>
    async () => {
      const reply = await workOn(envId, action);
      if (reply.ok) toast(done, 'ok');
      else toast(`${failed}：${whyNot(reply)}`, 'bad');
      await reload();
    };
  // Stopping is offered for a running environment alone; any other status gets the start button.
  // Rolling back and deleting ask first, and deleting wants the name typed.
  return html`
    ${
      status === 'running'
        ? workButton({ label: '停止', run: act('stop', '已停止') })
        : workButton({ label: '启动', run: act('start', '已启动') })
    }
    ${workButton({ label: '快照', run: act('snapshot', '已创建快照') })}
    ${workButton({
      label: '回滚',
      ask: () => confirm({ title: '回滚环境', text: `回滚「${called}」到上一个快照？`, action: '回滚', ready: true }),
      run: act('rollback', '已回滚', '回滚失败'),
    })}
    ${workButton({
      label: '删除',
      look: 'small danger',
      ask: () => askForName(called),
      run: act('delete', '已删除', '删除失败'),
    })}`;
}

/** Nobody deletes an environment in passing. */
async function askForName(name: string): Promise<boolean> {
  const answer = await askText({
    title: '删除环境',
    text: '删除环境会停止并移除容器（数据卷按环境策略）。',
    label: `请输入环境名确认：${name}`,
    action: '删除环境',
    // `askText` hands over the answer without outer blanks, so the name has to lose its own;
    // otherwise " pump" could never be matched.
    accepts: (typed) => typed === name.trim(),
    hint: () => '输入完全一致后确认按钮才可用。',
  });
  // Null means that the dialog was left without a confirmed answer. That is said aloud, and the
  // result is false.
  if (answer === null) toast('已取消删除', 'warn');
  return answer !== null;
}
