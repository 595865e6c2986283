// Two tabs that both gave a session's goal its next round would use up its limit together.

/** The session whose rounds this tab queues. */
let held = '';
let release = () => {};

/** Makes this tab the one that queues the rounds of a session's goal. False while another one is. */
export function holdRounds(sid: string): Promise<boolean> {
  if (held === sid) return Promise.resolve(true);
  releaseRounds();
  return new Promise((resolve) => {
    navigator.locks.request(`davudov.goal.${sid}`, { ifAvailable: true }, (lock) => {
      resolve(lock !== null);
      if (!lock) return;
      held = sid;
      return new Promise<void>((done) => {
        release = done;
      });
    });
  });
}

export function releaseRounds(): void {
  held = '';
  release();
}
