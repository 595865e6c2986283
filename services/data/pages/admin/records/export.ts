import { dataFile } from '../api.ts';
import { attempt, toast } from '../say.ts';

const LINK_MS = 3000;

/** Offers a whole log for saving. */
export function saveExport(kind: 'access-log' | 'audit', filters: string[][] = []): Promise<void> {
  return attempt('', async () => {
    const reply = await dataFile(`/${kind}/export?${new URLSearchParams([['format', 'csv'], ...filters])}`);
    if (!reply.ok) return toast(`导出失败：HTTP ${reply.status}`, 'bad');
    const link = document.createElement('a');
    link.href = URL.createObjectURL(await reply.blob());
    link.download = `${kind}-${new Date().toISOString().slice(0, 19).replace(/[:T]/g, '')}.csv`;
    link.click();
    setTimeout(() => URL.revokeObjectURL(link.href), LINK_MS); // the browser has begun to read it by then
  });
}
