import '../client/page.ts';
import { html, render } from 'lit';
import { unescaped } from '#common/text';
import type { AboutInfo } from '#contracts/diagnostics';
import { facts, failureText, pageState, whileBusy } from '#kit';
import { $, badge } from '../client/index.ts';
import { aboutInfo } from '../data/client/diagnostics.ts';
import { findGateway } from '../data/gateway.ts';
import { renderChangelog, renderHistory, renderUpgrades, when } from './records.ts';
import { outside, setInstallation, wireUpdate } from './update.ts';

/** What carries the window and the pages on a desk; it comes with the client. */
const HOST = 'Tarnello 桌面宿主';

/** The page shows what it was told once, even while the gateway is away. */
let known = false;

findGateway(aboutGateway);
wireUpdate();
$('reload').addEventListener('click', whileBusy(loadAbout));
void loadAbout().then(scrollToFragment);

/** Somebody else may have written the page's address, so what it names has to be this machine. */
function aboutGateway(): string {
  const told = URL.parse(new URLSearchParams(location.search).get('api') ?? '');
  const near = told && /^https?:$/.test(told.protocol) && ['127.0.0.1', 'localhost'].includes(told.hostname);
  return near ? told.origin : window.DAVUDOV_API || 'http://127.0.0.1:18080';
}

async function loadAbout(): Promise<void> {
  const reply = await aboutInfo();
  const { data } = reply;
  badge(data ? `v${data.version || '—'}` : '加载失败', data ? '' : 'bad');
  if (!data) {
    const text = failureText(reply, '读取失败', '本机服务未响应');
    if (!known) render(pageState({ state: 'failed', text, act: loadAbout }), $('facts'));
    return;
  }
  known = true;
  $('name').textContent = data.name || 'Tarnello';
  $('line').textContent = `v${data.version || '—'} · 城轨鸿蒙物联数据的应用开发助手`;
  const homepage = webAddress(data.homepage);
  setInstallation(data.version, homepage);
  if (homepage) render(outside(homepage, '下载新版本 ↗'), $('download'));
  render(factsOf(data), $('facts'));
  render(renderUpgrades(data.upgrades), $('upgrades'));
  renderChangelog($('releases'), data.changelog, data.version);
  render(renderHistory(data.history), $('history'));
  render(
    [data.brand.footer, data.brand.icp].filter(Boolean).map((line) => html`${line}<br>`),
    $('notices'),
  );
}

function factsOf({ version, builtAt, firstSeenAt, upgrades, runtime, tools, hostRuntime }: AboutInfo) {
  const [last] = upgrades;
  return facts([
    ['当前版本', `v${version || '—'}`],
    ['构建时间', builtAt ? when(builtAt) : '（开发模式运行，未打包）'],
    ['本机首次记录', when(firstSeenAt)],
    ['最近一次升级', last && `${last.from ? `v${last.from} → ` : ''}v${last.to}（${when(last.at)}）`],
    ['Agent 运行时', runtime],
    ['内置能力', tools.join(' / ')],
    ['打包运行时', hostRuntime ? `${HOST} ${hostRuntime}` : `${HOST}（随包）`],
  ]);
}

/** Settings name it, so it could be anything; only a web page's address becomes a link. */
function webAddress(address: string): string {
  return /^https?:$/.test(URL.parse(address)?.protocol ?? '') ? address : '';
}

function scrollToFragment(): void {
  const id = location.hash.slice(1);
  if (!id) return;
  document.getElementById(unescaped(id) ?? id)?.scrollIntoView({ block: 'start' });
}
