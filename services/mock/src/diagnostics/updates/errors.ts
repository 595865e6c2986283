/*
 * Sorts failures into kinds and gives each kind its Chinese text for display. Transport errors are
 * classified by searching their wording, and the resulting kind is the key into the text table.
 */
import type { UpdateErrorKind } from '#contracts/diagnostics';

const TEXTS: Record<UpdateErrorKind, string> = {
  dns: '无法解析更新服务域名（DNS）',
  timeout: '连接更新服务超时',
  tls: '更新服务证书校验失败（TLS）',
  connect: '无法连接更新服务',
  http: '更新服务返回异常（HTTP）',
  parse: '更新源返回的数据不完整',
  disk: '磁盘空间不足或更新目录不可写',
  permission: '没有权限写入更新目录',
  signature: '安装包签名校验失败',
  sha256: '安装包校验失败（sha256 不符）',
  size: '安装包大小不符（可能未下载完整）',
  install: '安装程序执行失败',
  health: '新版本启动失败，已回滚',
  busy: '任务运行中，暂不重启',
  no_trust_root: '缺少签名信任根，仅支持手动下载',
  offline: '当前离线，无法检查更新',
  unknown: '检查更新失败',
};

export function describeUpdateError(kind: UpdateErrorKind, detail = ''): string {
  // The fallback serves a kind that arrives at run time without an entry in the table.
  const text = TEXTS[kind] ?? TEXTS.unknown;
  return detail ? `${text}：${detail}` : text;
}

/** The first pattern that fits decides. */
const NETWORK_ERRORS: [RegExp, UpdateErrorKind][] = [
  [/timeout|ETIMEDOUT|aborted/i, 'timeout'],
  [/ENOTFOUND|EAI_AGAIN|getaddrinfo/i, 'dns'],
  [/CERT|TLS|SSL|self[- ]signed/i, 'tls'],
  [/ECONNREFUSED|ECONNRESET|ENETUNREACH|EHOSTUNREACH|EPIPE/i, 'connect'],
  [/ENOSPC/i, 'disk'],
  [/EACCES|EPERM/i, 'permission'],
];

/** Which kind of failure a transport's code and words tell of. */
export function classifyNetworkError(text: string): UpdateErrorKind {
  // `TLS handshake timeout` fits two patterns and becomes `timeout`, which stands first. Text that
  // fits none is `unknown`, which the check does not count as a network failure.
  return NETWORK_ERRORS.find(([pattern]) => pattern.test(text))?.[1] ?? 'unknown';
}
