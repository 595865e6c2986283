import type { AgentLine } from '#contracts/agent-runtime';
import type { AgentListener } from './agent.ts';
import type { ToolCall } from './model/reply.ts';

/** A sign of life at least this often while something goes on: whoever started the turn ends it when it falls silent. */
const SIGN_OF_LIFE_MS = 10_000;

/** What the turn's starter hears: one JSON object a line, or the plain answer. */
export class Output implements AgentListener {
  readonly #json: boolean;
  #answer = '';
  #paused = false;
  #lastAt = 0;

  constructor(json: boolean) {
    this.#json = json;
  }

  line(line: AgentLine): void {
    this.#lastAt = performance.now();
    if (this.#json) process.stdout.write(`${JSON.stringify(line)}\n`);
    else if (line.type === 'text') process.stdout.write(line.text);
  }

  text(piece: string): void {
    const text = this.#paused ? `\n\n${piece}` : piece;
    this.#paused = false;
    this.#answer += text;
    this.line({ type: 'text', text });
  }

  paragraph(): void {
    this.#paused = this.#answer !== '';
  }

  thinking(): void {
    this.line({ type: 'thinking' });
  }

  call({ id, name, input }: ToolCall): void {
    this.line({ type: 'tool_call', tool: name, callId: id, input });
  }

  result({ id }: ToolCall, result: string, failed: boolean): void {
    this.line({ type: 'tool_result', callId: id, result, status: failed ? 'error' : 'completed' });
  }

  alive(): void {
    if (performance.now() - this.#lastAt >= SIGN_OF_LIFE_MS) this.line({ type: 'status', phase: 'working' });
  }

  /** An answer that stops half way would look finished to whoever reads it. */
  fail(reason: string): void {
    if (this.#answer) this.giveUp(reason);
  }

  /** Says why there is no answer, or none to the end. */
  giveUp(reason: string): void {
    this.paragraph();
    this.text(`（没有完成。${reason}）`);
  }

  end(): void {
    this.line({ type: 'final', text: this.#answer });
    this.line({ type: 'status', phase: 'turn_end' });
  }
}
