import { describeError, parseJson } from '#common';
import type { WindowOptions } from '../host-platform.ts';
import type { Debugger } from './debugger.ts';
import { type HostMessage, handOver, type PageMessage, type TabMemory } from './page-scripts.ts';

/** The world beside the page, and the function there that reaches this program. */
export const WORLD = 'tarnelloHost';

/** Carries the calls of the page, and what this program tells it. */
export function openLine(
  debug: Debugger,
  sessionId: string,
  options: WindowOptions,
  /** What the tab knows; changes whenever a page is left. */
  memory: TabMemory | null,
) {
  let world = 0; // beside the page that shows now
  let isNew = true;
  const early: HostMessage[] = [];
  const evaluate = (message: HostMessage, contextId: number) => {
    const call = { expression: handOver(WORLD, message), contextId };
    debug.ask('Runtime.evaluate', call, sessionId).catch(() => {}); // the page has gone
  };
  debug.hear(({ method, params, sessionId: from }) => {
    if (method !== 'Runtime.bindingCalled' || from !== sessionId) return;
    const { payload, executionContextId: asker } = params;
    const message = parseJson(payload) as PageMessage;
    if (message.channel) return void answer(message, options, (reply) => evaluate(reply, asker));
    if (message.focus) return options.onFocus();
    if (message.memory) {
      memory = message.memory;
      return;
    }
    world = asker;
    if (!isNew || /^(data|about):/.test(message.url)) return;
    // The client's first page is there. Nobody shall go back to the empty one before it, nor see its colour again.
    isNew = false;
    for (const method of ['Page.resetNavigationHistory', 'Emulation.setDefaultBackgroundColorOverride']) {
      debug.ask(method, {}, sessionId).catch(() => {});
    }
    for (const known of early) evaluate(known, world);
  });
  return {
    tell: (message: HostMessage) => void (isNew ? early.push(message) : evaluate(message, world)),
    memory: () => memory,
    async run(act: (...values: never[]) => unknown, ...values: unknown[]) {
      const { result, exceptionDetails } = await debug.ask(
        'Runtime.callFunctionOn',
        {
          functionDeclaration: String(act),
          arguments: values.map((value) => ({ value })),
          executionContextId: world,
          awaitPromise: true,
          returnByValue: true,
          userGesture: true,
        },
        sessionId,
      );
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value;
    },
  };
}

async function answer(
  { id, channel = '', payload, url }: PageMessage,
  { onCall }: WindowOptions,
  reply: (message: HostMessage) => void,
): Promise<void> {
  try {
    const result = await onCall(channel, payload, url);
    if (id !== undefined) reply({ id, answer: result });
  } catch (fault) {
    if (id !== undefined) reply({ id, fault: describeError(fault) });
  }
}
