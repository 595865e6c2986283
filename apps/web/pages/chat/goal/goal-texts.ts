import { cutPoints } from '#common/text';
import { VERDICT_PREFIX } from '#contracts/goal-verdict';
import type { GoalView } from '#contracts/goals';

const CONCLUSION_MAX = 1200;
const LABEL_MAX = 40;

/** What a goal asks for. A round that was written for it holds these lines. */
function demandsOf({ objective, acceptance }: GoalView): string {
  return `目标：${objective}\n验收条件：${acceptance || '以目标描述为准。'}`;
}

export function isWrittenFor(goal: GoalView, prompt = ''): boolean {
  return prompt.includes(demandsOf(goal));
}

/** What the model is told to do in one more round. Of the last answer it gets the end, where the conclusion stands. */
export function buildContinuePrompt(goal: GoalView, round: number, lastAnswer = ''): string {
  const conclusion = lastAnswer.trim().slice(-CONCLUSION_MAX);
  return [
    `继续推进这个目标（第 ${round}/${goal.maxRounds} 轮）。`,
    demandsOf(goal),
    conclusion && `上一轮你的结论（摘要）：\n${conclusion}`,
    '要求：接着上一轮的实际进展继续做，不要重复已经完成的步骤；能落成文件/改动的就落。',
    `这一轮结束后，最后单独一行写目标状态，格式必须是：${VERDICT_PREFIX}{"done":true|false,"reason":"一句话说明"}`,
    '只有目标与验收条件都真的达成时 done 才是 true。这一行是程序读的，不要改写格式。',
  ]
    .filter(Boolean)
    .join('\n');
}

/** What the conversation shows of such a round. */
export function goalContinueLabel({ objective }: Pick<GoalView, 'objective'>): string {
  const text = objective.trim();
  if (!text) return '继续目标';
  return `继续目标：${cutPoints(text, LABEL_MAX, '…')}`;
}
