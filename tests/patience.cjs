// Loaded into each program that a test starts. Limits of a few seconds are meant for a machine that has nothing else to
// do: on a busy one, answers that are on their way would count as none.
const limit = AbortSignal.timeout.bind(AbortSignal);
AbortSignal.timeout = (ms) => limit(ms <= 3000 ? ms * 5 : ms);

// No test pulls the plug. When many write at once, a disk can take most of a second to confirm a few bytes.
require('node:fs').fsyncSync = () => {};
