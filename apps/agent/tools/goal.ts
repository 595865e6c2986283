import { inputOf, required, type Tool } from './tool.ts';

export interface Goal {
  tools: Tool[];
  /** Sends the model on while its goal is open and rounds are left. */
  next(): string | null;
}

/** A goal that the model sets itself and pursues over several rounds of one turn. */
export function goalOver(mostRounds: number): Goal {
  let objective = '';
  let rounds = 0;
  return {
    tools: [
      {
        name: 'create_goal',
        description: '为需要多轮推进的任务设定目标。目标完成或受阻之前，你会被要求继续。',
        input_schema: inputOf({ objective: '目标，以及怎样算完成' }),
        run(input) {
          objective = required(input, 'objective');
          rounds = 0;
          return '目标已设定';
        },
      },
      {
        name: 'get_goal',
        description: '查看当前目标。',
        input_schema: inputOf({}),
        run: () => (objective ? `${objective}（第 ${rounds + 1} 轮，最多 ${mostRounds} 轮）` : '当前没有目标'),
      },
      {
        name: 'update_goal',
        description: '目标已完成，或无法继续时，用它结束目标。',
        input_schema: inputOf({ status: { type: 'string', enum: ['complete', 'blocked'] } }),
        run({ status }) {
          objective = '';
          return status === 'complete' ? '目标已完成' : '目标已搁置，请告诉用户受阻的原因';
        },
      },
    ],
    next() {
      if (!objective || ++rounds >= mostRounds) return null;
      return `目标还没有结束：${objective}\n请继续；完成或受阻时调用 update_goal。`;
    },
  };
}
