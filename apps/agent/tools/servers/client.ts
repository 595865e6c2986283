import { asRecord, textOf } from '#common/text';
import type { Message, ServerProcess } from './process.ts';

/** Asks a tool server for something, and gives its result. */
export type Ask = (method: string, params: object, limitMs: number) => Promise<Message>;

const NO_SUCH_METHOD = -32_601;

/**
 * Makes itself known to a tool server, and gives the way to ask it. The protocol's own library does the same and more,
 * but every turn would have to load it, and every user to install the hundred packages that it brings.
 */
export async function meet(server: ServerProcess, limitMs: number, hear: (notice: string) => void): Promise<Ask> {
  const open = new Map<unknown, PromiseWithResolvers<Message>>();
  let asked = 0;
  let isClosed = false;

  server.onmessage = ({ id, method, result, error }) => {
    if (typeof method === 'string') {
      if (id === undefined) hear(method);
      else server.send({ id, ...(method === 'ping' ? { result: {} } : { error: refusalOf(method) }) });
      return;
    }
    const question = open.get(Number(id)); // some servers give the number back as a text
    if (error) question?.reject(new Error(textOf(asRecord(error).message) || JSON.stringify(error)));
    else question?.resolve(asRecord(result));
  };
  server.onclose = () => {
    isClosed = true;
    for (const question of open.values()) question.reject(new Error('Connection closed'));
  };
  await server.start();

  const ask: Ask = async (method, params, limitMs) => {
    if (isClosed) throw new Error('Connection closed');
    const id = asked++;
    const question = Promise.withResolvers<Message>();
    open.set(id, question);
    const limit = setTimeout(() => {
      const reason = 'Request timed out';
      server.send({ method: 'notifications/cancelled', params: { requestId: id, reason } });
      question.reject(new Error(`${reason} (${limitMs / 1000} s)`));
    }, limitMs);
    server.send({ id, method, params });
    try {
      return await question.promise;
    } finally {
      clearTimeout(limit);
      open.delete(id);
    }
  };
  const clientInfo = { name: 'tarnello-agent', version: '1.0.0' };
  await ask('initialize', { protocolVersion: '2025-11-25', capabilities: {}, clientInfo }, limitMs);
  server.send({ method: 'notifications/initialized' });
  return ask;
}

function refusalOf(method: string): object {
  return { code: NO_SUCH_METHOD, message: `Method not found: ${method}` };
}
