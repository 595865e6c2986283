import type { Readable, Writable } from 'node:stream';

const BYTES_A_MINUTE = 64 << 10;
const MINUTE_MS = 60_000;

/** Passes on what a connector prints, so much in a minute: one that never stops would fill the service's log. */
export function passLog(id: string, from: Readable, to: Writable, now = () => performance.now()): void {
  let [since, size] = [now(), 0];
  from.on('data', (chunk: Buffer) => {
    if (now() - since >= MINUTE_MS) [since, size] = [now(), 0];
    if (size > BYTES_A_MINUTE) return;
    size += chunk.length;
    to.write(chunk);
    if (size > BYTES_A_MINUTE) to.write(`\n[lconn] ${id} 输出过多，这一分钟内不再记录\n`);
  });
}
