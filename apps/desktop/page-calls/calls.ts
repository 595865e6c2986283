/** What the program does when a page calls, by channel. The answer, or the message of what is thrown, goes back. */
export type PageCalls = Record<string, (payload: unknown, pageUrl: string) => unknown>;
