/*
 * Draws the form for the model and its API key, fills it from what the gateway has stored and
 * sends changes back. Saving, clearing the key and picking a model each end in `changed`, which
 * reports success, tells the shell and reads the settings again. The form therefore comes to show
 * what is stored, not just what was typed. `refill` puts its values both into the fields and into
 * their `data-filled`, and unsaved edits are found by comparing the two. Fields are looked up by
 * id, so the card must be drawn before they are used.
 */
import { html, render } from 'lit';
import type { KeyView, ModelList, RuntimeSettings } from '#contracts/settings';
import { confirm, tellShell, whileBusy } from '#kit';
import { $, failed, say, showDamage } from '../client/index.ts';
import { chooseModel, modelList, runtimeSettings, saveRuntimeSettings, testModel } from '../data/client/models.ts';

/**
 * Words for where the key comes from. `showKey` shows a source that isn't listed here as it
 * stands.
 */
const KEY_SOURCES: Record<string, string> = {
  config: '本机 config/model.json',
  env: '环境变量 DEEPSEEK_API_KEY',
  machine: '本机 DSH 密钥（~/.dsh/secrets/deepseek.key）',
};

/**
 * Inputs and selects alike, since both are read and set through `value`.
 */
const field = (id: string) => $<HTMLInputElement | HTMLSelectElement>(id);

/**
 * Set once the template is in the page, so that calling `initModelCard` again only reads the
 * values anew.
 */
let mounted = false;
/** The form shows what is stored. */
let filled = false;

/** Puts the card into the page's `modelCard` and fills it. False on a page that has no place for it. */
export function initModelCard(): boolean {
  const host = document.getElementById('modelCard');
  if (!host) return false;
  if (!mounted) render(card(), host);
  mounted = true;
  // Not awaited: the card counts as placed even if the gateway can't be read, and the reason then
  // appears in `cfgMsg`.
  refreshModelCard().catch(sayUnread);
  return true;
}

/** Fills the form with what the gateway has now. Fails, with words for the user, when that can't be read. */
export async function refreshModelCard(): Promise<void> {
  await refill(() => true);
}

/**
 * Writes only the fields that `wanted` accepts; the model list, the state of the key and the
 * damage notice are drawn again in any case. Nothing in the form is touched before both replies
 * are in and the settings are known to be there.
 */
async function refill(wanted: (id: string) => boolean): Promise<void> {
  const [models, settings] = await Promise.all([modelList(), runtimeSettings()]);
  // The settings stand first, so their error is the one reported when both fail.
  const silent = [settings, models].find(({ error }) => error);
  // A form of usual values would be taken for what is stored, and saved over it with the next key.
  if (silent || !settings.data) throw new Error(failed('读取模型配置', silent ?? settings));
  const now = settings.data;
  // From now on a save may send the whole form. Before this it sends a typed key at most.
  filled = true;
  // All strings, to be comparable with the data attribute. Because of `||`, a stored 0 counts as
  // missing: a `stallSeconds` of 0 is shown as 120.
  const values = {
    providerSel: now.provider || 'deepseek-official',
    baseUrl: now.baseUrl || '',
    stallSec: String(now.stallSeconds || 120),
    retries: String(now.retries || 3),
  };
  for (const [id, value] of Object.entries(values)) {
    if (!wanted(id)) continue;
    field(id).value = value;
    // What `isEdited` compares with. It has to change together with the value, or an untouched
    // field would pass for an edited one.
    field(id).dataset.filled = value;
  }
  showModels(models.data, now.model);
  showKey(now);
  showDamage('modelDamage', now.damage);
}

/** Says why the form shows nothing new. */
export function sayUnread({ message }: Error): void {
  say('cfgMsg', message, 'bad');
}

/** What was changed and not saved yet. */
function isEdited(id: string): boolean {
  // Holds for the four fields that `refill` sets. A field without `data-filled` counts as edited,
  // even when it is empty.
  return field(id).value !== field(id).dataset.filled;
}

/**
 * The list's own `current` goes before the model from the settings. A select can't show a value it
 * has no option for, so a current model that the list lacks is added: with models a and b and c as
 * the current one, the options are a, b and c, with c selected.
 */
function showModels(list: ModelList | undefined, stored = ''): void {
  const models = list?.models ?? [];
  const options = models.map(({ id, label }) => new Option(label || id, id));
  if (!options.length) options.push(new Option('（读不到模型列表，先点「测试连接」）', ''));
  const current = list?.current || stored;
  if (!options.some(({ value }) => value === current)) options.push(new Option(current, current));
  field('modelSel').replaceChildren(...options);
  // Must follow the new options. Setting it from code fires no `change` event, so `switchModel`
  // isn't called.
  field('modelSel').value = current;
}

/**
 * The field gets no key, only a placeholder with the masked one; its emptiness means "leave as it
 * is" when saving. The badge and the notice aren't part of this card's template, hence the checks
 * for null.
 */
function showKey({ hasApiKey, maskedKey, keySource = '' as KeyView['keySource'] }: Partial<RuntimeSettings>): void {
  const key = $<HTMLInputElement>('apiKey');
  key.placeholder = hasApiKey ? `已保存：${maskedKey || '****'}（留空不改）` : '未配置，请填写';
  const source = KEY_SOURCES[keySource] || keySource || '本机已保存';
  $('keySourceHint').textContent = hasApiKey ? `来源：${source}` : '未配置（对话需要 Key）';
  const badge = document.getElementById('modelBadge');
  if (badge) {
    badge.textContent = hasApiKey ? '密钥已配置' : '尚未配置密钥';
    badge.className = `tag ${hasApiKey ? 'ok' : 'bad'}`;
  }
  const notice = document.getElementById('keyNotice');
  if (notice) notice.hidden = Boolean(hasApiKey);
}

/**
 * An empty key field leaves `apiKey` out of the request, because an empty string is what
 * `clearSavedKey` sends to remove the key. Spreading `false` or an empty string adds nothing, so a
 * form that isn't filled yet sends `{ apiKey }` alone, or an empty object.
 */
async function saveRuntimeCfg(): Promise<void> {
  const apiKey = field('apiKey').value.trim();
  // An emptied number field gives `Number('')`, which is 0, and so is saved as 120 or 3.
  const form = {
    provider: field('providerSel').value,
    model: field('modelSel').value,
    baseUrl: field('baseUrl').value.trim(),
    stallSeconds: Number(field('stallSec').value) || 120,
    retries: Number(field('retries').value) || 3,
  };
  // Somebody may be quicker than the gateway: what the form has not shown yet must not be emptied.
  const reply = await saveRuntimeSettings({ ...(filled && form), ...(apiKey && { apiKey }) });
  if (reply.status !== 200) return say('cfgMsg', failed('保存', reply), 'bad');
  field('apiKey').value = '';
  changed('已保存，下一次对话生效');
}

/** Tests what is stored, not what stands in the form; people expect the latter. */
async function testRuntimeCfg(): Promise<void> {
  say('cfgMsg', '正在测试…');
  // The model isn't among these, since picking one sends it at once.
  const unsaved = field('apiKey').value.trim() || ['providerSel', 'baseUrl'].some(isEdited);
  const more = unsaved ? '（测的是已保存的配置，改动要先点「保存」）' : '';
  const reply = await testModel();
  const { data } = reply;
  // Without data there is no test result at all; data whose `ok` is false is a result, and carries
  // its own error or HTTP status.
  if (!data) return say('cfgMsg', failed('连接', reply) + more, 'bad');
  if (data.ok) say('cfgMsg', `连接正常，可用模型 ${data.models} 个${more}`, 'ok');
  else say('cfgMsg', `连接失败：${data.error || `HTTP ${data.status}`}${more}`, 'bad');
}

async function clearSavedKey(): Promise<void> {
  const sure = await confirm({
    title: '清除密钥',
    text: '清除本机保存的模型 API Key？',
    more: '（只清 config/model.json，不影响工程与服务配置；环境变量/本机 DSH 密钥仍可能作为兜底）',
    action: '清除',
    danger: true,
  });
  if (!sure) return;
  say('cfgMsg', '正在清除…');
  const reply = await saveRuntimeSettings({ apiKey: '' });
  if (reply.status !== 200) return say('cfgMsg', failed('清除', reply), 'bad');
  field('apiKey').value = '';
  // A key may still be in force after clearing, from a source outside the config file, so the
  // message names it from the reply.
  const from = reply.data?.keySource === 'env' ? '环境变量' : '本机 DSH 密钥';
  const rest = reply.data?.hasApiKey ? `；当前仍从 ${from} 读取` : '，当前未配置 Key';
  changed(`本机保存的 Key 已清除${rest}`);
}

async function switchModel(): Promise<void> {
  const reply = await chooseModel(field('modelSel').value);
  if (reply.status !== 200) return say('cfgMsg', failed('保存', reply), 'bad');
  // An address that was typed but not saved differs from its `data-filled` and is left alone;
  // untouched fields are refreshed.
  changed('模型已保存，下次对话生效', (id) => !isEdited(id)); // an address may just have been typed beside it
}

/**
 * Without `wanted` all fields are overwritten. The reading isn't awaited, and if it fails, its
 * message takes the place of the success text.
 */
function changed(text: string, wanted: (id: string) => boolean = () => true): void {
  say('cfgMsg', text, 'ok');
  tellShell({ type: 'davudov:config-changed' });
  refill(wanted).catch(sayUnread);
}

function card() {
  return html`<h2>模型与密钥</h2>
    <p class="notice warn" id="modelDamage" hidden></p>
    <div class="card-form">
      <label for="providerSel">服务商</label>
      <select id="providerSel">
        <option value="deepseek-official">DeepSeek 官方</option>
        <option value="custom">自建 / 内网 OpenAI 兼容</option>
      </select>
      <label for="modelSel">模型</label>
      <select id="modelSel" @change=${switchModel}>
        <option value="">加载中…</option>
      </select>
      <label for="apiKey">API Key</label>
      <div>
        <input id="apiKey" type="password" autocomplete="new-password" placeholder="留空 = 不改动已保存的密钥">
        <span class="hint" id="keySourceHint"></span>
      </div>
      <label for="baseUrl">接口地址</label>
      <input
        id="baseUrl"
        autocomplete="off"
        spellcheck="false"
        placeholder="DeepSeek 官方留空即可（内部走 /anthropic）；自建端点填到 /anthropic 这一级"
      >
      <label for="stallSec">卡死判定</label>
      <div class="row"><input id="stallSec" type="number" min="15" max="1800"> 秒无输出才中止（不是总时长）</div>
      <label for="retries">自动重试</label>
      <div class="row"><input id="retries" type="number" min="1" max="5"> 次（网络/限流/网关错误时）</div>
    </div>
    <div class="card-actions">
      <button type="button" class="primary" id="cfgSave" @click=${whileBusy(saveRuntimeCfg)}>保存</button>
      <button type="button" id="cfgTest" @click=${whileBusy(testRuntimeCfg)}>测试连接</button>
      <button
        type="button"
        class="quiet"
        id="cfgClearKey"
        title="只清除本机保存的密钥，不影响工程配置"
        @click=${clearSavedKey}
      >清除密钥</button>
      <span class="said" id="cfgMsg" role="status"></span>
    </div>
    <p class="hint">
      密钥只写入本机的 <code>config/model.json</code>，接口只返回掩码，不会明文显示。换模型或接口地址后，<b>下一次对话生效</b>。「测试连接」先用当前密钥探一次
      <code>/models</code>。
    </p>`;
}
