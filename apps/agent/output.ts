import type { AgentLine } from '#contracts/agent-runtime';

/** A sign of life at least this often while something goes on: whoever started the turn ends it when it falls silent. */
const SIGN_OF_LIFE_MS = 10_000;

/** What the turn's starter hears: one JSON object a line, or the plain answer. */
export class Output {
  /** The answer so far. */
  answer = '';
  readonly #json: boolean;
  #paused = false;
  #lastAt = 0;

  constructor(json: boolean) {
    this.#json = json;
  }

  line(line: AgentLine): void {
    this.#lastAt = Date.now();
    if (this.#json) process.stdout.write(`${JSON.stringify(line)}\n`);
    else if (line.type === 'text') process.stdout.write(line.text);
    else if (line.type === 'warning') process.stderr.write(`${line.message}\n`);
  }

  text(piece: string): void {
    const text = this.#paused ? `\n\n${piece}` : piece;
    this.#paused = false;
    this.answer += text;
    this.line({ type: 'text', text });
  }

  /** What follows is a new paragraph: the agent did something in between. */
  pause(): void {
    this.#paused = this.answer !== '';
  }

  alive(): void {
    if (Date.now() - this.#lastAt >= SIGN_OF_LIFE_MS) this.line({ type: 'status', phase: 'working' });
  }
}
