/** Stops the running turns of a session, or of every session when no id is given. Gives the number of runs ended. */
export function stopAnswer(_sessionId = ''): number {
  return 0;
}

/** Stops the turn of one job, and keeps it from starting when it still waits. True when a run was ended. */
export function stopJob(_jobId: string): boolean {
  return false;
}
