/*
 * Turns a release's status into a coloured tag, with a suffix for a rejected one.
 */
import type { TemplateResult } from 'lit';
import type { ReleaseStatus } from '#contracts/releases';
import { statusTag, type Tone } from '#kit';
import type { Release } from './data.ts';

const STATUSES: Record<ReleaseStatus, [Tone, string]> = {
  dev: ['plain', '开发版'],
  review: ['warn', '评审版'],
  published: ['ok', '发布版'],
  offline: ['bad', '已下架'],
};

/**
 * A rejected release keeps the status `review`; only the decision sets it apart.
 */
export const isRejected = ({ status, review }: Release) => status === 'review' && review.decision === 'rejected';

export function statusOf(release: Release): TemplateResult {
  // A status outside the table is shown plainly, under its raw name.
  const [tone, label] = STATUSES[release.status] ?? ['plain', release.status];
  return statusTag(tone, isRejected(release) ? `${label}·已驳回` : label);
}
