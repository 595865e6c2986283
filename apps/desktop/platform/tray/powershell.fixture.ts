import fs from 'node:fs';
import readline from 'node:readline';

/**
 * Stands for Windows' shell with the icon beside the clock: it notes what it is told, and its user answers at once. Told
 * to flash, it breaks down.
 */
const say = (message: object) => console.log(JSON.stringify(message));
say({ ready: true });
for await (const line of readline.createInterface({ input: process.stdin })) {
  fs.appendFileSync(process.env.TRAY_LOG!, `${line}\n`);
  const { menu, notice, flash } = JSON.parse(line);
  if (menu) say({ item: menu.length - 1 });
  if (notice) say({ notice: true });
  if (flash) process.exit(1);
}
