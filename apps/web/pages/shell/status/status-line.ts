import { html, render } from 'lit';
import { $, t } from '../../client/index.ts';
import { go } from '../navigate.ts';
import { VIEWS } from '../views.ts';

type Light = 'on' | 'warn' | 'bad' | '';

/** Texts are worked out anew at every drawing, so that a change of language reaches them. */
type Words = () => string;

/** What title bar, toolbar and the foot of the side column say of the client. */
export const status = {
  light: '' as Light,
  text: (() => t('正在连接本地能力服务')) as Words,
  hint: (() => '') as Words,
  runtime: (() => `${t('运行时')} —`) as Words,
  model: '',
  version: '',
  demo: false,
};

export function say(light: Light, text: Words, hint: Words = () => ''): void {
  Object.assign(status, { light, text, hint });
  paintStatus();
}

export function paintStatus(): void {
  for (const id of ['statDot', 'dshDot']) $(id).className = `dot ${status.light}`;
  render(withWay(status.text()), $('statText'));
  $('statText').title = status.hint();
  $('demoTag').hidden = !status.demo;
  $('dshLine').textContent = status.runtime();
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
