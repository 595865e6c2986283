import type { FrameLocator, Locator, Page } from 'playwright-core';
import { type ModelStep, modelScript } from '../doubles/model.ts';

/** The chat page, alone or inside the frame page. */
export type Chat = Pick<Page | FrameLocator, 'locator' | 'getByRole'>;

export const questions = (chat: Chat) => chat.locator('#msgs > .msg.user .body');
export const answers = (chat: Chat) => chat.locator('#msgs > .msg.bot .body');
/** What the newest turn says of itself. */
export const status = (chat: Chat) => chat.locator('#msgs > .msg.bot .run-text').last();
/** What it says before the agent does anything. A busy machine may look only after it has been silent for long. */
export const UNDER_WAY = /(正在分析请求|正在继续执行|等待模型响应)…/;

/** Presses a button under an ended turn. They do nothing while a turn runs, the last moments of its own included. */
export async function press(chat: Chat, button: string): Promise<void> {
  await chat.locator('#stop').waitFor({ state: 'hidden' });
  await chat.locator(button).last().click();
}

/** Sends a waiting message at once. The second click must follow the first within seconds: the page makes both itself. */
export async function interrupt(row: Locator): Promise<void> {
  await row.getByText('立即').waitFor();
  await row.evaluate(async (item) => {
    for (const label of ['立即', '确认打断？']) {
      [...item.querySelectorAll('button')].find(({ textContent }) => textContent === label)!.click();
      await new Promise(requestAnimationFrame);
    }
  });
}

/** Sends a message; `answers` says what the model does with it. */
export async function say(chat: Chat, text: string, ...answers: (ModelStep | ModelStep[])[]): Promise<void> {
  const input = chat.locator('#input');
  await input.fill(answers.length ? `${text} ${modelScript(...answers)}` : text);
  await input.press('Enter');
}
