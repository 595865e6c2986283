import type { Level } from '../print.ts';

export interface DoctorCheck {
  level: Exclude<Level, '--'>;
  name: string;
  detail: string;
  /** What to do, unless all is well. */
  hint?: string;
}
