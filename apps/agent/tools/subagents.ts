import { cutPoints, describeError } from '#common/text';
import type { Message } from '../model/question.ts';
import { inputOf, required, type Tool, type ToolInput } from './tool.ts';

export interface Task {
  label: string;
  prompt: string;
  /** The conversation that a fork begins with; a plain sub-agent knows its task alone. */
  known: Message[] | null;
}

export interface Started {
  id: string;
  answer: Promise<string>;
}

export interface SubAgents {
  tools: Tool[];
  /** Waits for those still at work, then tells what came back; null when there is nothing to tell. */
  reports(): Promise<string | null>;
}

/** Counts the sub-agents at work in the whole turn, theirs included. */
export interface Crew {
  active: number;
  most: number;
}

export function subAgents(crew: Crew, conversation: () => Message[], start: (task: Task) => Started): SubAgents {
  const working: Promise<string>[] = [];

  const dispatch = (input: ToolInput, known: Message[] | null): string => {
    const prompt = required(input, 'prompt');
    // Waiting for a free place could last forever: those who hold one may be waiting for their own sub-agents
    if (crew.active >= crew.most) throw new Error(`已有 ${crew.active} 个子智能体在工作，请等它们完成后再派发`);
    const label = String(input.description ?? '') || cutPoints(prompt, 40);
    const { id, answer } = start({ label, prompt, known });
    crew.active++;
    const report = answer.then(
      (text) => `子智能体「${label}」已完成：\n${text}`,
      (error) => `子智能体「${label}」失败：${describeError(error)}`,
    );
    working.push(report.finally(() => crew.active--));
    return `started subagent ${id}`;
  };

  const input_schema = inputOf({ description: '几个字的任务名', prompt: '完整的任务说明' });
  return {
    tools: [
      {
        name: 'subagent',
        description:
          '派发一个子智能体独立完成任务。它看不到当前对话，任务说明要写全；可以连续派发几个，结果会在它们完成后告诉你。',
        input_schema,
        run: (input) => dispatch(input, null),
      },
      {
        name: 'subagent_fork',
        description: '派发一个了解当前对话的子智能体去完成任务，结果会在它完成后告诉你。',
        input_schema,
        run: (input) => dispatch(input, conversation()),
      },
    ],
    async reports() {
      const reports = await Promise.all(working.splice(0));
      return reports.join('\n\n') || null;
    },
  };
}
