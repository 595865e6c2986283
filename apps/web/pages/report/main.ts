import '../client/page.ts';
import { latest, whileBusy } from '#kit';
import { $ } from '../client/index.ts';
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
  if (signal.aborted) return;
  const ok = status === 200;
  report = ok ? text : '';
  $('loading').hidden = true;
  $('text').textContent = status ? text : AWAY;
  $('badge').textContent = ok ? `近 ${days} 天 · ${[...text].length} 字符` : '生成失败';
  $('badge').className = ok ? 'tag' : 'tag bad';
  $<HTMLButtonElement>('download').disabled = !ok; // an error's text is no report to hand over
}

function download(): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([report], { type: 'text/markdown;charset=utf-8' }));
  link.download = `davudov-acceptance-${new Date().toISOString().slice(0, 10)}.md`;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000); // the browser may still be reading it
}
