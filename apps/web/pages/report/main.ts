/*
 * Fetches the report for the selected number of days, shows its text and lets the user save it.
 * load keeps the text in `report` for download, and enables the button only for an answer with
 * status 200.
 */
import '../client/page.ts';
import { latest, saveFile, whileBusy } from '#kit';
import { $, badge } from '../client/index.ts';
import { acceptanceText } from '../data/client/diagnostics.ts';

const AWAY = '本机服务未响应。确认客户端已启动，再点「重新生成」。';

/** The last report, which is also what a download holds. */
let report = '';
const newest = latest();

$('days').addEventListener('change', load);
$('reload').addEventListener('click', whileBusy(load));
$('download').addEventListener('click', download);
void load();

async function load(): Promise<void> {
  const days = $<HTMLSelectElement>('days').value;
  const signal = newest();
  $('loading').hidden = false;
  const { status, text } = await acceptanceText(Number(days));
  // A late answer for an earlier selection leaves here, before it can overwrite the newer one.
  if (signal.aborted) return;
  const ok = status === 200;
  report = ok ? text : '';
  $('loading').hidden = true;
  // Status 0 shows the fixed notice; other failures show the text that came with them.
  $('text').textContent = status ? text : AWAY;
  // Spreading counts code points, so an emoji that `length` takes for two counts as one.
  badge(ok ? `近 ${days} 天 · ${[...text].length} 字符` : '生成失败', ok ? '' : 'bad');
  $<HTMLButtonElement>('download').disabled = !ok; // an error's text is no report to hand over
}

function download(): void {
  const name = `davudov-acceptance-${new Date().toISOString().slice(0, 10)}.md`;
  saveFile(name, new Blob([report], { type: 'text/markdown;charset=utf-8' }));
}
