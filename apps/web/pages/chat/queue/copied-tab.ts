import { tabStore } from '#kit';
import { currentQueue, forgetQueues } from './queue.ts';

const TAB_KEY = 'davudov.tab';

type Message = { tab: string; from: string } | { tab: null; to: string };

/**
 * A browser copies a tab with all that it keeps, and what waits in the queue would go out twice. So each page asks whether
 * its tab is open elsewhere; where that is so, the copy leaves the messages to the first one.
 */
export function leaveCopiedQueue(): void {
  const page = `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`;
  let tab = tabStore.get(TAB_KEY) ?? page;
  if (!tabStore.set(TAB_KEY, tab)) return; // a browser that keeps nothing copies nothing
  const waiting = currentQueue().items.map(({ id }) => id);
  const others = new BroadcastChannel(TAB_KEY);
  const tell = (message: Message) => others.postMessage(message);
  let isLeft = false; // the page that follows in this tab may begin before this one has ended
  window.addEventListener('pagehide', () => (isLeft = true));
  window.addEventListener('pageshow', () => (isLeft = false));
  others.onmessage = ({ data }: MessageEvent<Message>) => {
    if (isLeft) return;
    if (data.tab === tab) return tell({ tab: null, to: data.from });
    if (data.tab !== null || data.to !== page || tab === page) return;
    tab = page;
    tabStore.set(TAB_KEY, tab);
    forgetQueues(waiting);
  };
  tell({ tab, from: page });
}
