/*
 * Runs the actions of an environment card: runAction checks the permissions, asks for
 * confirmation, marks the action as under way, sends it, and reads the list again if something may
 * have changed. The underWay set is shared with the cards, which show a button as busy through
 * isUnderWay, so each change to the set is followed by a redraw. A restart is not one request but
 * a stop followed by a start.
 */
import type { EnvAction, MyEnvRow } from '#contracts/market-environments';
import { confirm, exactTime, type Reply } from '#kit';
import { workOnEnvironment } from '../../data/apps/environments.ts';
import { httpError, noticeSignedOut } from '../faults.ts';
import { load } from '../load.ts';
import { toast } from '../say.ts';
import { envName, isProdEnv, redraw, state } from '../state.ts';

export type CardAction = Exclude<EnvAction, 'deploy'> | 'restart';

interface ActionTexts {
  label: string;
  /** What follows from it. */
  ask: (name: string) => string;
  danger?: boolean;
}

const ACTIONS: Record<CardAction, ActionTexts> = {
  start: { label: '启动', ask: (name) => `启动「${name}」？启动后应用会占用该环境的配额与端口。` },
  stop: { label: '停止', ask: (name) => `停止「${name}」？停止后应用不可访问，数据卷保留。`, danger: true },
  restart: { label: '重启', ask: (name) => `重启「${name}」？会先停止再启动，期间服务短暂中断。` },
  snapshot: { label: '创建快照', ask: (name) => `为「${name}」创建快照？快照记录当前版本与配置，可用于回滚。` },
  rollback: {
    label: '回滚',
    ask: (name) => `把「${name}」回滚到最近一次快照？回滚会覆盖当前版本与配置。`,
    danger: true,
  },
  delete: { label: '删除', ask: (name) => `删除「${name}」？环境及其快照会被移除，无法恢复。`, danger: true },
};

/** What is being done, by action and environment. It may take minutes. */
const underWay = new Set<string>();

/**
 * The key holds both action and envId, so "stop vm_1" marks neither another action on vm_1 nor a
 * stop elsewhere.
 */
export const isUnderWay = (action: CardAction, { envId }: MyEnvRow) => underWay.has(`${action} ${envId}`);

/** Asks, does it, and says what came of it. */
export async function runAction(action: CardAction, row: MyEnvRow): Promise<void> {
  if (isProdEnv(row) || isUnderWay(action, row)) return;
  if (!state.canWrite) return toast('当前账号只读，不能执行这个操作', 'bad');
  const { label, ask, danger } = ACTIONS[action];
  const name = envName(row);
  const yes = await confirm({ title: `${label} · ${name}`, text: ask(name), action: label, danger, ready: true });
  // Checked again because time passes while the dialog is open, and the same action may have been
  // started meanwhile.
  if (!yes || isUnderWay(action, row)) return;
  const key = `${action} ${row.envId}`;
  underWay.add(key);
  redraw();
  const hasChanged = await (action === 'restart' ? restart(row) : act(action, row));
  underWay.delete(key);
  redraw();
  if (hasChanged) await load({ silent: true });
}

/**
 * Returns true even for a failed reply, so the list is read again whatever the answer was. The
 * failure itself is told in a toast.
 */
async function act(action: Exclude<CardAction, 'restart'>, row: MyEnvRow): Promise<boolean> {
  const reply = await workOnEnvironment(row.envId, action, bodyOf(action));
  noticeSignedOut(reply);
  const { label } = ACTIONS[action];
  tell(reply, `${label}完成：${envName(row)}`, `${label}失败`);
  return true;
}

function bodyOf(action: CardAction): Record<string, unknown> {
  if (action === 'snapshot') return { note: `客户端手动快照 · ${exactTime(Date.now())}` };
  // The deletion carries an explicit confirm flag; runAction has already asked the user by then.
  return action === 'delete' ? { confirm: true } : {};
}

/** False when nothing has changed. */
async function restart(row: MyEnvRow): Promise<boolean> {
  const stopped = await workOnEnvironment(row.envId, 'stop');
  noticeSignedOut(stopped);
  if (!stopped.ok) {
    toast(`重启失败（停止阶段）：${httpError(stopped)}`, 'bad');
    // The start is not tried after a failed stop, and runAction then skips the reload.
    return false;
  }
  const started = await workOnEnvironment(row.envId, 'start');
  noticeSignedOut(started);
  tell(started, `已重启 ${envName(row)}`, '重启失败（启动阶段）');
  // The stop has gone through by now, so the list must be read again even when the start failed.
  return true;
}

function tell(reply: Reply<unknown>, done: string, failed: string): void {
  if (reply.ok) toast(done, 'ok');
  else toast(`${failed}：${httpError(reply)}`, 'bad');
}
