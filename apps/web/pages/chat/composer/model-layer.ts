/*
 * Keeps the model list and the current model's id in module variables, and draws the badge and the
 * dialog from them. Opening the dialog shows a loading note, reads the list anew through
 * `fetchModels`, and draws again. Clicking a row runs `switchModel`, which saves the choice first
 * and only then changes the current id and the badge and closes the dialog. Code that changes
 * `shown` calls `update()` afterwards, to have the open dialog drawn again.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { ModelChoice, ModelList } from '#contracts/settings';
import { dialog, type Layer, type Reply, tellShell, toast } from '#kit';
import { chooseModel, modelList } from '../../data/client/models.ts';
import { S } from '../chat-state.ts';
import { $ } from '../messages/index.ts';

// The model that turns run with: its name at the composer, and the dialog in which it is changed.

export const MODEL_LOADING = '读取中…';
export const MODEL_EMPTY = '没有可用模型';
const UNREACHABLE = '连不上客户端网关，请确认应用在运行';

/** The last list that was read. */
let models: ModelChoice[] = [];
let current = '';

const shown = { layer: undefined as Layer | undefined, note: '', message: '' };

/** `DeepSeek Flash（默认，快）` is called `DeepSeek Flash` where there is little room. */
export function modelShortName(label: string): string {
  return label.replace(/（[^）]*）|\([^)]*\)/g, '').trim();
}

export function modelLabelOf(id: string): string {
  // An id that is not in the list, or has no label there, stands for itself.
  return models.find((model) => model.id === id)?.label || id;
}

export function modelErrorText({ status, message }: Pick<Reply<unknown>, 'status' | 'message'>): string {
  // The error names in the message come before the status, which would give a vaguer text:
  // `unknown_model` with a 404 is about the model, not about a missing route.
  if (/unknown_model/i.test(message)) return '这个模型不在可用列表里';
  if (/model_required/i.test(message)) return '没有选择模型';
  if (status === 404) return '客户端网关没有这个接口（应用版本可能太旧）';
  if (status >= 500) return '客户端网关出错了，稍后再试';
  return status === 0 ? UNREACHABLE : message || `HTTP ${status}`;
}

export function paintModelBadge(name: string): string {
  const short = modelShortName(name) || '模型';
  const badge = $('modelBadge');
  const label = $('modelBadgeLabel');
  if (label) label.textContent = short;
  if (badge) {
    badge.title = `当前模型：${short}（点开切换；下一轮生效）`;
    badge.ariaLabel = `当前模型 ${short}，点开切换`;
  }
  return short;
}

/** Empty when the list cannot be read; the reason then stands in the reply. */
async function fetchModels(): Promise<Reply<ModelList>> {
  const reply = await modelList();
  // A failed read leaves the former list and id in place, so labels can still be looked up.
  if (reply.ok) {
    models = reply.data.models ?? [];
    current = reply.data.current ?? '';
  }
  return reply;
}

export async function initModelBadge(): Promise<string> {
  // Attached before the read, so the dialog can be opened even while the list is on its way or
  // cannot be read.
  $('modelBadge')?.addEventListener('click', openModelLayer);
  const reply = await fetchModels();
  paintModelBadge(reply.ok ? modelLabelOf(current) : '');
  return current;
}

export function openModelLayer(): void {
  if (shown.layer?.open) return;
  shown.layer = dialog({
    title: '切换模型',
    focus: '.leave', // the list is read anew, and a row would lose the focus
    content: drawModels,
    foot: () => html`<p class="hint">只写本机配置，从下一轮开始生效；正在跑的这一轮不会被中断。</p>`,
    onClose: () => $('modelBadge')?.setAttribute('aria-expanded', 'false'),
  });
  $('modelBadge')?.setAttribute('aria-expanded', 'true');
  void loadModelsIntoLayer();
}

export function closeModelLayer(): void {
  shown.layer?.close();
}

export async function loadModelsIntoLayer(): Promise<void> {
  Object.assign(shown, { note: MODEL_LOADING, message: '' });
  shown.layer?.update();
  const reply = await fetchModels();
  if (reply.ok) paintModelBadge(modelLabelOf(current));
  else shown.message = `读取模型列表失败：${modelErrorText(reply)}`;
  // After a failed read the note hides the rows still held from before, and `message` gives the
  // reason.
  shown.note = reply.ok && models.length ? '' : MODEL_EMPTY;
  shown.layer?.update();
}

function drawModels(): TemplateResult {
  return html`
    <div class="model-list" role="listbox" aria-label="可用模型">
      ${shown.note ? html`<p class="hint">${shown.note}</p>` : models.map(modelRowHtml)}
    </div>
    <p class="model-message" role="status">${shown.message}</p>`;
}

export function modelRowHtml({ id, label, desc }: ModelChoice): TemplateResult {
  const name = label || id;
  // Without a description the id takes the second line; if there is no label either, both are the
  // id and the second line is dropped.
  const more = desc || id;
  return html`<button type="button" role="option" aria-selected=${id === current} @click=${() => switchModel(id)}>
    <span class="trigger-text"><b>${name}</b>${more === name ? nothing : html`<span>${more}</span>`}</span>
    ${id === current ? html`<span class="tag">当前</span>` : nothing}
  </button>`;
}

/** Turns use the model from the next one on; what runs now goes on with its own. */
export async function switchModel(id: string): Promise<boolean> {
  const reply = await chooseModel(id);
  if (!reply.ok) {
    shown.message = `切换失败：${modelErrorText(reply)}`;
    shown.layer?.update();
    return false;
  }
  // The model named in the gateway's answer goes before the id that was clicked.
  current = reply.data.model || id;
  const label = modelLabelOf(current);
  paintModelBadge(label);
  // `chat-vision.ts` listens for a message of this type and then reads its setting again.
  tellShell({ type: 'davudov:config-changed' });
  closeModelLayer();
  const meanwhile = S.busy ? '（当前这一轮继续跑）' : '';
  toast(`已切换到 ${modelShortName(label) || current}，下一轮生效${meanwhile}`);
  return true;
}
