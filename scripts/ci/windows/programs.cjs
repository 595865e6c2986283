// Stands for two programs of a Windows desk, by the name under which it lies there: Edge, driven over its debugging pipe,
// and the shell that shows the icon beside the clock. Both note in the folder `DESK` what happens, and do what the user
// does: a file `close` there closes the window, and a line in `click` is said by the icon.
const fs = require('node:fs');
const path = require('node:path');

const { DESK, TRAY } = process.env;
const name = path.basename(process.execPath, '.exe');
const note = (text) => fs.appendFileSync(path.join(DESK, 'log'), `${text}\n`);
const LOOK_EVERY_MS = 50;

/** Calls back with what the user does next; each time once. */
function onUser(file, act) {
  const place = path.join(DESK, file);
  setInterval(() => {
    if (!fs.existsSync(place)) return;
    const text = fs.readFileSync(place, 'utf8');
    fs.rmSync(place);
    act(text);
  }, LOOK_EVERY_MS);
}

function showWindow() {
  note(process.argv.includes('--headless=new') ? 'page out of sight' : 'window');
  const say = (message) => fs.writeSync(4, `${JSON.stringify(message)}\0`);
  const tell = (method, params) => say({ method, params });
  let windowState = 'normal';
  const answers = {
    'Target.setDiscoverTargets': () =>
      void setTimeout(tell, 10, 'Target.targetCreated', { targetInfo: { targetId: 'T' } }),
    'Target.attachToTarget': () => ({ sessionId: 'S' }),
    'Browser.getWindowForTarget': () => ({ windowId: 1, bounds: { windowState } }),
    'Browser.setWindowBounds': ({ bounds }) => {
      ({ windowState } = bounds);
    },
    'Page.bringToFront': () => note('to the front'),
    'Page.navigate': ({ url }) => note(`shows ${url}`),
    'Browser.close': () => void setTimeout(process.exit, LOOK_EVERY_MS, 0),
  };
  onUser('close', () => {
    tell('Target.targetDestroyed', { targetId: 'T' });
    setTimeout(process.exit, LOOK_EVERY_MS, 0);
  });
  const buffer = Buffer.alloc(1 << 20);
  let rest = '';
  const listen = () =>
    fs.read(3, buffer, 0, buffer.length, null, (error, size) => {
      if (error || !size) process.exit(0); // who drives it has gone
      const messages = (rest + buffer.toString('utf8', 0, size)).split('\0');
      rest = messages.pop();
      for (const { id, method, params, sessionId } of messages.map((text) => JSON.parse(text))) {
        say({ id, sessionId, result: answers[method]?.(params) ?? {} });
      }
      listen();
    });
  listen();
}

function showIcon() {
  const say = (text) => fs.writeSync(1, `${text}\n`);
  say('{"ready":true}');
  onUser('click', say);
  process.stdin.on('data', (data) => note(`icon ${String(data).trim()}`)).on('end', () => process.exit(0));
}

if (name === 'msedge') showWindow();
else if (TRAY) showIcon();
