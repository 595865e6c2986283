import * as calls from '#contracts/releases';
import { confirm, type Field, formDialog, type Reply, saveFile, toastFor } from '#kit';
import { type Release, take } from './data.ts';
import { operator } from './operator.ts';

const toast = toastFor(3600);

export const say = (text: string, bad = false) => toast(text, bad ? 'bad' : 'ok');

/** What a step was refused for, in the service's words. */
export function refusalOf({ status, body, message }: Reply<unknown>): string {
  const details = (body?.details ?? []).map((one: { message: string }) => one.message).join('；');
  return message || details || (status ? `HTTP ${status}` : '操作失败');
}

/** None where somebody has logged in here and said who it is. */
function operatorField(required?: string): readonly Field[] {
  const { name, isFromMarket } = operator;
  const label = required ? '操作人（写进审计）' : '操作人（写进审计，可留空）';
  return name && !isFromMarket
    ? []
    : [{ name: 'actor', label, value: name, placeholder: '姓名', required, wide: true }];
}

interface Question {
  title: string;
  /** Before the question, where that is more than a title. */
  text?: string;
  /** Asks for a reason as well. */
  reason?: string;
  /** What to say when nobody signs for it. */
  signed?: string;
  action: string;
  danger?: boolean;
}

/** Asks for what a step needs; null when the user thinks better of it. */
async function ask({ title, text, reason, signed, action, danger }: Question): Promise<{ reason: string } | null> {
  const fields: Field[] = [
    ...(reason ? [{ name: 'reason', label: reason, kind: 'area', required: '请写明原因', wide: true } as const] : []),
    ...operatorField(signed),
  ];
  if (fields.length === 0) return (await confirm({ title, text, action, danger })) ? { reason: '' } : null;
  const answer: Record<string, unknown> | null = await formDialog({
    title,
    subtitle: text,
    fields,
    submit: [{ id: 'go', label: action, danger }],
  });
  if (!answer) return null;
  if (typeof answer.actor === 'string') operator.set(answer.actor);
  return { reason: String(answer.reason ?? '') };
}

/** Takes a step and says what came of it. */
async function go<Given>(step: Promise<Reply<Given>>, done: (given: Given) => string): Promise<true> {
  const reply = await step;
  if (reply.ok) say(done(reply.data));
  else say(refusalOf(reply), true);
  return true;
}

// Each step gives false when the user thought better of it.

export async function submit({ version }: Release): Promise<boolean> {
  return go(take(calls.submitRelease, version, { actor: operator.actor }), () => `${version} 已提交评审`);
}

export async function takeOffline({ version }: Release): Promise<boolean> {
  const question = { title: `下架 ${version}`, reason: `下架 ${version} 的原因（会写进审计）：`, action: '下架' };
  const answer = await ask({ ...question, danger: true });
  if (!answer) return false;
  const body = { reason: answer.reason, actor: operator.actor };
  return go(take(calls.takeReleaseOffline, version, body), () => `${version} 已下架，当前版本已回退`);
}

export async function republish({ version }: Release): Promise<boolean> {
  const text = `把 ${version} 重新设为当前发布版？这会立刻改变官网下载与客户端更新。`;
  if (!(await ask({ title: '回滚为当前', text, signed: '请署操作人', action: '设为当前' }))) return false;
  return go(take(calls.republishRelease, version, { actor: operator.actor }), () => `${version} 已回滚为当前版本`);
}

export async function supersede({ version }: Release): Promise<boolean> {
  const answer = await ask({
    title: `取代 ${version}`,
    text: `把 ${version} 归档并回退当前版本？归档后同号可以重新上传发布，旧安装包会留在归档目录里。`,
    reason: `取代 ${version} 的原因（字节修正说明，会写进审计）：`,
    action: '归档并回退',
    danger: true,
  });
  if (!answer) return false;
  return go(
    take(calls.supersedeRelease, version, { reason: answer.reason, actor: operator.actor }),
    ({ current }) => `${version} 已归档，当前版本回退到 ${current ?? '无'}；现在可以重新上传同号`,
  );
}

export async function removeBuild({ version }: Release): Promise<boolean> {
  const text = `删除 ${version}？制品文件会一并删除，不可恢复。`;
  if (!(await ask({ title: '删除', text, action: '删除', danger: true }))) return false;
  return go(take(calls.removeBuild, version, { actor: operator.actor }), () => `${version} 已删除`);
}

/** Fetched by the page, so that a refusal is said here and does not replace it. */
export async function download({ version, file }: Release): Promise<void> {
  try {
    const reply = await fetch(`/release/dl/${encodeURIComponent(version)}`);
    if (!reply.ok) return say(`下载失败 HTTP ${reply.status}`, true);
    saveFile(file, await reply.blob());
  } catch {
    say('下载中断，请重试', true);
  }
}
