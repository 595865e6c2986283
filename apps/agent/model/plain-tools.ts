import { asRecord, isRecord, parseJson } from '#common/text';
import type { Tool } from '../tools/tool.ts';

const TYPES = ['object', 'array', 'string', 'number', 'integer', 'boolean'];

/**
 * The tool, described in a way that every endpoint understands: one type for each value, and what an object or a list
 * consists of. Whatever else the schema asked for, the tool checks by itself.
 */
export function inPlainWords(tool: Tool): Tool {
  const members = asRecord(asRecord(tool.input_schema).properties);
  const free = Object.keys(members).filter((name) => !typeOf(members[name]));
  return {
    ...tool,
    input_schema: { properties: {}, ...plain(tool.input_schema), type: 'object' },
    run(input) {
      const meant = free.map((name) => [name, read(input[name])]).filter(([, value]) => value !== undefined);
      return tool.run({ ...input, ...Object.fromEntries(meant) });
    },
  };
}

/** A value of any type is asked for as a text. */
function read(value: unknown): unknown {
  return typeof value === 'string' ? (parseJson(value) ?? value) : value;
}

function plain(schema: unknown): object {
  const { description, enum: choices, items, properties, required } = asRecord(schema);
  const type = typeOf(schema) ?? 'string';
  return {
    type,
    ...(typeof description === 'string' && { description }),
    ...(Array.isArray(choices) && choices.length > 0 && { enum: choices }),
    ...(type === 'array' && { items: plain(items) }),
    ...(isRecord(properties) && {
      properties: Object.fromEntries(Object.entries(properties).map(([name, inner]) => [name, plain(inner)])),
    }),
    ...(Array.isArray(required) && { required }),
  };
}

function typeOf(schema: unknown): string | undefined {
  return TYPES.find((type) => type === asRecord(schema).type);
}
