/** Why a question about a session, its files or its changes is not answered: a code for programs, words for people. */
export interface Refusal<Code extends string> {
  ok: false;
  code: Code;
  message: string;
}

export function refuse<Code extends string>(code: Code, message: string): Refusal<Code> {
  return { ok: false, code, message };
}

export const STORE_CLOSED = refuse('store_unavailable', '会话库暂不可用，稍后再试');
export const STORE_UNREADABLE = refuse('store_unavailable', '会话库读取失败，稍后再试');
export const NO_SESSION = refuse('session_not_found', '这个会话不存在（可能已被删除）');
