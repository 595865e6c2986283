/** When scheduled tasks run: what people type for it, in words or as cron fields, and the times that follow from it. */
export {
  type CronFields,
  describeCron,
  EXAMPLES,
  type ExpressionError,
  everyRule,
  INTERVAL_MAX,
  parseCron,
  parseNatural,
  parseSchedule,
  type ScheduleRule,
} from './schedules/expressions.ts';
export { formatAt, isTimeZone, nextRun, zonedParts, zonedToUtc } from './schedules/next-run.ts';
