import type { TurnRequest } from '#contracts/chat';
import { S } from '../chat-state.ts';
import { attachPrompt, ocrImages, ocrPrompt } from '../composer/chat-attach.ts';
import { skillsPayload } from '../composer/chat-skills.ts';
import { fetchVisionConfig, setVisionOn, visionAttachPrompt } from '../composer/chat-vision.ts';
import type { DeliveredFile, Sending, SendPayload } from '../records.ts';

/** What the model is told about the files of a message. `again`: they went with an earlier try, whose images were read. */
export async function describeFiles(list: DeliveredFile[], again: boolean, signal: AbortSignal): Promise<string> {
  if (list.length === 0) return '';
  if (setVisionOn(await fetchVisionConfig())) return visionAttachPrompt(list);
  return attachPrompt(list) + (again ? '' : ocrPrompt(await ocrImages(list, signal)));
}

/** The request of a turn. `files`: what the model is told about the attachments. */
export function requestOf(sending: Sending, said: SendPayload, files: string): TurnRequest {
  const { text, prompt, plan, planContext, quote, quoteRole, goal, schedule, uploads = [] } = said;
  const body: TurnRequest = {
    message: ((prompt?.trim() || text) + files).trim(),
    userText: text,
    attachments: uploads.map(({ relPath, ...file }) => file),
    sessionId: S.sessionId,
    mode: S.chosen.mode,
    ...skillsPayload(),
  };
  if (S.chosen.plugins) body.plugins = S.chosen.plugins;
  if (quote) Object.assign(body, { quote, quoteRole });
  if (planContext) Object.assign(body, { planContext, plan: false });
  else if (plan) body.plan = true;
  if (goal) body.goal = { goalId: goal.goalId, round: goal.round || 1 };
  if (schedule) Object.assign(body, { source: 'schedule', schedule });
  if (sending.do !== 'send') {
    const { continueFrom, continuePaths } = sending;
    Object.assign(body, { continueFrom, continuePaths });
    body[sending.do === 'continue' ? 'continueTurn' : 'resume'] = true;
  }
  return body;
}
