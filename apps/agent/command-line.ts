import { parseArgs } from 'node:util';

export interface CommandLine {
  patches: string[];
  /** The session to continue; empty starts a new one. */
  sessionId: string;
  /** One JSON object a line on standard output instead of the plain answer. */
  json: boolean;
  dumpConfig: boolean;
  message: string;
}

/** Throws for an option it does not know. */
export function readCommandLine(args: string[]): CommandLine {
  const { values, positionals } = parseArgs({
    args,
    allowPositionals: true,
    options: {
      profile: { type: 'string', default: 'headless' },
      patch: { type: 'string', multiple: true, default: [] },
      'session-id': { type: 'string', default: '' },
      json: { type: 'boolean', default: false },
      'dump-config': { type: 'boolean', default: false },
    },
  });
  if (values.profile !== 'headless') throw new Error(`unknown profile: ${values.profile}`);
  const [message = '', ...more] = positionals;
  if (more.length) throw new Error(`one message is expected, found ${positionals.length}`);
  if (!message.trim() && !values['dump-config']) throw new Error('there is no message');
  return {
    patches: values.patch,
    sessionId: values['session-id'],
    json: values.json,
    dumpConfig: values['dump-config'],
    message,
  };
}
