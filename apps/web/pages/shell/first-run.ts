/*
 * Shows a setup card over the shell when the settings service answers that nothing is configured.
 * `later` stores a flag that keeps the card away on later starts, while `setUp` leaves the flag
 * unset, so the card returns if the setup is left undone.
 */
import { html } from 'lit';
import { layer, store } from '#kit';
import { t } from '../client/index.ts';
import { serviceSettings } from '../data/client/services.ts';

const SKIP_KEY = 'davudov.skipFirstRun';

/** Leads the user of a machine that no project is set up on to the settings. A demonstration needs none. */
export async function maybeFirstRun(isDemo: () => boolean, openSettings: () => void): Promise<void> {
  if (store.get(SKIP_KEY) === '1') return;
  const services = await serviceSettings();
  // A failed answer shows no card, and `configured` must be exactly false, so a missing value
  // counts as set up. `isDemo` is asked after the wait, when the status may have arrived.
  if (!services.ok || services.data.configured !== false || isDemo()) return;
  const card = layer({
    label: t('先配置工程与服务'),
    class: 'first-run',
    focus: '.primary',
    content: () => html`
      <h2>${t('先配置工程与服务')}</h2>
      <p>${t('这台机器还没连到数据资产服务。填一次就能用，之后不用再改。')}</p>
      <ul>
        <li>${t('工程标识（如')} <code>dev-cloud-gz</code>）</li>
        <li>${t('数据资产服务地址（如')} <code>https://data.example.com</code>）</li>
        <li>DataAPIKEY（<code>qzkey_…</code>${t('，可向管理员申请）')}</li>
      </ul>
      <div class="actions">
        <button type="button" @click=${later}>${t('稍后')}</button>
        <button type="button" class="primary" @click=${setUp}>${t('去配置')}</button>
      </div>
    `,
  });

  function later(): void {
    store.set(SKIP_KEY, '1');
    card.close();
  }

  function setUp(): void {
    card.close();
    openSettings();
  }
}
