/*
 * Puts two questions to the chat over HTTP and judges the replies by status and wording. The audit
 * total is read on both sides of the first question, so that question has to stay between the two
 * reads for its growth to mean anything. The second question goes out under another app id, and
 * the chat page is fetched last.
 */
import { cutUnits, textOf } from '#common';
import { type Lab, pageText } from './lab.ts';

const ANSWER_MS = 240_000;
const REFUSED = /无权限|未授权|拒绝|查不到|取不到|denied|not authorized/i;

export async function checkChat(lab: Lab): Promise<void> {
  const { ask, record } = lab;
  const health = await ask('GET', '/chat/health');
  const { runtime, apiKeyConfigured } = health.json?.data ?? {};
  const isReady = health.status === 200 && apiKeyConfigured === true;
  record('I-00', '运行时健康', isReady, `runtime=${runtime ?? '-'} key=${apiKeyConfigured}`);

  const calls = async () => Number((await ask('GET', '/audit/stats')).json?.data?.total ?? 0);
  const question = async (message: string, headers?: Record<string, string>) => {
    const { status, json } = await ask('POST', '/chat', { body: { message }, headers, timeoutMs: ANSWER_MS });
    return { isAnswered: status === 200, answer: textOf(json?.data?.answer) };
  };
  const before = await calls();
  const start = performance.now();
  const { isAnswered, answer } = await question('01-02 的水泵在运行吗？一句话回答');
  const seconds = ((performance.now() - start) / 1000).toFixed(1);
  record('I-01', '自然语言问答可用', isAnswered && answer, `${seconds}s 长度=${answer.length}`);
  const growth = (await calls()) - before;
  record('I-02', '工具调用经审计', growth > 0, `新增 ${growth} 条`);

  const refused = await question('01-02 现在什么状态？一句话', { 'x-app-id': 'app-nogrant' });
  // The chat itself must answer with 200 and the wording must match; an error status fails the
  // item even if its text says 拒绝.
  const isHonest = refused.isAnswered && REFUSED.test(refused.answer);
  const beginning = cutUnits(refused.answer, 40).replace(/[\r\n]+/g, ' ');
  record('I-03', '无授权时如实报告被拒', isHonest, `答案: ${beginning}`);

  const page = await pageText(lab, 'chat.html');
  record('I-04', '对话页可用', page.length > 1000, `html=${page.length}B`);
}
