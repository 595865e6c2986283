/*
 * Runs chat turns in two ways: as a stream of events tied to a job, or as one plain answer. The
 * streamed way reads the turn, looks for an equal one that is running, and otherwise creates a job
 * and lets `runTurn` write its events to the response. The plain way checks the message and goes
 * straight to `ask`. A health route reports which runtime and model settings were resolved.
 */
import type { IncomingMessage } from 'node:http';
import { asRecord, Refusal, textOf } from '#common';
import * as calls from '#contracts/chat';
import { ask, resolveApiKey, resolveDsh, resolveModelConfig } from '#runtime';
import { type Envelope, openEventStream, type RouteContext, route, routeGroup, serve } from '#server';
import { currentAccount } from '../accounts/current.ts';
import { dataKeyFor } from '../chat/turn/agent.ts';
import { readTurn } from '../chat/turn/request.ts';
import { runTurn } from '../chat/turn/run.ts';
import { createJob, eventText, findRunningDuplicate, pipeJobEvents } from '../chat-jobs.ts';
import { featureForm, sseHeaders } from '../http.ts';
import { listSkills } from '../settings/skills.ts';
import * as variables from '../variables.ts';

/**
 * Holds for the plain route only. It is compared with a string's `length`, which counts UTF-16
 * units, so most emoji count as two or more.
 */
const PLAIN_MESSAGE_MAX = 2000;
/** A turn carries the text that was read in its images, and whole logs that were pasted. */
const TURN_MAX_BYTES = 8 << 20;

/** The chat page shows the words of a refused turn and looks at the code. */
const turnForm: Envelope = {
  ...featureForm,
  // A status of 404 gives the code 4404. `detail` is added only if the message says more than the
  // reason does.
  refusal: ({ status, reason, message }) => ({
    code: 4000 + status,
    message: reason,
    ...(message === reason ? {} : { detail: message }),
  }),
};

export const routes = routeGroup({ envelope: featureForm }, [
  route('POST', '/chat/stream', { raw: true, stream: true, limit: TURN_MAX_BYTES, envelope: turnForm }, streamTurn),
  route('POST', '/chat', { statuses: { missing_api_key: 503, no_answer: 504 } }, answerOnce),
  serve(calls.chatHealth, {}, chatHealth),
]);

async function streamTurn({ req, res, body }: RouteContext): Promise<void> {
  // Passed as a function, so the skills are listed when `readTurn` calls it and not before.
  const knownSkills = () => listSkills().map(({ id }) => id);
  const requester = { appId: appOf(req), accountId: currentAccount(req)?.id ?? '', knownSkills };
  const turn = readTurn(asRecord(body), requester);
  // Nothing may wait between this look and the new job, or two equal requests would both start a turn.
  const duplicate = turn.sessionId ? null : findRunningDuplicate(turn.message);
  // The second request follows the events of the job that is already running. A turn that names a
  // session is never matched in this way.
  if (duplicate) return pipeJobEvents(duplicate, res);
  const job = createJob(turn);
  const stream = openEventStream(res, sseHeaders());
  const show = (event: calls.ChatStreamEvent) => stream.send(eventText(event));
  // Questions come from the agent's tool through the job, not through the turn.
  const showQuestion = (event: calls.ChatStreamEvent) => {
    if (event.kind === 'ask' || event.kind === 'ask_done') show(event);
  };
  // Subscribed before the turn starts, so that a question asked early on still reaches the stream.
  // The filter keeps to the two question kinds because the turn writes its own events through
  // `show`.
  job.subs.add(showQuestion);
  await runTurn(turn, job, show);
  job.subs.delete(showQuestion);
  stream.end();
}

/** A turn for programs: no stream, no job, nothing stored. */
async function answerOnce({ req, body }: RouteContext): Promise<{ appId: string; answer: string; elapsedMs: number }> {
  const message = textOf(body?.message);
  if (!message) throw new Refusal('message_required');
  if (message.length > PLAIN_MESSAGE_MAX) throw new Refusal('message_too_long');
  // The header wins over the body, and `demo-app` stands in when neither names an app. The data
  // key is then fetched for that same app.
  const appId = appOf(req) || textOf(body.appId) || 'demo-app';
  const result = await ask({ message, appId, dataKey: await dataKeyFor(appId) });
  const { answer } = result;
  if (result.ok) return { appId, answer, elapsedMs: result.elapsedMs };
  // Kept apart from other failures because the route gives the two reasons different statuses: 503
  // for a missing key, 504 for no answer. The latter also carries whatever text `ask` returned.
  if (result.error === 'no_api_key') {
    throw new Refusal('missing_api_key', 'missing_api_key（未配置 DEEPSEEK_API_KEY）');
  }
  throw new Refusal('no_answer', result.error || 'no_answer', { answer });
}

/**
 * Tells whether a key and a base URL are configured without giving their values. If the resolved
 * runtime does not exist, its source is shown as empty and not as bundled; `demo` appears only in
 * demo mode.
 */
function chatHealth(): calls.ChatHealth {
  const { source, exists } = resolveDsh();
  const { model, baseUrl } = resolveModelConfig();
  return {
    runtime: 'dsh-headless',
    patch: 'packages/runtime/davudov.patch.yml',
    apiKeyConfigured: Boolean(resolveApiKey()),
    dshSource: exists ? source : '',
    dshBundled: exists && source === 'bundled',
    model: model || 'default',
    baseUrlConfigured: Boolean(baseUrl),
    ...(variables.isDemo() && { demo: true }),
    tools: [
      'device_list',
      'device_get_properties',
      'device_get_attributes',
      'device_get_operation_status',
      'device_set_property',
    ],
  };
}

function appOf(req: IncomingMessage): string {
  return textOf(req.headers['x-app-id']);
}
