/*
 * Fetches a log as CSV with the given filters and hands it to the browser as a file; an HTTP error
 * becomes a message and no file.
 */
import { saveFile } from '#kit';
import { dataFile } from '../api.ts';
import { attempt, toast } from '../say.ts';

/** Offers a whole log for saving. */
export function saveExport(kind: 'access-log' | 'audit', filters: string[][] = []): Promise<void> {
  return attempt('', async () => {
    const reply = await dataFile(`/${kind}/export?${new URLSearchParams([['format', 'csv'], ...filters])}`);
    if (!reply.ok) return toast(`导出失败：HTTP ${reply.status}`, 'bad');
    // The name carries the UTC time to the second, without the `T` and the colons, which Windows
    // does not allow in file names; 07:08:09 ends up as `070809`.
    saveFile(`${kind}-${new Date().toISOString().slice(0, 19).replace(/[:T]/g, '')}.csv`, await reply.blob());
  });
}
