import { WEB_CHAT_CONTEXT, type WebChatEntry } from '#contracts/web-chat';
import { latest, sayAloud } from '#kit';
import type { WebChatRow } from '../data/chat/web-chat.ts';

/** A message as the page shows it. */
export interface Bubble {
  role: 'user' | 'assistant';
  text: string;
  failed?: boolean;
  /** The server has it only on this page. */
  unkept?: boolean;
}

export const UNKEPT = '这条回答没能存到服务端，重新打开会话后就看不到了。';

export const state = {
  /** Whether there is a model to talk to. */
  ready: false,
  modelLine: '检查模型配置…',
  sessions: [] as WebChatRow[],
  /** Null until the list has been read once. */
  listFault: null as string | null,
  /** Empty: the next question begins a conversation. */
  currentId: '',
  bubbles: [] as Bubble[],
  /** What the model is given to read. The server keeps everything else. */
  context: [] as WebChatEntry[],
  sending: false,
  filter: '',
  renaming: '',
  /** The conversation whose next press on "delete" deletes it. */
  armed: '',
  /** On a narrow screen the list covers the conversation. */
  listOpen: false,
  hint: {
    text: '密钥只在服务端；本页是 Web 版对话，能力与桌面端 DSH 运行时不同。历史存在本服务（单租户共享一个访问令牌）。',
    bad: false,
  },
};

/** Opening one conversation, beginning another and asking overtake each other: the last one counts. */
export const newestPlace = latest();

let draw = () => {};

export function drawWith(redraw: () => void): void {
  draw = redraw;
}

export function change(changes: Partial<typeof state>): void {
  Object.assign(state, changes);
  draw();
}

export function hint(text = '', bad = false): void {
  change({ hint: { text, bad } });
}

/** Reads what has just come to those who listen. */
export function readNewest(): void {
  const { text, unkept } = state.bubbles.at(-1)!;
  void sayAloud(unkept ? `${text}\n${UNKEPT}` : text);
}

const MOST_ENTRIES = 20;

/** The latest entries, as many as one request may hold. */
export function sentContext(context: WebChatEntry[]): WebChatEntry[] {
  let room = WEB_CHAT_CONTEXT;
  const entries = context.slice(-MOST_ENTRIES);
  const tooMuch = entries.findLastIndex(({ content }, at) => {
    room -= content.length;
    return room < 0 && at < entries.length - 1;
  });
  return entries.slice(tooMuch + 1);
}
