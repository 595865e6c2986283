/** Running and recent chat turns: what each has streamed, who follows it, and what it asks the user. */
export { type ChatJob, emit, eventText, expireQuestions } from './chat-jobs/job.ts';
export { MAX_AGENTS } from './chat-jobs/progress.ts';
export {
  ASK_TIMEOUT_MS,
  type AskOutcome,
  type AskRefusal,
  answerQuestion,
  askQuestion,
  publicQuestion,
  skipQuestion,
  waitForQuestion,
} from './chat-jobs/questions.ts';
export {
  _jobCount,
  cancelJob,
  cancelJobsForSession,
  createJob,
  findRunningDuplicate,
  getJob,
  latestJobForSession,
  runningBySession,
  runningJobs,
} from './chat-jobs/registry.ts';
export { pipeJobEvents } from './chat-jobs/stream.ts';
export {
  jobAgents,
  jobSummary,
  TRACE_INPUT_MAX,
  TRACE_MAX_STEPS,
  TRACE_RESULT_MAX,
  traceForStore,
} from './chat-jobs/summary.ts';
