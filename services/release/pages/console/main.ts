// The console of the client's releases: upload, review, publish, take back.
import { html } from 'lit';
import { consoleFrame } from '#kit';
import { type Health, health } from './data.ts';
import { releases } from './releases.ts';
import { session } from './session.ts';

let known: Health | null = null;

async function loadHealth(): Promise<void> {
  known = (await health()) ?? known;
  frame.redraw();
}

function environment(): string {
  if (!known) return '连接中…';
  const none = session.person ? '尚未发布' : '未发布';
  return `${known.environmentId} · ${known.current ? `当前 ${known.current}` : none}`;
}

const frame = consoleFrame({
  title: 'Tarnello 客户端版本发布台',
  subtitle: '内部 · 仅限研发',
  documentTitle: 'Tarnello 客户端版本发布台（内部）',
  mark: '/release/assets/icon-tile.png',
  session,
  signOutLabel: ({ role }) => (role ? '' : '退出'),
  views: (person) => (person ? [releases(() => frame.redraw(), loadHealth)] : []),
  bar: () => html`
    <span class="cut">${environment()}</span>
    <a href="/release/" target="_blank" rel="noreferrer">下载页</a>`,
});
void loadHealth();
