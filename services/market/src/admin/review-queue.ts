/*
 * Turns the versions under review into the rows of the review queue, adding to each the owner
 * found in its metadata and the hours it has waited.
 */
import { newestFirst } from '#common';
import type { ReviewQueueRow } from '#contracts/market-admin';
import type { AppSummary } from '#contracts/market-apps';
import type { PublicDev } from '#contracts/market-people';
import { readMeta } from '../store.ts';
import { ownerNamed, typeLabelOf } from './app-views.ts';

/** Every version that waits for its review; whoever has waited longest comes first. */
export async function buildReviewQueue(
  dataRoot: string,
  apps: AppSummary[],
  developers: Map<string, PublicDev>,
): Promise<ReviewQueueRow[]> {
  const waiting = apps.flatMap((app) =>
    app.versions.filter(({ status }) => status === 'review').map((row) => ({ app, row })),
  );
  const rows = waiting.map(async ({ app, row }): Promise<ReviewQueueRow> => {
    // The last submission counts, so a version that was handed in again waits from that moment.
    // Without such a record, updatedAt stands in.
    const submittedAt = row.reviews.findLast(({ action }) => action === 'submit')?.at || row.updatedAt;
    const owner = ownerNamed((await readMeta(dataRoot, app.appId, row.version))?.ownerId, developers);
    return {
      appId: app.appId,
      name: app.name,
      type: app.type,
      typeLabel: typeLabelOf(app.type),
      version: row.version,
      kind: row.kind,
      size: row.size,
      uploadedAt: row.uploadedAt,
      submittedAt,
      ageHours: ageHoursOf(submittedAt),
      owner: owner && { id: owner.id, name: owner.name, email: owner.email },
      reviewCount: row.reviews.length,
    };
  });
  // Sorting has to wait until all rows are there, since they are built side by side.
  return (await Promise.all(rows)).sort(newestFirst(({ submittedAt }) => submittedAt)).reverse();
}

/** Hours since a moment, with one decimal. */
function ageHoursOf(at: string, now = Date.now()): number {
  const hours = (now - Date.parse(at)) / 3_600_000;
  // 4,536,000 ms are 1.26 hours, which gives 12.6, then 13, then 1.3. A moment in the future gives
  // 0, and so does a date that can't be parsed, because NaN > 0 is false.
  return hours > 0 ? Math.round(hours * 10) / 10 : 0;
}
