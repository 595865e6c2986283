import path from 'node:path';
import { appendLine } from '#common';

/** Stands for a program of the user's desk. It notes how it was called; a dialog is answered by its own suggestion. */
const [folder = '', name = '', ...args] = process.argv.slice(2);
appendLine(path.join(folder, 'calls.jsonl'), { name, args });
const suggested = args.find((arg) => arg.startsWith('--filename='));
if (suggested) console.log(path.join(folder, suggested.slice('--filename='.length)));
