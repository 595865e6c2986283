/*
 * Runs the drawer in which a user asks for data on behalf of an app. Opening it reads the apps and
 * the catalogue, then the requests and the chosen app's use of data. Results go into the shared
 * grant object, and a redraw follows, since the form draws from that object. Sending turns the
 * ticked scopes into requests, files them one by one and reads the list again.
 */
import { html } from 'lit';
import { failureText, type Layer, latest, layer } from '#kit';
import { loadApps } from '../../data/apps/apps.ts';
import { appDataUsage, catalogNodes } from '../../data/station/catalog.ts';
import { myDataRequests, requestData } from '../../data/station/data-requests.ts';
import { state } from '../state.ts';
import { grant, wishesOf } from './state.ts';
import { type GrantActions, grantForm } from './view.ts';

const newestApp = latest();
let shown: Layer | undefined;

/** Puts the button on the page, and opens the drawer for an address that asks for it. */
export function startGrant(): void {
  void ensureUi();
  const follow = () => location.hash === '#grant' && void openDrawer();
  window.addEventListener('hashchange', follow);
  follow();
}

/** False in the web client, where grants are managed at the workbench. */
async function ensureUi(): Promise<boolean> {
  const { mode } = await window.davudovEnv.detect();
  if (mode === 'web') return false;
  // Looked up after the await: startGrant and a #grant address can both be waiting above. From
  // here to the append nothing else runs, so a second button can't slip in.
  if (document.getElementById('grantOpen')) return true;
  const button = document.createElement('button');
  button.type = 'button';
  button.id = 'grantOpen';
  button.className = 'primary';
  button.textContent = '数据申请';
  button.addEventListener('click', openDrawer);
  document.body.append(button);
  return true;
}

/** Lets the user ask for data on behalf of one of the apps. Only approvers grant anything. */
export async function openDrawer(): Promise<void> {
  if (!(await ensureUi())) return;
  if (!shown?.open) {
    // Escape would throw away the place where somebody reads and ticks.
    shown = layer({ kind: 'drawer', label: '数据申请', class: 'sheet grant', content, fixed: true });
    const { element } = shown;
    // A press closes the drawer when it hits the layer's own element to the left of its box;
    // presses on the content don't count.
    element.addEventListener('pointerdown', (event) => {
      if (event.target === element && event.clientX < element.getBoundingClientRect().left) shown?.close();
    });
  }
  await loadAll();
}

function content() {
  return html`
    <header>
      <h2>数据申请</h2>
      <p class="hint">提交给数据目录服务管理员审批；KEY 由管理员签发</p>
    </header>
    <div class="content">${grantForm(actions)}</div>
    <button type="button" class="quiet icon leave" aria-label="关闭" @click=${() => shown?.close()}>✕</button>
  `;
}

function redraw(): void {
  shown?.update();
}

async function loadAll(): Promise<void> {
  const [apps, nodes] = await Promise.all([loadApps(), catalogNodes(state.scale)]);
  grant.apps = apps.data?.apps ?? [];
  grant.nodes = nodes.data?.nodes ?? [];
  // A reply can succeed and still give a reason why there are no nodes.
  grant.nodesFault = nodes.ok ? (nodes.data.reason ?? '') : failureText(nodes, '读取目录失败', '没有应答');
  grant.requestError = apps.ok ? '' : failureText(apps, '读取应用失败', '本机网关没有应答');
  grant.adminUrl = state.adminUrl;
  grant.loaded = true;
  // An app chosen earlier stays chosen when the drawer is opened again.
  if (!grant.appId && grant.apps[0]) grant.appId = grant.apps[0].appId;
  // Drawn before the app's own data are read, so the form can be used meanwhile.
  redraw();
  await loadApp();
}

/** The requests are the user's own, for whichever app; the use of data is the chosen app's. */
async function loadApp(): Promise<void> {
  const { appId } = grant;
  if (!appId) return;
  const signal = newestApp();
  const [requests, usage] = await Promise.all([myDataRequests(signal), appDataUsage(appId, { signal })]);
  if (signal.aborted) return; // another app was chosen meanwhile
  grant.requests = requests.data?.requests ?? [];
  grant.requestError = requests.ok ? '' : failureText(requests, '', '本机网关没有应答');
  grant.usage = (usage.ok && usage.data) || null;
  grant.usageError = grant.usage ? '' : '暂时读不到这个应用用了哪些数据';
  redraw();
}

const actions: GrantActions = {
  chooseApp(appId) {
    // With usage and its error both empty the form says that it is reading, instead of showing the
    // former app's figures under the new name.
    Object.assign(grant, { appId, usage: null, usageError: '' });
    grant.picked.clear();
    redraw();
    void loadApp();
  },
  pick(id, isPicked) {
    // No redraw is needed: the box already shows its tick, and the set serves the next drawing and
    // the sending.
    if (isPicked) grant.picked.add(id);
    else grant.picked.delete(id);
  },
  submit,
};

async function submit(): Promise<void> {
  if (grant.sending) return;
  if (!grant.picked.size) return say('先勾选至少一个数据域', 'bad');
  const purpose = grant.purpose.trim();
  if (!purpose) return say('请填写用途（管理员审批要看）', 'bad');
  // Taken once, so that choosing another app or term during the sending doesn't split the
  // requests.
  const { appId, days } = grant;
  grant.sending = true;
  say('', '');
  const failures: string[] = [];
  let filed = 0;
  // A copy, since boxes can still be ticked while the requests are under way. Just these are
  // cleared afterwards; later ticks stay for the next request.
  const sent = [...grant.picked];
  // Ticks that differ in device type alone become one request: A|T1|D and A|T2|D send A with D
  // once.
  for (const wish of wishesOf(sent)) {
    const reply = await requestData({ appId, ...wish, purpose, days });
    // Any status but 201 is counted as a failure, and the loop goes on with the next wish.
    if (reply.status === 201) filed++;
    else failures.push(failureText(reply, '', '本机网关没有应答'));
  }
  grant.sending = false;
  const last = failures.at(-1) ?? '无有效数据域';
  // Nothing was filed, so the ticks stay and the user can send again.
  if (!filed) return say(`提交失败：${last}`, 'bad');
  const rest = failures.length ? `（${failures.length} 条失败：${last}）` : '';
  for (const id of sent) grant.picked.delete(id);
  say(`已提交 ${filed} 条数据申请，等数据目录服务管理员审批并签发应用 KEY${rest}`, failures.length ? 'bad' : 'ok');
  await loadApp();
}

function say(text: string, tone: typeof grant.message.tone): void {
  grant.message = { text, tone };
  redraw();
}
