import type { ServiceProbe } from '#contracts/services';
import { $, t } from '../../client/index.ts';
import { servicesHealth } from '../../data/client/services.ts';
import { say } from './status-line.ts';

const CONFIRM_MS = 3000;

/** `slow`: all answer, some of them late. */
type NetworkVerdict = { reachable: true; slow: ServiceProbe[] } | { reachable: false };

let failures = 0;
let running = false;
let confirmation = 0;
let shown: { unreachable: ServiceProbe[]; all: boolean } | null = null;

/**
 * Whether the configured servers can be reached. Null is no verdict: another check is under way, the gateway itself is
 * silent, or a first failure still has to be confirmed, for a probe of a distant server fails now and then.
 */
export async function checkNetwork(force = false): Promise<NetworkVerdict | null> {
  if (running) return null;
  running = true;
  const reply = await servicesHealth();
  running = false;
  if (!reply.ok) return null;
  const { configured, services } = reply.data;
  const unreachable = configured ? services.filter(({ ok }) => !ok) : [];
  if (unreachable.length === 0) {
    failures = 0;
    clearTimeout(confirmation); // else the next single failure would count as confirmed
    hideNetBanner();
    return { reachable: true, slow: configured ? services.filter(({ slow }) => slow) : [] };
  }
  failures++;
  if (failures < 2 && !force) {
    clearTimeout(confirmation);
    confirmation = window.setTimeout(() => void checkNetwork(true), CONFIRM_MS);
    return null;
  }
  failures = Math.max(failures, 2);
  showNetBanner(unreachable, services.length);
  return { reachable: false };
}

/** Banner and lights never disagree: whoever shows the one sets the other. */
export function showNetBanner(unreachable: ServiceProbe[], total: number): void {
  shown = { unreachable, all: total > 0 && unreachable.length >= total };
  paintNetBanner();
  $('netBanner').hidden = false;
  say(
    'warn',
    () => `${t('网络不可达')} · ${t('服务端')}`,
    () => `${t('不可达')}：${namesOf(unreachable)}`,
  );
}

export function hideNetBanner(): void {
  shown = null;
  $('netBanner').hidden = true;
}

export function paintNetBanner(): void {
  if (!shown) return;
  const names = namesOf(shown.unreachable) || t('服务端服务');
  $('netDetail').textContent = shown.all
    ? `${t('连不上')}：${names}${t('。可能是本机网络或业主生产网断开，不是客户端故障。')}`
    : `${t('部分服务不可达')}：${names}${t('。可能是网络问题，不是客户端故障。')}`;
}

export function namesOf(services: ServiceProbe[]): string {
  return services.map(({ label, name }) => t(label || name)).join('、');
}

export function bindNetBanner(actions: { retry(): void; settings(): void }): void {
  $('netRetry').addEventListener('click', () => {
    failures = 0;
    actions.retry();
  });
  $('netSettings').addEventListener('click', actions.settings);
}
