import { cutPoints } from '#common/text';
import { tabStore } from '#kit';
import { chatQueues, S, sessionKey } from '../chat-state.ts';
import type { QueueItem, SendPayload, SendQueue } from '../records.ts';

/** The queue holds a session's messages until the page is idle. Adding to a full one is refused, nothing is dropped. */
export const QUEUE_LIMIT = 20;

const drawn = new Set<() => void>();

/** Whatever shows something of the queue, drawn anew after every change of it and of what the page is doing. */
export function onQueueChange(draw: () => void): void {
  drawn.add(draw);
}

export function renderQueue(): void {
  for (const draw of drawn) draw();
}

/** A session's queue, with what the tab still kept of it when the page was loaded again. */
export function currentQueue(key = sessionKey()): SendQueue {
  let queue = chatQueues.get(key);
  if (!queue) {
    queue = { sid: key, items: storedItems(key), paused: tabStore.get(pauseKey(key)) === '1' };
    chatQueues.set(key, queue);
  }
  return queue;
}

export const queuePaused = () => currentQueue().paused;
export const queueFull = () => currentQueue().items.length >= QUEUE_LIMIT;
/** A round that the user did not type: it is never taken for a message sent twice. */
export const isProgrammatic = (item: SendPayload) => Boolean(item.prompt || item.goal || item.schedule);
/** The user's own words, not a button's. */
export const isTyped = (item: SendPayload) => !item.planContext && !isProgrammatic(item);

let made = 0;

export function enqueue(item: SendPayload): void {
  const id = `q${Date.now().toString(36)}-${++made}`;
  change((queue) => queue.items.push({ ...item, id, at: Date.now() }));
}

/** Changes the current queue, keeps it and draws it. */
function change<T>(edit: (queue: SendQueue) => T): T {
  const queue = currentQueue();
  const result = edit(queue);
  saveQueue(queue);
  renderQueue();
  return result;
}

export function takeQueueItem(id: string): QueueItem | undefined {
  return change(({ items }) => {
    const at = items.findIndex((item) => item.id === id);
    return at < 0 ? undefined : items.splice(at, 1)[0];
  });
}

/** The item goes out next; whatever runs now goes on. */
export function moveQueueItemTop(id: string): boolean {
  return change(({ items }) => {
    const at = items.findIndex((item) => item.id === id);
    if (at > 0) items.unshift(...items.splice(at, 1));
    return at >= 0;
  });
}

/** Pauses a queue that has items, so that the end of a stopped turn does not send the next one. */
export function pauseQueue(): boolean {
  const queue = currentQueue();
  if (queue.items.length === 0) return false;
  hold(queue, true);
  return true;
}

export function unpauseQueue(): void {
  hold(currentQueue(), false);
}

function hold(queue: SendQueue, paused: boolean): void {
  queue.paused = paused;
  saveQueue(queue);
  renderQueue();
}

const STORED = 'davudov.chatqueue.';
const PAUSED = 'davudov.queuepause.';
const storeKey = (key: string) => STORED + key;
/** Whoever looks at another session loads the page anew: what he has stopped must not go out for that. */
const pauseKey = (key: string) => PAUSED + key;

/** What the tab keeps of an item: all but its files, which no browser storage holds. */
type StoredItem = Omit<QueueItem, 'attach'> & { attachCount?: number };

function saveQueue(queue: SendQueue): void {
  const rows = queue.items.map(({ attach, lostAttach, ...item }) => ({
    ...item,
    attachCount: (attach?.length ?? 0) + (lostAttach ?? 0),
  }));
  if (rows.length) tabStore.setJson(storeKey(queue.sid), rows satisfies StoredItem[]);
  else tabStore.remove(storeKey(queue.sid));
  if (queue.paused) tabStore.set(pauseKey(queue.sid), '1');
  else tabStore.remove(pauseKey(queue.sid));
}

export function clearQueueStore(key = sessionKey()): void {
  tabStore.remove(storeKey(key));
  tabStore.remove(pauseKey(key));
}

/** Forgets these messages, and what waits in the tab's other sessions. */
export function forgetQueues(ids: string[]): void {
  for (const key of [STORED, PAUSED].flatMap(tabStore.keys)) tabStore.remove(key);
  change((queue) => {
    queue.items = queue.items.filter(({ id }) => !ids.includes(id));
    queue.paused = false;
  });
}

function storedItems(key: string): QueueItem[] {
  const stored = tabStore.getJson<StoredItem[]>(storeKey(key));
  const rows = Array.isArray(stored) ? stored.filter((row) => typeof row?.text === 'string' && row.text) : [];
  return rows.map(({ attachCount, ...row }, index) => ({
    ...row,
    id: row.id || `r${index}`,
    at: row.at || Date.now(),
    ...(attachCount ? { lostAttach: attachCount } : {}),
  }));
}

/** A new session got its name: its queue goes on under it. */
export function migrateQueue(from: string, to: string): void {
  const queue = chatQueues.get(from);
  if (!to || to === from || !queue) return;
  chatQueues.delete(from);
  clearQueueStore(from);
  queue.sid = to;
  chatQueues.set(to, queue);
  saveQueue(queue);
  renderQueue();
}

/** Text for one line of the tray. */
export function clipText(text: string, max: number): string {
  return cutPoints(text.replace(/\s+/g, ' ').trim(), max, '…');
}

export function queueState(queue: SendQueue, index: number): '已暂停' | '打断后立即发送' | '即将发送' | '排队中' {
  if (queue.paused) return '已暂停';
  if (index === 0 && S.interrupting) return '打断后立即发送';
  return index === 0 && S.busy ? '即将发送' : '排队中';
}
