import { asRecord, recordsIn, textOf } from '#common/text';
import type { ToolDescription } from '../../model/question.ts';

/** All tools that a server offers, page by page. What is odd about one is mended or left to the model's endpoint. */
export async function listTools(ask: (params: object) => Promise<Record<string, unknown>>): Promise<ToolDescription[]> {
  const found: ToolDescription[] = [];
  const seen = new Set<string>(); // some servers give the same page for ever
  for (let cursor = ''; !seen.has(cursor); ) {
    seen.add(cursor);
    const page = await ask(cursor ? { cursor } : {});
    found.push(...recordsIn(page.tools).filter(isCallable).map(describe));
    cursor = textOf(page.nextCursor);
  }
  return found;
}

/** Some tools can only be called by a client that comes back for the answer later. */
function isCallable({ name, execution }: Record<string, unknown>): boolean {
  return Boolean(textOf(name)) && asRecord(execution).taskSupport !== 'required';
}

function describe({ name, description, inputSchema }: Record<string, unknown>): ToolDescription {
  const schema = Object.entries(asRecord(inputSchema)).filter(([, value]) => value !== null);
  return {
    name: String(name),
    description: textOf(description),
    input_schema: { type: 'object', properties: {}, ...Object.fromEntries(schema) },
  };
}
