/*
 * Starts the parts of the composer: `initComposer` calls each part's own start, and `initInput`
 * joins the text box to the one menu that serves both mentions and commands.
 */
import { $ } from '../messages/index.ts';
import { initAddMenu } from './add-files.ts';
import { createCommandProvider, initModelBadge } from './chat-commands.ts';
import { createMentionProvider } from './chat-mention.ts';
import { initQuote } from './chat-quote.ts';
import { initSkillsUi } from './chat-skills.ts';
import { createTrigger } from './chat-trigger.ts';
import { initUsageBar } from './chat-usage.ts';
import { initVision } from './chat-vision.ts';
import { fitToWords } from './field-height.ts';

/** Brings to life what stands in and around the input box. */
export function initComposer(): void {
  initAddMenu();
  initQuote();
  initSkillsUi();
  initInput();
  initUsageBar();
  void initModelBadge();
  initVision();
}

function initInput(): void {
  const input = $('input') as HTMLTextAreaElement | null;
  const menu = $('triggerMenu');
  // Without the box or the menu this step is skipped; the other parts still start.
  if (!input || !menu) return;
  fitToWords(input);
  const trigger = createTrigger({ input, menu });
  trigger.register('mention', createMentionProvider());
  trigger.register('command', createCommandProvider());
  // Listening begins once both kinds have their providers; `open` refuses a kind that has none.
  trigger.bind();
}
