import type { DataKeyStatus } from '#contracts/app-keys';
import { latest } from '#kit';
import { dataKeyStatus, writeKeyBack } from '../../data/apps/app-keys.ts';
import { type Config, say } from './records.ts';

const newest = latest();

/** Reads how the app stands with its key. An approved one is put into the manifest on the way. */
export async function loadData(config: Config): Promise<void> {
  const signal = newest();
  const reply = await dataKeyStatus(config.app.name, { signal });
  if (signal.aborted) return;
  const status = reply.ok && reply.data ? reply.data : unconfirmed(config, reply.status);
  config.status = status;
  if (status.status === 'approved' && !status.written && !config.writeBack.tried) await writeBack(config, status);
  if (config.view === 'pending' && status.request?.status !== 'pending') config.go('config');
  config.redraw();
}

/** Without the gateway's word nothing counts as granted. */
function unconfirmed({ app }: Config, httpStatus: number): DataKeyStatus {
  const message = httpStatus
    ? `本机网关返回异常（HTTP ${httpStatus}），暂时无法确认授权状态。`
    : '无法连接本机网关，暂时无法确认授权状态。';
  return {
    appId: app.appId,
    status: 'unknown',
    envId: '',
    localKeyId: null,
    centerBase: '',
    checkedAt: '',
    key: null,
    request: null,
    requests: [],
    written: false,
    warnings: [{ code: httpStatus ? `gateway_http_${httpStatus}` : 'gateway_unreachable', message }],
  };
}

async function writeBack(config: Config, status: DataKeyStatus): Promise<void> {
  config.writeBack.tried = true;
  const { ok, data, message } = await writeKeyBack(config.app.name);
  const isWritten = ok && data?.written === true;
  status.written = isWritten || (ok && data?.reason === 'already');
  if (isWritten) {
    config.writeBack.notice = '已写入 app.json，重新打包发布后生效。';
    config.onChanged?.();
  } else if (!status.written) {
    const why = ok ? `keyId 已批准，但还没有写入 app.json（${data?.reason}）。` : message;
    config.writeBack.notice = why || '写入 app.json 失败，请稍后重试。';
  }
}

/** Looks again because the user wants to know, and says what came of it. */
export async function refreshData(config: Config): Promise<void> {
  const waits = config.view === 'pending';
  say(config, '正在刷新授权状态…');
  await loadData(config);
  const { status, request } = config.status ?? {};
  // An app may have a key already: whoever waits wants to know of the request.
  switch ((waits && request?.status) || status) {
    case 'pending':
      return say(config, '仍在审批中，管理员通常 1 个工作日内处理。', 'warn');
    case 'approved':
      return say(config, '已批准，keyId 已出现。', 'ok');
    case 'rejected':
      return say(config, '申请被驳回，请按原因修改后重新申请。', 'bad');
    default:
      return say(config, '状态已刷新。');
  }
}
