/*
 * Two dialogs that send one request apiece and then hand control back to the caller. The answer is
 * seen inside `send`, while the toast comes after the dialog has closed, so a local variable
 * carries the created id or snapshot from one to the other. A dialog that ends without success
 * returns early: no toast, and `after` isn't called.
 */
import { createVm, type PublicVm, snapshotVm, type VmSnapshot } from '#contracts/environments';
import { formDialog } from '#kit';
import { ask } from './api.ts';
import { toast } from './say.ts';

/** Creates an environment as somebody describes it. */
export async function askForEnvironment(after: () => Promise<void>): Promise<void> {
  let id = '';
  const created = await formDialog({
    title: '创建环境',
    subtitle: 'POST /env/vms · 先算后建，超出配额或宿主容量会被拒绝',
    fields: [
      { name: 'name', label: '名称', maxLength: 60, placeholder: '例如：演示环境 A', wide: true },
      { name: 'cpu', label: 'CPU（核）', kind: 'number', min: 1, value: 1 },
      { name: 'memMB', label: '内存（MB）', kind: 'number', min: 1, value: 512 },
      { name: 'diskGB', label: '磁盘（GB）', kind: 'number', min: 1, value: 10 },
    ],
    note: () => '创建后环境为「已停止」，需要手动启动。',
    submit: '创建环境',
    busy: '创建中…',
    failed: '创建失败',
    // Number('') is 0 and Number('abc') is NaN, and neither is above 0, so empty and unreadable
    // sizes are turned down as well.
    check: ({ cpu, memMB, diskGB }) =>
      [cpu, memMB, diskGB].every((size) => Number(size) > 0) ? '' : 'CPU、内存、磁盘必须是正数',
    async send({ name, ...sizes }) {
      const reply = await ask(createVm, {}, { name: name || '未命名环境', ...sizes });
      id = reply.data?.id ?? '';
      return reply;
    },
  });
  if (!created) return;
  // With an empty id the `&&` yields the empty string, so the toast ends after its first words
  // without a dangling colon.
  toast(`环境已创建${id && `：${id}`}`, 'ok');
  await after();
}

/** Puts an environment by as it is now. */
export async function askForSnapshot({ id, name }: PublicVm, after: () => Promise<void>): Promise<void> {
  let snapshot: Partial<VmSnapshot> = {};
  const taken = await formDialog({
    title: '创建快照',
    subtitle: `${name || id} · ${id}`,
    fields: [
      {
        name: 'note',
        label: '备注',
        kind: 'area',
        maxLength: 200,
        placeholder: '例如：发布前回滚点',
        value: '运维台手动快照',
        wide: true,
      },
    ],
    note: () => '快照记录当前应用版本、配置与驱动信息，可在「回滚」中使用。',
    submit: '创建快照',
    busy: '创建中…',
    failed: '快照失败',
    async send({ note }) {
      const reply = await ask(snapshotVm, { id }, { note });
      snapshot = reply.data?.snapshot ?? {};
      return reply;
    },
  });
  if (!taken) return;
  toast(`已创建快照 ${snapshot.id ?? ''}${snapshot.warning ? `（${snapshot.warning}）` : ''}`, 'ok');
  await after();
}
