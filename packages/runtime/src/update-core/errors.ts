import { isRecord, textOf } from '#common';
import type { UpdateErrorKind } from '#contracts/updates';

export interface Problem {
  kind: UpdateErrorKind;
  message: string;
}

export const parseProblem = (message: string): Problem => ({ kind: 'parse', message });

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
  const text = Object.hasOwn(TEXTS, kind) ? TEXTS[kind] : TEXTS.unknown;
  return detail ? `${text}：${detail}` : text;
}

/** The first pattern that fits decides. `UND_ERR_SOCKET` is the platform's name for a line that broke. */
const PATTERNS: [RegExp, UpdateErrorKind][] = [
  [/timeout|ETIMEDOUT|aborted/i, 'timeout'],
  [/ENOTFOUND|EAI_AGAIN|getaddrinfo/i, 'dns'],
  [/CERT|TLS|SSL|self[- ]signed/i, 'tls'],
  [/ECONNREFUSED|ECONNRESET|ENETUNREACH|EHOSTUNREACH|EPIPE|UND_ERR_SOCKET/i, 'connect'],
  [/ENOSPC/i, 'disk'],
  [/EACCES|EPERM/i, 'permission'],
];

/** Which kind of failure an error tells of, by its code (or that of its cause), name, message and HTTP status. */
export function classifyNetworkError(error: unknown): UpdateErrorKind {
  const fault = isRecord(error) ? error : { message: error };
  const cause = isRecord(fault.cause) ? fault.cause : {};
  if (/^(Timeout|Abort)Error$/.test(textOf(fault.name))) return 'timeout';
  const words = [fault.code ?? cause.code, fault.message, cause.message].map(textOf).join(' ');
  return PATTERNS.find(([pattern]) => pattern.test(words))?.[1] ?? (fault.status ? 'http' : 'unknown');
}
