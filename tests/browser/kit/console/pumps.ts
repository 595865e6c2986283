/*
 * Shows the pumps of the service in a table that can be searched, filtered and ticked, and lets
 * them be stopped or a defect be reported. Rows come through the table's load, which the refresh
 * button, entering the view, stopping and polling all set off. The signed-in session carries the
 * requests.
 */
import { html } from 'lit';
import { confirm, dataTable, drawer, facts, formDialog, statusTag, type Tone, toast, type View, whileBusy } from '#kit';
import { session } from './session.ts';

interface Pump {
  id: string;
  name: string;
  station: string;
  state: 'on' | 'off' | 'alarm';
  level: number | null;
}

const STATES: Record<Pump['state'], [Tone, string]> = {
  on: ['ok', '运行中'],
  off: ['plain', '已停止'],
  alarm: ['bad', '高水位'],
};

/**
 * The redraw comes in as a function because the frame is still being made when its views are
 * described.
 */
export function pumps(redrawFrame: () => void): View {
  // Shared by the select, which sets it and redraws, and the filter, which reads it. Empty lets
  // all states through.
  let only = '';
  const table = dataTable<Pump>({
    label: '潜污泵',
    key: ({ id }) => id,
    // A refusal is returned as it came and not thrown, so the table can tell it from a list of
    // rows.
    async load(signal) {
      const reply = await session.request<Pump[]>('/api/pumps', { signal });
      return reply.ok ? reply.data : reply;
    },
    columns: [
      { title: '编号', value: ({ id }) => id, class: 'code' },
      { title: '名称', value: ({ name }) => name, class: 'long' },
      { title: '车站', value: ({ station }) => station },
      { title: '状态', value: ({ state }) => STATES[state][1], cell: ({ state }) => statusTag(...STATES[state]) },
      { title: '水位（cm）', value: ({ level }) => level, class: 'number' },
      { title: '备注', cell: ({ id }) => html`<input aria-label="${id} 的备注">` },
      {
        title: '操作',
        class: 'actions',
        cell: (pump) => html`<button class="small danger" @click=${() => stop([pump])}>停泵</button>`,
      },
    ],
    empty: '还没有接入潜污泵。到「连接器」里添加数据源。',
    search: '搜索编号、名称、车站',
    filter: ({ state }) => !only || state === only,
    tools: () => html`
      <select aria-label="状态" @change=${({ target }: Event) => {
        only = (target as HTMLSelectElement).value;
        table.redraw();
      }}>
        <option value="">全部状态</option>
        ${Object.entries(STATES).map(([state, [, label]]) => html`<option value=${state}>${label}</option>`)}
      </select>
      <span class="grow"></span>
      <button type="button" @click=${report}>上报缺陷</button>
      <button type="button" @click=${whileBusy(reload)}>刷新</button>`,
    choose: (chosen) => html`<button type="button" class="small danger" @click=${() => stop(chosen)}>停泵</button>`,
    open: {
      label: ({ name }) => `查看 ${name}`,
      run: (pump) => drawer({ title: pump.name, subtitle: pump.id, content: () => facts([['车站', pump.station]]) }),
    },
  });
  async function reload(): Promise<void> {
    await table.load();
    redrawFrame(); // the number of alarms stands in the navigation
  }
  // Serves a single row, as a list of one, and all ticked rows alike. The table is loaded again
  // after a refusal too, so it shows what the service holds.
  async function stop(chosen: readonly Pump[]): Promise<void> {
    const text = `停下 ${chosen.length} 台泵？水位会继续上涨。`;
    if (!(await confirm({ title: '停泵', text, action: '停泵', danger: true }))) return;
    const reply = await session.request('/api/stop', { body: chosen.map(({ id }) => id) });
    toast(reply.ok ? '已停泵' : `停泵失败：${reply.message}`, reply.ok ? 'ok' : 'bad');
    await table.load();
  }
  function report(): void {
    void formDialog({
      title: '上报缺陷',
      fields: [{ name: 'text', label: '缺陷描述', kind: 'area', maxLength: 200, required: '请写明现象' }],
      submit: '上报',
      failed: '上报失败',
      send: (values) => session.request('/api/defects', { body: values }),
    });
  }
  // The next question waits for the last answer: a slow service would never get to give one.
  const poll = async () => {
    // Without a person signed in a round asks nothing, but the next one is still set, so polling
    // goes on after the log-in.
    if (session.person) await table.load();
    setTimeout(poll, 50);
  };
  if (location.search.includes('poll')) void poll();
  return {
    id: 'pumps',
    label: '潜污泵',
    // Counts alarms among the table's rows, 3 with the pumps the service starts with.
    count: () => table.rows.filter(({ state }) => state === 'alarm').length,
    enter: () => void reload(),
    draw: () => table.element,
  };
}
