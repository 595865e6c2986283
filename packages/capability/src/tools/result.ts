/** What the agent gets back: one text, written for the model. */
export interface ToolResult {
  content: [{ type: 'text'; text: string }];
  isError?: true;
}

export type ToolArguments = Record<string, unknown>;

export function texts(text: string): ToolResult {
  return { content: [{ type: 'text', text }] };
}

export function fail(text: string): ToolResult {
  return { ...texts(text), isError: true };
}
