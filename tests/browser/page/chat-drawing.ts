/*
 * Puts the chat's drawing code on a page without the chat's own script and hands it to tests as
 * globals. `stream` measures how an answer is redrawn while it grows, `runTurn` records what a
 * turn shows at each draw, and the small helpers draw into the shared `#msgs` list, which must
 * exist when the script runs.
 */
import { render } from 'lit';
import { MOCK_BASE } from '../../../apps/web/pages/chat/chat-api.ts';
import * as messages from '../../../apps/web/pages/chat/messages/index.ts';
import { applyRunEvent, createRunView } from '../../../apps/web/pages/chat/turns/chat-run.ts';
import { finish } from '../../../apps/web/pages/chat/turns/run-outcome.ts';
import { findGateway } from '../../../apps/web/pages/data/gateway.ts';

// Stands in for the chat page's own script, so that a test can say what is drawn.
findGateway(MOCK_BASE);

const list = document.getElementById('msgs')!;
const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** An assistant bubble whose answer grows, `step` characters a frame. */
async function stream(text: string, step: number): Promise<Record<string, unknown>> {
  const body = document.createElement('div');
  body.className = 'body streaming';
  list.append(body);
  let frames = 0;
  let redraws = 0;
  let changes = 0;
  let changedEarlier = 0;
  let standing: Element[] = [];
  const watcher = new MutationObserver((records) => {
    changes = Math.max(changes, records.length);
    // `standing` holds the blocks that were followed by another one at the previous batch. Those
    // should be settled, so a change inside them counts as a redraw of something earlier.
    changedEarlier += records.filter(({ target }) => standing.some((block) => block.contains(target))).length;
    standing = [...body.children].slice(0, -1);
  });
  watcher.observe(body, { childList: true, characterData: true, attributes: true, subtree: true });
  const growing = messages.streamMd(body, {}, () => {
    redraws++;
    messages.followEnd();
  });
  // Runs one step past the end if need be, so the last piece is whole: for 10 characters and a
  // step of 4 it ends at 4, 8 and 12, and `slice` cuts the last to 10.
  for (let end = step; end < text.length + step; end += step) {
    // Five calls fall into one frame, for a step of 4 at 0, 1, 2, 3 and 4 characters past the last
    // end. Comparing `redraws` with `frames` then tells whether they were drawn together.
    for (let piece = end - step; piece <= end; piece += step / 4) growing.show(text.slice(0, piece));
    frames++;
    await nextFrame();
  }
  await nextFrame();
  growing.finish();
  const whole = document.createElement('div');
  render(messages.md(text), whole);
  // `same` compares the grown answer with the same text drawn in one go.
  return { frames, redraws, changes, changedEarlier, same: plain(body) === plain(whole) };
}

/** A turn that says `words` and ends with `answer`: each state of its message, with the text that is drawn by then. */
function runTurn(words: string[], answer: string, ok: boolean): [status: string, text: string][] {
  const view = createRunView('live');
  const { bubble } = view;
  const { draw } = bubble;
  const states: [string, string][] = [];
  // Wraps the original `draw`, taken out beforehand, and notes the state only after it has drawn.
  bubble.draw = () => {
    draw();
    states.push([bubble.status, bubble.element.querySelector('.body')!.textContent]);
  };
  for (const text of words) applyRunEvent(view, { kind: 'text', seq: 0, t: 0, text });
  finish(view, ok, { answer, error: ok ? null : 'stalled' });
  return states;
}

/** Without the marks that the templates leave. */
function plain(element: HTMLElement): string {
  return element.innerHTML.replace(/<!--.*?-->/g, '');
}

// The later source wins, so a helper here replaces an export of the same name.
Object.assign(globalThis, messages, {
  stream,
  runTurn,
  lastBubble: () => list.querySelector('.msg.bot:last-of-type'),
  mergeInto: (artifacts: messages.ArtifactInput[], final: boolean) =>
    messages.mergeArts(messages.bubbles.at(-1)!, artifacts, { final }),
  drawSteps: (events: messages.TimelineEvent[]) =>
    render(messages.stepsHtml(messages.timelineFromEvents(events)), list),
});
