import type { ModelRefusal, RefusalKind } from '#contracts/model-refusals';

/** A question that got no answer. Nobody is there when it is `unreachable`; while a turn goes on, that may pass. */
export type FaultKind = RefusalKind | 'unreachable';

export class ModelError extends Error {
  readonly kind: FaultKind;
  readonly retryAfterMs?: number;
  /** Which of the tools is meant, where the kind `tool` names one: its place or its name. */
  readonly tool?: string;

  constructor(reason: string, kind: FaultKind, more: Pick<ModelError, 'retryAfterMs' | 'tool'> = {}) {
    super(reason);
    this.kind = kind;
    this.retryAfterMs = more.retryAfterMs;
    this.tool = more.tool;
  }
}

export function refused(refusal: ModelRefusal, retryAfter = ''): ModelError {
  const seconds = retryAfter ? Number(retryAfter) : Number.NaN;
  const retryAfterMs = seconds >= 0 ? seconds * 1000 : undefined;
  return new ModelError(reasonOf(refusal), refusal.kind, { retryAfterMs, tool: refusal.tool });
}

/**
 * The last line of an error is what the user gets to see. Whoever started the turn knows by a status what to tell them
 * beside it, and whether to try again.
 */
function reasonOf({ kind, status, words }: ModelRefusal): string {
  const lasting = words.replace(/(?<!\d)(429|50[234])(?!\d)/g, '…'); // gateways repeat the status that they were given
  switch (kind) {
    case 'model':
      return `模型服务没有所选的模型，请到「模型与密钥」换一个（${lasting}）`;
    case 'loading':
      return '模型服务还在加载模型，请过几分钟再试';
    case 'content':
      return `模型服务不接受这里的内容，已从对话中撤回，请换个说法再问（${lasting}）`;
    case 'too_long':
      return `model endpoint: the conversation is too long: ${words}`;
    case 'credit':
      return `model endpoint: HTTP_402 ${lasting}`;
    case 'address':
      return `model endpoint: HTTP_404 ${words}`;
    default:
      return `model endpoint: HTTP_${status} ${words}`;
  }
}
