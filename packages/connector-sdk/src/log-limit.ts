import type { Readable, Writable } from 'node:stream';

const BYTES_A_MINUTE = 64 << 10;
const MINUTE_MS = 60_000;

/**
 * Passes on what a connector prints, each line with its id, and so much in a minute: one that never stops would fill the
 * service's log.
 */
export function passLog(id: string, from: Readable, to: Writable, now = () => performance.now()): void {
  let [since, size] = [now(), 0];
  const mark = `[lconn ${id}] `;
  let begins = true;
  /** Bytes stay as they are, whatever they say. */
  const marked = (chunk: Buffer) => {
    const text = chunk.toString('latin1').replace(/\n(?!$)/g, `\n${mark}`);
    const first = begins ? mark : '';
    begins = text.endsWith('\n');
    return Buffer.from(first + text, 'latin1');
  };
  from.on('data', (chunk: Buffer) => {
    if (now() - since >= MINUTE_MS) [since, size] = [now(), 0];
    if (size > BYTES_A_MINUTE) return;
    size += chunk.length;
    to.write(marked(chunk));
    if (size <= BYTES_A_MINUTE) return;
    to.write(`${begins ? '' : '\n'}${mark}输出过多，这一分钟内不再记录\n`);
    begins = true;
  });
}
