/*
 * Translates the status of an app's data key into what the user sees: a chip, a value, the
 * possible actions and an explaining sentence. keyState and keyDesc both branch on the same status
 * and are called side by side, so a new state needs an answer in each. When the status is unknown,
 * both ask unknownCause which warning matters, which keeps the buttons in step with the
 * explanation. Nothing here holds state or calls a service; the actions are only names that the
 * drawing code binds to handlers.
 */
import type { AppKeyState, AppKeyWarning, DataKeyStatus } from '#contracts/app-keys';
import type { AppListItem } from '#contracts/apps';
import type { Tone } from '#kit';
import { fmtTime } from '../formats.ts';

/** What can be done about a key. `market` leads out of the client. */
export type KeyAct = 'market' | 'retry' | 'copy' | 'apply' | 'pending' | 'refresh' | 'reason';

export interface KeyAction {
  act: KeyAct;
  label: string;
}

export interface KeyStateView {
  chip: string;
  tone: Tone;
  /** The key's id, or that there is none. */
  value: string;
  /** The main one first. */
  actions: readonly KeyAction[];
}

/**
 * States that have a key to show use this only when the status carries no key id. None and
 * rejected show it regardless.
 */
const NO_KEY = '未取得';
const RETRY: KeyAction = { act: 'retry', label: '重试' };
const COPY: KeyAction = { act: 'copy', label: '复制 keyId' };
const apply = (label: string): KeyAction => ({ act: 'apply', label });

/** Causes of not knowing that have words of their own. */
const UNKNOWN_DESC: Readonly<Record<string, string>> = {
  developer_required:
    '当前账号还没有「开发者」权限，看不到应用的数据授权状态。请到应用市场控制台「使用者与授权」给自己开通开发者权限后点「重试」。',
  market_route_missing:
    '应用中心版本过旧，缺少 data-key 接口，暂时无法确认授权状态；这不代表已授权。请把应用中心升级到与客户端一致的版本。',
  data_unreachable: '无法连接数据服务，暂时无法确认授权状态；这不代表已授权。',
  market_unreachable: '无法连接应用中心，暂时无法确认授权状态；这不代表已授权。',
  gateway_unreachable: '无法连接本机网关，暂时无法确认授权状态；这不代表已授权。',
};

/**
 * Pending has no entry, because keyDesc builds that sentence from the request. The satisfies check
 * rejects misspelt states yet keeps the exact keys, so KEY_DESC.unknown is known to be a string.
 */
export const KEY_DESC = {
  none: '还没有数据授权。先申请，管理员批准后会自动填入，不需要手抄 keyId。',
  approved: '数据授权凭证的编号，由数据管理员批准后生成；不是应用 ID，也不能由应用自己生成。',
  inherited: '当前没有独立应用 KEY，运行时回退使用工程系统 KEY；范围可能覆盖整个工程，建议申请独立 KEY。',
  rejected: '上次申请未通过。按驳回原因修改数据范围或用途后重新申请。',
  expired: 'KEY 已过期，应用取数会被拒绝；重新申请或续期后才能继续使用。',
  revoked: 'KEY 已被管理员吊销；如仍需使用，请重新申请。',
  unknown: '暂时无法确认授权状态；这不代表已授权，也不代表连不上数据服务。',
} as const satisfies Partial<Record<AppKeyState, string>>;

/** The key that the app's manifest names itself. */
export function localKeyId(status: DataKeyStatus, app: AppListItem): string {
  // The status has precedence over the list item. The item's id counts only if its source is the
  // app itself, so a key taken from elsewhere isn't presented as the app's own.
  return status.localKeyId || (app.dataKeySource === 'app' && app.dataKeyId) || '';
}

/** Of several warnings the one that says most about why nobody knows. */
export function unknownCause({ warnings }: DataKeyStatus): AppKeyWarning | undefined {
  // The first pass looks through all warnings for a code with its own words before any plain
  // message is accepted. With gateway_http_502 first and market_unreachable second, the second is
  // chosen.
  return warnings.find(({ code }) => Object.hasOwn(UNKNOWN_DESC, code)) ?? warnings.find(({ message }) => message);
}

/**
 * The order of the actions matters: identitySection draws the one at index 0 as the primary
 * button. For an inherited key, applying for a separate one therefore precedes copying.
 */
export function keyState(status: DataKeyStatus, app: AppListItem): KeyStateView {
  const keyId = status.key?.keyId || '';
  const value = keyId || NO_KEY;
  switch (status.status) {
    case 'none':
      return { chip: '未取得', tone: 'plain', value: NO_KEY, actions: [apply('申请数据授权')] };
    case 'pending': {
      const actions: KeyAction[] = [
        { act: 'pending', label: '查看申请' },
        { act: 'refresh', label: '刷新状态' },
      ];
      return { chip: '待审批', tone: 'warn', value: '待审批', actions };
    }
    case 'approved':
      return { chip: '已授权', tone: 'ok', value, actions: [COPY] };
    case 'inherited':
      return { chip: '继承工程 KEY', tone: 'warn', value, actions: [apply('申请独立 KEY'), COPY] };
    case 'rejected':
      return {
        chip: '已驳回',
        tone: 'bad',
        value: NO_KEY,
        actions: [apply('重新申请'), { act: 'reason', label: '查看原因' }],
      };
    case 'expired':
      return { chip: '已过期', tone: 'bad', value, actions: [apply('重新申请')] };
    case 'revoked':
      return { chip: '已吊销', tone: 'bad', value, actions: [apply('重新申请')] };
    default:
      // This branch also catches a state that the switch doesn't list, so an unfamiliar answer is
      // shown as unconfirmed and not as granted. An id in the status is preferred to the one in
      // the manifest.
      return unknownState(status, keyId || localKeyId(status, app));
  }
}

/** Whatever the app names as its key, nobody has confirmed it. */
function unknownState(status: DataKeyStatus, keyId: string): KeyStateView {
  const needsRight = unknownCause(status)?.code === 'developer_required';
  // Retrying can't help until the account has the developer right, so the way to the market comes
  // first and retry second.
  const actions: KeyAction[] = needsRight ? [{ act: 'market', label: '去应用市场' }, RETRY] : [RETRY];
  if (keyId) {
    // The id is still displayed when the right is missing, but without a copy action. Otherwise
    // the actions are retry, then copy.
    const more = needsRight ? [] : [COPY];
    return { chip: '本机已配置 · 授权状态待确认', tone: 'warn', value: keyId, actions: [...actions, ...more] };
  }
  if (needsRight) return { chip: '缺少开发者权限', tone: 'warn', value: NO_KEY, actions };
  return { chip: '状态未知', tone: 'plain', value: '状态未知', actions };
}

/** What the key's state means, in a sentence. */
export function keyDesc(status: DataKeyStatus): string {
  const { status: state, request } = status;
  if (state === 'unknown') {
    const { code = '', message } = unknownCause(status) ?? {};
    // Own words for the code come first, then the warning's message, then the general sentence. A
    // code such as gateway_http_502 has no entry here, so the message that came with it is shown.
    return UNKNOWN_DESC[code] || message || KEY_DESC.unknown;
  }
  // Pending is the one state that goes on past this line. A state without an entry gets the
  // sentence for unknown.
  if (state !== 'pending') return KEY_DESC[state] ?? KEY_DESC.unknown;
  const at = request?.createdAt ? `（${fmtTime(request.createdAt)}）` : '';
  return `申请单 ${request?.id || 'req_…'} 已提交${at}，通常 1 个工作日内处理；批准后 keyId 自动写入 app.json。`;
}
