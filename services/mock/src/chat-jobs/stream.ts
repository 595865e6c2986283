import type { ServerResponse } from 'node:http';
import type { ChatStreamEvent } from '#contracts/chat';
import { openEventStream } from '#server';
import { sseHeaders } from '../http.ts';
import { type ChatJob, eventText } from './job.ts';

const HEARTBEAT_MS = 15_000;

/**
 * Streams a job to a reader: first what came after event number `from`, then what comes, up to the job's end. Settles
 * when the stream is over. A reader that leaves changes nothing for the job.
 */
export async function pipeJobEvents(job: ChatJob, res: ServerResponse, from = 0): Promise<void> {
  const stream = openEventStream(res, sseHeaders());
  // No event can come between the replay and the subscription: nothing here waits.
  for (const event of job.events.slice(Math.max(0, Math.floor(from) || 0))) stream.send(eventText(event));
  if (job.status !== 'running') {
    stream.end();
    return;
  }
  const follow = (event: ChatStreamEvent) => {
    stream.send(eventText(event));
    if (event.kind === 'done') stream.end();
  };
  job.subs.add(follow);
  const heartbeat = setInterval(() => stream.ping(), HEARTBEAT_MS);
  await stream.closed;
  clearInterval(heartbeat);
  job.subs.delete(follow);
}
