/*
 * Reads the settings once and serves tools over stdin and stdout; the ready line goes to stderr,
 * since stdout carries the replies.
 */
import { serveTools } from './server.ts';
import { readSettings } from './settings.ts';

const settings = readSettings();
const { target, app } = settings;
process.stdout.on('error', () => process.exit()); // nobody is left to read an answer
serveTools(settings, process.stdin, process.stdout);
process.stderr.write(`[davudov-mcp] ready  capability=${target.base} (${target.mode}) app=${app}\n`);
