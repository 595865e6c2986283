import type { MessageBlock } from '#contracts/agent-runtime';

export interface Endpoint {
  /** Without a slash at its end; `/v1/messages` comes after it. */
  url: string;
  key: string;
  model: string;
  maxTokens: number;
}

export interface Message {
  role: 'user' | 'assistant';
  content: MessageBlock[];
}

export interface ToolDescription {
  name: string;
  description: string;
  input_schema: object;
}

export interface Question {
  system: string;
  tools?: ToolDescription[];
  messages: Message[];
}
