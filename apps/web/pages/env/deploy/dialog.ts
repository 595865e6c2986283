/*
 * Opens the dialog that deploys an app version into one environment, and draws it from a single
 * `DeployState`. Opening it loads the versions; starting checks the input, asks the user, hands
 * over to `runDeploy` and reloads the environments. `abort` in that state tells whether a run goes
 * on: it locks the start button and the app field, and closing the dialog triggers it.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import type { MyEnvRow } from '#contracts/market-environments';
import { confirm, dialog } from '#kit';
import { load } from '../load.ts';
import { toast } from '../say.ts';
import { envName, isProdEnv, state } from '../state.ts';
import { type DeployState, newDeploy } from './deploy-state.ts';
import { precheckDeploy, runDeploy } from './run.ts';
import { stepList } from './steps.ts';
import { versionField } from './version-field.ts';
import { loadVersions } from './versions.ts';

/** The dialog's; it stays until the next one opens. */
let deploy: DeployState | undefined;

/** Puts a version of its app into an environment, as long as the user watches. */
export function openDeploy(env: MyEnvRow): void {
  const why = isProdEnv(env) ? 'prod 需在环境管理员后台发布' : state.canWrite ? '' : '当前账号只读，不能部署';
  if (why) {
    toast(why, 'bad');
    return;
  }
  // The handlers below hold on to `mine`, so a late answer for an earlier dialog writes into its
  // own state and not into that of the one opened since.
  const mine = newDeploy(env);
  deploy = mine;
  const update = () => shown?.update();
  const shown = dialog({
    title: '部署',
    subtitle: `${envName(env)} · ${env.envType || '未分类'} · ${runningIn(env)}`,
    wide: true,
    content: () => content(mine, update),
    foot: () => html`
      ${mine.abort ? html`<button type="button" @click=${stopDeployPolling}>停止轮询</button>` : nothing}
      <button type="button" @click=${() => shown.close()}>关闭</button>
      <button type="button" class="primary" ?disabled=${mine.abort !== undefined} aria-busy=${mine.abort !== undefined}
        @click=${() => startDeploy(mine, update)}>${startLabel(mine)}</button>`,
    onClose: stopDeployPolling,
  });
  // Has to follow `dialog()`: `update` reads `shown`, which can't be read before it has its value.
  void loadVersions(mine, update);
}

function runningIn({ appId, appVersion }: MyEnvRow): string {
  if (!appId) return '未绑定应用';
  return appVersion ? `${appId}@${appVersion}` : appId;
}

/** Ends the run that goes on, if there is one. What the environment service has begun, it finishes. */
export function stopDeployPolling(): void {
  // `runDeploy` clears `abort` when it ends, so without a run this does nothing.
  deploy?.abort?.abort();
}

async function startDeploy(mine: DeployState, update: () => void): Promise<void> {
  if (mine.abort) return;
  // Trimmed in the state itself, because `runDeploy` reads both values from there again.
  mine.appId = mine.appId.trim();
  mine.version = mine.version.trim();
  const fault = precheckDeploy(mine);
  if (fault) {
    Object.assign(mine, { outcome: 'failed', message: fault });
    return update();
  }
  const { appId, version, env } = mine;
  const yes = await confirm({
    title: `部署 · ${envName(env)}`,
    text: `把 ${appId}@${version} 部署到「${envName(env)}」？发布前会自动创建快照；运行状态确认失败会自动回滚。`,
    action: '开始部署',
    ready: true,
  });
  // The user may take a while to confirm, so a run could have begun since the first check.
  // `runDeploy` sets `abort` before it first waits, which keeps two runs from overlapping.
  if (!yes || mine.abort) return;
  await runDeploy(mine, update);
  // Also after a failed or stopped run, since the environment may have changed by then;
  // `runDeploy` deals with its failures itself and doesn't throw them.
  await load({ silent: true });
}

function startLabel({ abort, outcome }: DeployState): string {
  if (abort) return '部署中…';
  return outcome === 'done' ? '再次部署' : outcome === 'failed' ? '重试部署' : '开始部署';
}

function content(mine: DeployState, update: () => void): TemplateResult {
  const { appId, abort, outcome, message, steps } = mine;
  const isFailure = outcome === 'failed';
  const write = ({ target }: Event) => {
    mine.appId = (target as HTMLInputElement).value;
  };
  // Runs when the field's change is complete, not at every key. The version is emptied because it
  // belonged to the app chosen before.
  const choose = () => {
    Object.assign(mine, { appId: mine.appId.trim(), version: '' });
    void loadVersions(mine, update);
  };
  // Typing changes `mine.appId` without a redraw, so `live` compares the value with what the field
  // really holds rather than with what was last rendered.
  return html`
    <div class="form">
      <label class="form-field">
        绑定应用
        <input placeholder="appId（来自环境绑定）" autocomplete="off" spellcheck="false" ?disabled=${abort !== undefined}
          .value=${live(appId)} @input=${write} @change=${choose}>
      </label>
      ${versionField(mine, update)}
    </div>
    ${
      message
        ? html`<p class="notice ${isFailure ? 'bad' : 'ok'}" role=${isFailure ? 'alert' : 'status'}>${message}</p>`
        : nothing
    }
    ${stepList(steps)}
    <p class="hint">失败会自动回滚到发布前快照；关闭面板或页面隐藏时轮询停止，回到页面可重试。</p>`;
}
