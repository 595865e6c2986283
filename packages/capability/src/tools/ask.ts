import timers from 'node:timers/promises';
import { cutUnits, describeError, isRecord, textOf } from '#common';
import { type AskRequest, askQuestion, awaitAnswer } from '#contracts/chat';
import { askGateway, type Gateway, GatewayError } from './gateway.ts';
import { fail, type ToolArguments, type ToolResult, texts } from './result.ts';

export const ASK_TIMEOUT_MAX_S = 600;
const ASK_TIMEOUT_MIN_S = 10;
/** The gateway holds each look for the answer until the question is settled, at most so long. */
const LOOK_S = 25;
const LOOK_LIMIT_MS = 30_000;
/** Failed looks for the answer in a row after which the tool gives up. */
const MAX_FAILURES = 6;

const NO_JOB = '当前任务没有可交互的上下文（缺少 job），不能弹面板。请直接用文字把需要用户确认的点写清楚。';
const NO_QUESTION = 'ask_user 缺少 question：请用一句话写清要让用户决定什么。';
const ALREADY_ASKING = '同一个任务上已经有一个问题在等用户回答，不能再挂第二个。等用户答完上一题再继续。';
const NO_ID = '网关没有返回问题 id（可能是旧版网关）。请直接用文字提问，并说明需要用户确认什么。';
const GONE = '这个问题已失效（任务可能已经结束或客户端重启）。请按最合理的默认继续，并说明还需要用户确认什么。';
const LOST = '连接客户端网关反复失败，拿不到用户回答。请按最合理的默认继续，并在回答里说明"需要用户确认"的那一点。';

/** Hangs a question on the running turn and waits for the user. Whatever becomes of it, the agent learns how to go on. */
export async function askUser(gateway: Gateway, jobId: string, args: ToolArguments): Promise<ToolResult> {
  if (!jobId) return fail(NO_JOB);
  const request = requestOf(args);
  if (!request.question) return fail(NO_QUESTION);
  let question: unknown;
  try {
    ({ question } = await askGateway(gateway, askQuestion, { id: jobId }, request));
  } catch (error) {
    if (error instanceof GatewayError && error.status === 409) return fail(ALREADY_ASKING);
    return fail(`无法登记问题：${describeError(error)}。请直接用文字提问。`);
  }
  const id = isRecord(question) ? textOf(question.id) : '';
  if (!isRecord(question) || !id) return fail(NO_ID);
  // The user chooses by number among the options that the gateway kept.
  const options = Array.isArray(question.options) ? question.options : request.options;
  const look = () => askGateway(gateway, awaitAnswer, { id: jobId, qid: id }, { wait: LOOK_S }, LOOK_LIMIT_MS);
  return texts(await waitForAnswer(look, request.timeoutMs, options));
}

function requestOf(args: ToolArguments) {
  const seconds = Number(args.timeoutSeconds) || ASK_TIMEOUT_MAX_S;
  return {
    header: textOf(args.header),
    question: textOf(args.question),
    options: Array.isArray(args.options) ? args.options : [],
    allowFreeText: args.allowFreeText !== false,
    multiSelect: Boolean(args.multiSelect),
    timeoutMs: Math.max(ASK_TIMEOUT_MIN_S, Math.min(seconds, ASK_TIMEOUT_MAX_S)) * 1000,
  } satisfies AskRequest;
}

/** Looks again and again until the question is settled. */
async function waitForAnswer(
  look: () => Promise<{ result?: unknown }>,
  waitMs: number,
  options: unknown[],
): Promise<string> {
  const deadline = Date.now() + waitMs;
  let failures = 0;
  while (Date.now() < deadline) {
    try {
      const { result } = await look();
      if (!isRecord(result)) throw new Error('no result');
      failures = 0;
      if (result.status === 'not_found') return GONE;
      if (result.status !== 'waiting') return describeAskResult(result, options);
    } catch (error) {
      if (error instanceof GatewayError && error.status === 404) return GONE;
      failures++;
      if (failures === MAX_FAILURES) return LOST;
      await timers.setTimeout(Math.min(2000 * failures, 8000));
    }
  }
  const minutes = Math.round(waitMs / 60_000);
  return `用户还没有回答（已等待约 ${minutes} 分钟）。请按最合理的默认继续，并在回答里说明你做了哪个假设、用户随时可以更正。`;
}

/** What became of a question, in words that tell the model how to go on. */
export function describeAskResult(result: Record<string, unknown>, options: unknown[]): string {
  if (result.status === 'skipped') {
    return '用户跳过了这个问题（没有选择）。请按最合理的默认继续；如果这个决定不能替用户拍，就在回答里说明需要他确认什么。';
  }
  if (result.status === 'expired') {
    return `问题已失效（${textOf(result.reason) || '超时或任务已结束'}）。请按最合理的默认继续，并说明你的假设。`;
  }
  const selected = Array.isArray(result.selected) ? result.selected : [];
  const chosen = selected.map((number) => `${number}) ${labelOf(options[number - 1]) || `选项${number}`}`);
  const text = textOf(result.text);
  const parts = [
    ...(chosen.length ? [`用户选择了：${chosen.join('、')}`] : []),
    ...(text ? [`用户补充：${cutUnits(text, 500)}`] : []),
  ];
  return `用户已回答：${parts.join('；') || '（空）'}。请按这个回答继续，不要重复追问同一个问题。`;
}

function labelOf(option: unknown): string {
  return isRecord(option) ? textOf(option.label) || textOf(option.value) : '';
}
