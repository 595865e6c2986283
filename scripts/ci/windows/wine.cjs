// Loaded before anything else, this gives Node what Wine lacks of Windows: times for keeping sockets alive, without which
// `fetch` fails, and the tree that `taskkill /T` ends.
const { Socket } = require('node:net');
const children = require('node:child_process');

Socket.prototype.setKeepAlive = function setKeepAlive() {
  return this;
};

const { spawn } = children;
const END = 'process.kill(Number(process.argv[1]))';
children.spawn = (command, args, ...rest) => {
  if (command !== 'taskkill') return spawn(command, args, ...rest);
  const pid = args.find((arg) => /^\d+$/.test(arg));
  return spawn(process.execPath, ['-e', END, pid], ...rest);
};
require('node:module').syncBuiltinESMExports();
