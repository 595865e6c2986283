import { copyText, toast } from '#kit';

/** Copies something of the conversation, and says so when the browser refuses. */
export async function copy(text: string, button?: HTMLElement): Promise<boolean> {
  const copied = await copyText(text, button);
  if (!copied) toast('复制失败：浏览器不允许写剪贴板');
  return copied;
}
