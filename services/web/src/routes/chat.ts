/*
 * Answers the web client's two chat calls: which model is set up, and one turn of a conversation.
 * A turn needs a configured model; then its body is checked and run, and the outcome becomes a
 * success envelope or a 502.
 */
import { Refusal } from '#common';
import * as calls from '#contracts/web-chat';
import { answer, type RouteSpec, serve } from '#server';
import { modelView } from '../chat/model.ts';
import { checkedTurn, runTurn } from '../chat/turn.ts';
import type { ModelSettings } from '../settings.ts';

/** The web client's own chat. */
export function chatRoutes(model: ModelSettings): RouteSpec[] {
  const requireModel = () => {
    if (modelView(model).configured) return;
    throw new Refusal('web_llm_not_configured', 'Web 版尚未配置大模型（WEB_LLM_BASE / WEB_LLM_KEY）');
  };
  return [
    serve(calls.webChatModel, {}, () => modelView(model)),
    serve(calls.sendWebChat, { caller: requireModel }, async ({ body }) => {
      // `place` is split off because both replies carry its fields, a failed turn's too.
      const { place, ...outcome } = await runTurn(model, checkedTurn(body));
      return 'answer' in outcome
        ? answer({ body: { code: 0, message: 'success', data: outcome.answer, ...place } })
        : answer({ status: 502, body: { code: 502, ...outcome.fault, ...place } });
    }),
  ];
}
