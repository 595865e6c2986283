import { html, render } from 'lit';
import { latest } from '#kit';
import { $, t } from '../client/index.ts';
import { aboutInfo } from '../data/about.ts';
import { chatHealth } from '../data/chat.ts';
import { modelList } from '../data/models.ts';
import { go } from './navigate.ts';
import { VIEWS } from './views.ts';

type Light = 'on' | 'warn' | 'bad';

const status = {
  light: '' as Light | '',
  text: '正在连接本地能力服务',
  hint: '',
  runtime: '运行时 —',
  model: '',
  version: '',
  demo: false,
};

/** What the gateway says where no model was chosen. */
const UNCHOSEN = 'default';

const newest = latest();

/** Reads whether the local side can work, and says so in the title bar and at the foot of the side column. */
export async function refreshStatus(): Promise<void> {
  const signal = newest();
  const reply = await chatHealth(signal);
  if (signal.aborted) return;
  if (!reply.ok) {
    Object.assign(status, { light: 'bad', text: '本地服务未响应', hint: '', runtime: '本地服务未响应' });
    return paintStatus();
  }
  const { apiKeyConfigured, dshSource, dshBundled, model, tools, demo } = reply.data;
  const ready = Boolean(apiKeyConfigured && dshSource);
  const runtime = dshBundled ? '随包运行时' : '本机运行时';
  if (model !== UNCHOSEN || !status.model) status.model = model;
  status.demo = demo === true;
  status.light = ready ? 'on' : 'bad';
  status.text = ready ? `就绪 · ${runtime}` : '未就绪（请到「模型与密钥」填 Key）';
  status.hint = ready ? `工具 ${tools.length}` : '模型密钥未配置';
  status.runtime = ready ? runtime : '运行时未就绪';
  paintStatus();
}

/** The model that turns run with now. */
export async function loadModels(): Promise<void> {
  const reply = await modelList();
  const current = reply.data?.current || (await chatHealth()).data?.model;
  status.model = current || status.model;
  paintStatus();
}

export async function loadVersion(): Promise<void> {
  const reply = await aboutInfo();
  status.version = reply.data?.version || status.version;
  paintStatus();
}

export function paintStatus(): void {
  for (const id of ['statDot', 'dshDot']) $(id).className = `dot ${status.light}`;
  render(withWay(translated(status.text)), $('statText'));
  $('demoTag').hidden = !status.demo;
  $('statText').title = translated(status.hint);
  $('dshLine').textContent = translated(status.runtime);
  $('toolbarModel').textContent = `${t('模型')} ${status.model || '—'}`;
  $('toolbarModel').title = t('当前模型（只读；在「模型与密钥」里修改）');
  $('appVerFoot').textContent = `${t('版本')} ${status.version || '—'}`;
  $('appVer').textContent = `v${status.version || '—'}`;
}

/** Where a text names the page with the key, that name leads there. */
function withWay(text: string): unknown {
  const page = t(VIEWS.model.title);
  const [before, after] = text.split(page);
  if (after === undefined) return text;
  return html`${before}<button type="button" class="way" @click=${() => go('model')}>${page}</button>${after}`;
}

/** A line of fixed words with a number or a dot between them. */
function translated(line: string): string {
  return t(line) !== line ? t(line) : line.split(' ').map(t).join(' ');
}
