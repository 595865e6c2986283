/*
 * Turns the reason why there is no publishing session into a dialog with matching ways out.
 * `noticeFor` picks the words and the remedies, and `openSsoNotice` shows them and hands the
 * choice back through a promise. Opening the market page is the one remedy carried out here; the
 * others are left to the caller.
 */
import { html } from 'lit';
import { dialog } from '#kit';
import { openOutside } from '../../client/index.ts';
import { marketRoot } from '../../data/client/services.ts';
import { publisher } from './session.ts';

/** What may help when there is no session to publish in. */
type Remedy = 'retry' | 'login' | 'switch' | 'market';

interface Notice {
  title: string;
  text: string;
  remedies: readonly Remedy[];
}

const EXPIRED: Notice = {
  title: '客户端账号登录已过期',
  text: '客户端账号登录已过期，请重新登录Tarnello 账号后再提交发布。',
  remedies: ['login'],
};
const NO_SYNC = '无法同步发布会话';

export const SSO_NOTICE: Readonly<Record<string, Notice>> = {
  need_login: {
    title: '未登录客户端账号',
    text: '请先在左下角登录Tarnello 账号（与应用市场同一账号），再提交发布。登录一次后不用再输市场邮箱密码。',
    remedies: ['login'],
  },
  user_session_expired: EXPIRED,
  unauthorized: EXPIRED,
  dev_pending: {
    title: '开发者身份待管理员审批',
    text: '当前账号的开发者身份还在等市场管理员审批。审批通过后再点一次「提交发布申请」即可，不用再登录。',
    remedies: ['retry', 'switch', 'market'],
  },
  dev_rejected: {
    title: '开发者身份未通过',
    text: '当前账号的开发者申请未通过，请联系市场管理员处理后再提交。',
    remedies: ['switch', 'market'],
  },
  dev_disabled: {
    title: '开发者身份已停用',
    text: '当前账号的开发者身份已停用，请联系市场管理员处理后再提交。',
    remedies: ['retry', 'switch', 'market'],
  },
  market_unreachable: {
    title: '应用市场不可达',
    text: '连不上应用市场，请检查网络或稍后再试。',
    remedies: ['retry', 'switch'],
  },
  market_bad_response: {
    title: '应用市场返回异常',
    text: '应用市场没有下发开发者会话，请稍后重试或联系市场管理员。',
    remedies: ['retry', 'switch'],
  },
  dev_sso_failed: {
    title: NO_SYNC,
    text: '市场没有接受当前客户端账号，请稍后重试或联系市场管理员。',
    remedies: ['retry', 'switch'],
  },
};

/**
 * The order of these keys is the order of the buttons, whatever order a notice lists its remedies
 * in: retry, switch, market appear as market, switch, retry.
 */
const LABELS: Record<Remedy, string> = {
  market: '去应用市场处理',
  switch: '切换账号',
  retry: '重新同步',
  login: '去登录',
};

/** Reasons that this page knows are told in its own words, all others in the market's. */
export function noticeFor(reason: string, message: string): Notice {
  // Looks at own keys only, so a reason such as `constructor` is not mistaken for a notice.
  if (Object.hasOwn(SSO_NOTICE, reason)) return SSO_NOTICE[reason]!;
  const text = message || '发布会话同步失败，请稍后重试或联系市场管理员。';
  return { title: NO_SYNC, text, remedies: ['switch'] };
}

/** Says why nothing can be published now, and gives what the user wants to do about it, if anything. */
export function openSsoNotice(reason: string, message: string): Promise<Remedy | null> {
  const { title, text, remedies } = noticeFor(reason, message);
  return new Promise((resolve) => {
    let chosen: Remedy | null = null;
    const choose = (remedy: Remedy) => () => {
      chosen = remedy;
      // The market opens while the dialog stays, so the choice can still change: a later click on
      // another remedy replaces it.
      if (remedy === 'market') openOutside(marketPage());
      else shown.close();
    };
    const shown = dialog({
      title,
      subtitle: '用客户端账号自动换开发者会话',
      content: () => html`<p>${text}</p>`,
      foot: () => html`
        <button type="button" @click=${() => shown.close()}>关闭</button>
        ${(Object.keys(LABELS) as Remedy[])
          .filter((remedy) => remedies.includes(remedy))
          .map(
            (remedy) => html`<button type="button" class=${remedy === 'retry' || remedy === 'login' ? 'primary' : ''}
              @click=${choose(remedy)}>${LABELS[remedy]}</button>`,
          )}
      `,
      // The promise settles only here, however the dialog is closed. The result is null if no
      // remedy was clicked.
      onClose: () => resolve(chosen),
    });
  });
}

function marketPage(): string {
  // A root that is only a path, such as `/m`, resolves against this page and becomes `/m/market/`
  // on the same origin.
  return new URL(`${marketRoot(publisher.session.marketBase)}/market/`, location.href).href;
}
