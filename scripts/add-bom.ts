// Marks scripts as UTF-8 for Windows PowerShell 5.1, which otherwise misreads their Chinese texts.
// node scripts/run.mjs scripts/add-bom.ts <file> …
import fs from 'node:fs';
import { replaceFile } from '#common';

const MARK = Buffer.from([0xef, 0xbb, 0xbf]);

for (const file of process.argv.slice(2)) {
  const bytes = fs.readFileSync(file);
  const hasMark = bytes.subarray(0, MARK.length).equals(MARK);
  if (!hasMark) replaceFile(file, Buffer.concat([MARK, bytes]));
  console.log(`${(hasMark ? 'ok' : 'BOM+').padEnd(5)} ${file}`);
}
