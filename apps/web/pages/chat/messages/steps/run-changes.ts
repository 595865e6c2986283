import { type Bubble, bubbles, change } from '../bubble.ts';
import type { Run } from './run-line.ts';

export function changeRun(bubble: Bubble, changes: Partial<Run>): void {
  const run: Run = bubble.run ?? { text: '', time: '', mark: '', steps: [] };
  const isNews = Object.entries(changes).some(([name, value]) => run[name as keyof Run] !== value);
  if (isNews) change(bubble, { run: { ...run, ...changes } });
}

/** Once a question is answered no turn may go on saying that it waits. */
export function runTextHintMaybe(): void {
  for (const bubble of bubbles) {
    if (bubble.run && /等待|回答/.test(bubble.run.text)) changeRun(bubble, { text: '正在整理结果…' });
  }
}
