/*
 * Helps tests to hold a conversation with a gateway and look at what came of it. `startChat`
 * starts the model and the gateway, `read` collects the events of a stream while it runs, and
 * `storedMessages` reads the gateway's own database.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { codeRoot } from '#common';
import type { ChatStreamEvent } from '#contracts/chat';
import type { MessageRow } from '#contracts/sessions';
import { type ScriptedModel, startModel } from '#tests/doubles/model';
import { openChatStore } from '../services/mock/src/store/index.ts';
import { startGateway, type TestGateway } from './gateway.ts';
import { until } from './support.ts';

/** A gateway whose agent asks a scripted model; `env` comes on top of its settings. */
export async function startChat(
  t: TestContext,
  env: Record<string, string> = {},
): Promise<{ gateway: TestGateway; model: ScriptedModel }> {
  // The model comes first, since the gateway needs its address.
  const model = await startModel(t);
  const gateway = await startGateway(t, {
    DEEPSEEK_API_KEY: 'test-key',
    DEEPSEEK_BASE_URL: model.url,
    DAVUDOV_DSH_BIN: path.join(codeRoot, 'apps/agent/main.mjs'),
    ...env,
  });
  return { gateway, model };
}

/** Somebody who reads a stream of turn events. */
export interface Reader {
  /**
   * Grows while the stream runs.
   */
  events: ChatStreamEvent[];
  /** The first event of a kind, waited for. */
  see<K extends ChatStreamEvent['kind']>(kind: K): Promise<Extract<ChatStreamEvent, { kind: K }>>;
  leave(): void;
  /**
   * Settles with the stream. It also resolves after `leave`, but rejects on other failures.
   */
  ended: Promise<void>;
}

/**
 * A body makes it a POST, otherwise it is a GET.
 */
export function read(gateway: TestGateway, target: string, body?: object): Reader {
  const events: ChatStreamEvent[] = [];
  const leaving = new AbortController();
  const ended = (async () => {
    const reply = await fetch(gateway.url + target, {
      method: body ? 'POST' : 'GET',
      headers: { 'content-type': 'application/json' },
      body: body && JSON.stringify(body),
      signal: leaving.signal,
    });
    assert.equal(reply.headers.get('content-type'), 'text/event-stream; charset=utf-8');
    let rest = '';
    for await (const piece of reply.body!.pipeThrough(new TextDecoderStream())) {
      const frames = (rest + piece).split('\n\n');
      // A piece can end in the middle of a frame. The part after the last blank line waits for the
      // next piece, so only whole frames are parsed.
      rest = frames.pop()!;
      for (const frame of frames) if (frame.startsWith('data: ')) events.push(JSON.parse(frame.slice(6)));
    }
  })().catch((error) => {
    // Leaving aborts the fetch, and that error is expected.
    if (!leaving.signal.aborted) throw error;
  });
  return {
    events,
    ended,
    leave: () => leaving.abort(),
    // Looks through the events already received too, so it may be called late.
    see: (kind) => until(`an event of kind ${kind}`, () => events.find((event) => event.kind === kind) as never),
  };
}

export const textsOf = (events: ChatStreamEvent[]) =>
  events.flatMap((event) => (event.kind === 'text' ? [event.text] : [])).join('');

export async function storedMessages(gateway: TestGateway, sessionId: string): Promise<MessageRow[]> {
  const store = await openChatStore({ file: path.join(gateway.userData, 'chat/davudov-chat.db') });
  return store.getMessages(sessionId);
}
