import type { MessageBlock } from '#contracts/agent-runtime';
import type { KeptDoors } from './doors.ts';

export interface Endpoint {
  doors: KeptDoors;
  key: string;
  model: string;
  maxTokens: number;
  /** It wants thoughts back that this conversation doesn't have, so the model answers without any. */
  unthinking?: boolean;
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
