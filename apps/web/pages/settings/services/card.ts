/*
 * Fills the services card from the stored profiles and sends back what the user enters. `refill`
 * keeps the last good reply in `view`, puts the profile names in the list and the active project's
 * values in the inputs; `showChosen`, `save` and the profile buttons then work from `view`. Saving
 * therefore needs one successful read first. Keys and tokens go one way only: they are typed and
 * sent, while `show` never writes them into the page.
 */
import type { ServiceProfileView, ServicesPublicView } from '#contracts/services';
import { whileBusy } from '#kit';
import { servicesWanted } from '../../cards/not-set-up.ts';
import { $, failed, pointOut, say, showDamage } from '../../client/index.ts';
import { changeProfiles, dataServiceHealth, type ProfileForm, serviceProfiles } from '../../data/client/services.ts';
import { bindProfiles } from './profiles.ts';

/**
 * `save` unpacks these by position, first as `apiKey`, then as `token`, so the order matters.
 */
const SECRETS = ['svcDataKey', 'svcEnvToken'];

const field = (id: string) => $<HTMLInputElement | HTMLSelectElement>(id);
const typed = (id: string) => field(id).value.trim();

/**
 * Undefined until the first read succeeds. A later read that fails leaves the former value, and
 * the form keeps what it showed.
 */
let view: ServicesPublicView | undefined;

/** Where this client finds its services, one profile for each project. */
export function startServices(): void {
  $('svcSave').addEventListener('click', whileBusy(save));
  $('svcTest').addEventListener('click', whileBusy(test));
  $('svcProfile').addEventListener('change', showChosen);
  bindProfiles({
    reload: loadServices,
    forgetSecrets,
    filledIn,
    names: () => view?.profiles.map(({ name }) => name) ?? [],
  });
  if (servicesWanted()) pointOut('#svcCard');
  void loadServices();
}

async function loadServices(): Promise<void> {
  if (!(await refill())) return;
  if (view?.configured) say('svcMsg', stateText(view), 'ok');
  else say('svcMsg', '未配置数据资产服务', 'bad');
}

/**
 * Reports only failure and leaves success to the caller. That is why `save` calls this and not
 * `loadServices`: the result of the key check stays readable.
 */
async function refill(): Promise<boolean> {
  const reply = await serviceProfiles();
  if (!reply.ok) {
    say('svcMsg', failed('读取', reply), 'bad');
    return false;
  }
  view = reply.data;
  showDamage('svcDamage', reply.data.damage);
  const { profiles, activeProfile } = view;
  const options = profiles.map(({ name, environmentId }) => new Option(`${name} · ${environmentId}`, name));
  // The empty value marks that there is no profile: `save` then sends no `profile`, and switching
  // or deleting returns at once.
  if (!options.length) options.push(new Option('（还没有档案，保存后自动建）', ''));
  field('svcProfile').replaceChildren(...options);
  const active = profiles.find(({ name }) => name === activeProfile) ?? profiles.find((profile) => profile.active);
  // Setting the value by script fires no `change` event, so `showChosen` does not run and the
  // inputs are filled by `show(view)` below.
  if (active) field('svcProfile').value = active.name;
  show(view);
  return true;
}

/** What would be saved under the chosen name is what stands there already, not the project in use. */
function showChosen(): void {
  const name = field('svcProfile').value;
  const chosen = view?.profiles.find((profile) => profile.name === name);
  forgetSecrets();
  // For the active name the values come from the view itself, for another name from that profile's
  // own entry.
  if (view && chosen) show(name === view.activeProfile ? view : chosen);
}

function show({ environmentId, systemKeyId, data, center, env }: ServicesPublicView | ServiceProfileView): void {
  const values = {
    svcEnv: environmentId,
    svcDataBase: data.base,
    svcSystemKey: systemKeyId,
    svcCenter: center.base,
    svcEnvBase: env.base,
  };
  for (const [id, value] of Object.entries(values)) field(id).value = value;
}

function stateText({ data, systemKeyId }: ServicesPublicView): string {
  const parts = [`已配置：${data.base}`, data.hasApiKey ? 'KEY 已保存' : '缺 KEY'];
  // Only the first ten characters are shown: `abcdefghijklmn` becomes `abcdefghij…`.
  if (systemKeyId) parts.push(`系统 KEY ${systemKeyId.slice(0, 10)}…`);
  return parts.join(' · ');
}

/** A key that was typed for one project must not be saved for another. */
function forgetSecrets(): void {
  for (const id of SECRETS) field(id).value = '';
}

/** Without keys and tokens. */
function filledIn(): ProfileForm {
  return {
    environmentId: typed('svcEnv'),
    data: { base: typed('svcDataBase') },
    center: { base: typed('svcCenter') },
    env: { base: typed('svcEnvBase') },
  };
}

async function save(): Promise<void> {
  if (!view) return loadServices(); // what was never shown must not be emptied
  const { environmentId, data, center, env } = filledIn();
  // An empty input gives an empty string, and spreading `'' && {…}` below adds nothing. So a
  // secret that was not typed is missing from the request instead of being sent as empty.
  const [apiKey, token] = SECRETS.map(typed);
  const profile = field('svcProfile').value;
  say('svcMsg', '保存中…');
  const reply = await changeProfiles({
    ...(profile && { profile }),
    activate: true,
    environmentId,
    systemKeyId: typed('svcSystemKey'),
    data: { ...data, ...(apiKey && { apiKey }) },
    center,
    env: { ...env, ...(token && { token }) },
  });
  // Returns before the secrets are forgotten, so that the user can try again without typing them
  // anew.
  if (!reply.ok) return say('svcMsg', failed('保存', reply), 'bad');
  forgetSecrets();
  say('svcMsg', savedText(reply.keyCheck), 'ok');
  // Reads the profiles back, because a first save may have created one that the list does not have
  // yet. If this read fails, its message replaces the one about saving.
  await refill();
}

function savedText(check: Awaited<ReturnType<typeof changeProfiles>>['keyCheck']): string {
  if (check?.ok) return `已保存，KEY 校验通过${check.appId ? `（${check.appId}）` : ''}`;
  // The strict comparison keeps two cases apart: `null` means that a check was tried without an
  // answer, while a reply without `keyCheck` gives `undefined` and the plain text.
  return check?.ok === null ? '已保存，但暂时连不上数据服务，KEY 未验证' : '已保存';
}

async function test(): Promise<void> {
  say('svcMsg', '正在测试…');
  const reply = await dataServiceHealth();
  // An answer alone is not enough: the service must also report `up`. Anything else falls through
  // to the failure text below.
  if (reply.ok && reply.data?.status === 'up') {
    const { service, version, environmentId } = reply.data;
    return say('svcMsg', `连接正常：${service} ${version} · 工程 ${environmentId}`, 'ok');
  }
  // Takes the reply's own message first, then the `reason` in the body; with neither it is an
  // empty string, not the word "undefined".
  const message = reply.message || String(reply.body?.reason ?? '');
  say('svcMsg', failed('连接', { ...reply, message }), 'bad');
}
