import { newestFirst } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { readRecords } from '../store/records.ts';
import { reviewEnvKeep } from './review-environments.ts';

/** So often at most is a version prepared: it may be its own doing that whoever runs it goes away. */
const MOST_TRIES = 5;

/**
 * What an app's reviews still lack, because this process or whoever runs environments was away: an environment for the
 * version submitted last, or, when none waits for its review, the removal of those that are over.
 */
export function owedTo(dataRoot: string, appId: string): { toPrepare: VersionMeta | null; toRemove: VersionMeta[] } {
  const metas = readRecords(dataRoot, appId);
  const waiting = metas.filter((meta) => meta.status === 'review' && submittedAt(meta));
  const [last] = waiting.sort(newestFirst(submittedAt));
  if (last) return { toPrepare: lacksEnvironment(last, metas) ? last : null, toRemove: [] };
  const isLeft = ({ reviewEnv }: VersionMeta) => reviewEnv?.isOver && !reviewEnv.cleanedAt && !reviewEnv.cleanupError;
  return { toPrepare: null, toRemove: metas.filter(isLeft) };
}

/** What a decision writes down with itself, so that the environment goes even if this process ends first. */
export function withoutEnvironment({ reviewEnv }: VersionMeta): Pick<VersionMeta, 'reviewEnv'> {
  return reviewEnv?.envId && !reviewEnvKeep() ? { reviewEnv: { ...reviewEnv, isOver: true } } : {};
}

function lacksEnvironment({ reviewEnv }: VersionMeta, metas: VersionMeta[]): boolean {
  if (!reviewEnv) return true;
  // that of an earlier submission, or gone with the decision about another version
  if (metas.some(({ reviewEnv: one }) => one?.cleanedAt && one.envId === reviewEnv.envId)) return true;
  return reviewEnv.brokenOff !== undefined && reviewEnv.brokenOff < MOST_TRIES;
}

function submittedAt({ reviews = [] }: VersionMeta): string {
  return reviews.findLast(({ action }) => action === 'submit')?.at ?? '';
}
