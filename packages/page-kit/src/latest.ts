/**
 * Lets only the newest of several questions be answered. Each call gives a signal for one question and aborts the one
 * before it:
 *
 *     const newest = latest();
 *     async function search(text: string) {
 *       const signal = newest();
 *       const reply = await request(`${base}/sessions?q=${text}`, { signal });
 *       if (signal.aborted) return; // a newer search is under way
 */
export function latest(): () => AbortSignal {
  let current: AbortController | undefined;
  return () => {
    current?.abort();
    current = new AbortController();
    return current.signal;
  };
}
