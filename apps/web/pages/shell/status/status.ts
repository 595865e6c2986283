import { latest } from '#kit';
import { t } from '../../client/index.ts';
import { chatHealth } from '../../data/chat/chat.ts';
import { aboutInfo } from '../../data/client/diagnostics.ts';
import { modelList } from '../../data/client/models.ts';
import { checkNetwork, hideNetBanner, namesOf } from './network.ts';
import { hideStartPanel, showFailed } from './start-panel.ts';
import { paintStatus, say, status } from './status-line.ts';

/** What the gateway says where no model was chosen. */
const UNCHOSEN = 'default';

const newest = latest();

/** Reads whether the local side works, then whether the servers can be reached, and says so in bar and side column. */
export async function refreshStatus(): Promise<void> {
  const signal = newest();
  const reply = await chatHealth(signal);
  if (signal.aborted) return;
  if (!reply.ok) {
    hideNetBanner();
    showFailed(false);
    status.runtime = () => t('本地服务未响应');
    return say('bad', () => t('本地服务未响应'));
  }
  const { apiKeyConfigured, dshSource, dshBundled, model, tools, demo } = reply.data;
  const ready = Boolean(apiKeyConfigured && dshSource);
  const runtime = () => t(dshBundled ? '随包运行时' : '本机运行时');
  if (model !== UNCHOSEN || !status.model) status.model = model;
  status.demo = demo === true;
  status.runtime = ready ? runtime : () => t('运行时未就绪');
  const sayLocal = () =>
    ready
      ? say(
          'on',
          () => `${t('就绪')} · ${runtime()}`,
          () => `${t('工具')} ${tools.length}`,
        )
      : say(
          'bad',
          () => t('未就绪（请到「模型与密钥」填 Key）'),
          () => t('模型密钥未配置'),
        );
  if (status.light !== 'warn')
    sayLocal(); // a warning stays until the servers have been asked again
  else paintStatus();
  hideStartPanel();
  const network = await checkNetwork();
  if (signal.aborted || network?.reachable === false) return;
  if (!network) hideNetBanner();
  const slow = network?.slow ?? [];
  if (slow.length === 0) sayLocal();
  else
    say(
      'warn',
      () => `${t('服务较慢')} · ${t('服务端')}`,
      () => `${t('较慢')}：${namesOf(slow)}`,
    );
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
