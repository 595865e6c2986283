import { asRecord } from '#common';
import type { ClientRelease, ReleaseStatus, ReviewGate } from '#contracts/releases';
import { baseVersion } from './ledger/versions.ts';

/**
 * The road of a client build: `X.Y.Z-dev.N` is uploaded, `X.Y.Z-rc.N` is reviewed, `X.Y.Z` is published. What may happen
 * to a build at each stage is decided here; nothing is read or written.
 */
export type Stage = 'dev' | 'review' | 'published' | 'unknown';

const LABELS: Record<ReleaseStatus, string> = {
  dev: '开发版',
  review: '评审版',
  published: '发布版',
  offline: '已下架',
};

export const STATUSES = Object.keys(LABELS) as ReleaseStatus[];

export function stageLabel(status: string): string {
  return Object.hasOwn(LABELS, status) ? LABELS[status as ReleaseStatus] : status;
}

export const GATES: readonly ReviewGate[] = [
  { id: 'install', title: '安装 / 升级', desc: '干净机安装、卸载、覆盖升级；无残留进程、无端口占用裸崩' },
  { id: 'security', title: '安全', desc: '签名与 sha256 核对；无明文口令/密钥；CSP 与本地服务鉴权未被放宽' },
  {
    id: 'function',
    title: '功能回归',
    desc: '冒烟 9/9、集成 26/26、授权 57/57、能力 19/19、审计 8/8、市场 23/23 不回退',
  },
  { id: 'ux', title: '界面与文案', desc: '首启向导、错误提示、主题配色（主色 #00B3A4）、关于页版本一致' },
  { id: 'docs', title: '文档与回滚', desc: '版本说明、回滚步骤、校验值、已知问题四件齐全' },
];

export const GATE_IDS = GATES.map(({ id }) => id);

export const isDevVersion = (version: string) => /^\d+\.\d+\.\d+-dev\.\d+$/.test(version);
export const isRcVersion = (version: string) => /^\d+\.\d+\.\d+-rc\.\d+$/.test(version);
export const isReleaseVersion = (version: string) => /^\d+\.\d+\.\d+$/.test(version);

/** Looks at the end alone: `1.2.3-hotfix-dev.4` is a development build, too. */
export function stageOf(version: string): Stage {
  if (/-dev\.\d+$/.test(version)) return 'dev';
  if (/-rc\.\d+$/.test(version)) return 'review';
  return isReleaseVersion(version) ? 'published' : 'unknown';
}

type Known = readonly Pick<ClientRelease, 'version' | 'base' | 'platform' | 'status'>[];

/** Whether any platform has this line published: its number is then taken. */
export function lineReleased(base: string, releases: Known): boolean {
  return releases.some((one) => one.base === base && one.status === 'published');
}

/** The next free number of a line, such as `1.2.0-rc.3`. */
export function nextVersionFor(base: string, releases: Known, kind: 'rc' | 'dev'): string {
  const prefix = `${base}-${kind}.`;
  const taken = releases
    .filter(({ version }) => version.startsWith(prefix) && /^\d+$/.test(version.slice(prefix.length)))
    .map(({ version }) => Number(version.slice(prefix.length)));
  return `${prefix}${Math.max(0, ...taken) + 1}`;
}

/** Why a step can't be taken. A validator gives all reasons, and none when it can. */
export interface Objection {
  code: string;
  message: string;
}

export function validateUpload(upload: { version: string; platform?: string; releases: Known }): Objection[] {
  const { version, platform, releases } = upload;
  const base = baseVersion(version);
  const known = releases.find((one) => one.version === version);
  return objections([
    [stageOf(version) !== 'dev', 'version_not_dev', `上传的必须是开发版，版本号形如 0.5.0-dev.1（收到 ${version}）`],
    [
      lineReleased(base, releases),
      'line_already_released',
      `${base} 已经发布过；修复请升版本线（例如 ${nextLine(base)}-dev.1）`,
    ],
    [
      known !== undefined && known.status !== 'dev',
      'version_locked',
      `${version} 已进入${stageLabel(known?.status ?? '')}，不能再覆盖`,
    ],
    [
      Boolean(platform && known && known.platform !== platform),
      'platform_mismatch',
      `${version} 已登记平台 ${known?.platform}`,
    ],
  ]);
}

function nextLine(base: string): string {
  const [major, minor, patch] = base.split('.');
  return `${major}.${minor}.${Number(patch) + 1}`;
}

export function validateSubmit(record: Partial<ClientRelease> | null | undefined): Objection[] {
  if (!record) return [{ code: 'not_found', message: '版本不存在' }];
  const { status, notes, changelog, build } = record;
  if (status !== 'dev') return [{ code: 'bad_state', message: `当前状态 ${status}，只有开发版可以提交评审` }];
  return objections([
    [!notes?.trim(), 'notes_required', '提交评审前必须填写版本说明（这一版改了什么）'],
    [!Array.isArray(changelog) || changelog.length === 0, 'changelog_required', '至少写一条变更记录'],
    [!build?.commit, 'build_required', '缺少构建信息（git commit）'],
  ]);
}

/** Asked of a line before another build of it goes to the reviewers. */
export function validateLine(line: string, releases: Known): Objection[] {
  return objections([
    [releases.some(({ version }) => version === line), 'target_exists', `正式版 ${line} 已存在，不能重复提交`],
    [lineReleased(line, releases), 'line_already_released', `${line} 已发布，修复请升版本线`],
  ]);
}

export interface Approval {
  rec: Partial<ClientRelease> | null | undefined;
  /** What the reviewer says of each gate, by its id. */
  gates?: Record<string, unknown>;
  reviewer?: string;
  releases: Known;
}

export function validateApprove({ rec, gates, reviewer, releases }: Approval): Objection[] {
  if (!rec) return [{ code: 'not_found', message: '版本不存在' }];
  if (rec.status !== 'review') {
    return [{ code: 'bad_state', message: `当前状态 ${rec.status}，只有评审版可以通过` }];
  }
  const line = rec.base ?? baseVersion(rec.version ?? '');
  return objections([
    [!reviewer?.trim(), 'reviewer_required', '评审人必须署名'],
    ...GATES.map(({ id, title }, index): Case => {
      const passed = asRecord(asRecord(gates)[id]).pass === true;
      return [!passed, 'gate_not_passed', `第 ${index + 1} 关「${title}」未通过`];
    }),
    [releases.some(({ version }) => version === line), 'target_exists', `正式版 ${line} 已存在，不能重复发布`],
    ...overwritten(rec),
  ]);
}

/** Clients would fetch the newer bytes and refuse them, for they have another digest than the one that was signed. */
export function validateObject(record: Partial<ClientRelease>): Objection[] {
  return objections(overwritten(record));
}

function overwritten({ version, overwrittenBy }: Partial<ClientRelease>): Case[] {
  const message = `${version} 的安装包在对象存储里已被 ${overwrittenBy} 覆盖，不能发布；请评审新的构建`;
  return [[Boolean(overwrittenBy), 'installer_overwritten', message]];
}

type Case = [applies: boolean, code: string, message: string];

function objections(cases: Case[]): Objection[] {
  return cases.filter(([applies]) => applies).map(([, code, message]) => ({ code, message }));
}
