/*
 * Gathers the verdicts on one version into a list of `GateCheck`s. Each check reads the version's
 * record, and some also use the catalogues or the stored package; a verdict goes into `ok` as
 * true, false or null, with a text for the reviewer in `detail`. Nothing here decides on
 * publishing: `summarize` in summary.ts weighs the list by the ids given here, so an id changed in
 * one place must change in `HARD_GATES` too.
 */
import fs from 'node:fs';
import { asList, textOf } from '#common';
import type { GateCheck, VersionMeta } from '#contracts/market-apps';
import { backendCheck } from './backend.ts';
import { approvedCapabilities, type Catalogues, dataScopesOf } from './catalogues.ts';
import { connectorCheck } from './connector.ts';
import { structureCheck } from './cs-structure.ts';
import { covers, normalizeScopes } from './scopes.ts';

interface GateOptions {
  /** Whether an app's own back end is asked. */
  probe?: boolean;
  /** Whether this market can sign packages. */
  canSign?: boolean;
  /** The stored package. */
  artifactFile?: string;
}

/** All that a machine can say of a version, in the order in which reviewers read it. It never fails. */
export async function runGates(
  catalogues: Catalogues,
  meta: VersionMeta,
  { probe = true, canSign = false, artifactFile = '' }: GateOptions = {},
): Promise<GateCheck[]> {
  // A record without a kind counts as an app. Structure is checked only for apps whose manifest
  // type is `cs`, so a connector never gets both extra checks.
  const kind = meta.kind || 'app';
  const isServed = kind === 'app' && meta.manifest?.type === 'cs';
  // The awaits in this list run one after another, and the spreads let a check add no entry, one
  // or two without disturbing the order.
  return [
    capabilityCheck(catalogues, meta),
    ...(await dataScopeChecks(catalogues, meta)),
    signatureCheck(meta, canSign, artifactFile),
    contentCheck(meta),
    await backendCheck(meta, probe),
    ...(isServed ? [await structureCheck(meta, artifactFile)] : []),
    ...(kind === 'connector' ? [await connectorCheck(catalogues, meta)] : []),
  ];
}

function capabilityCheck(catalogues: Catalogues, { manifest = {} }: VersionMeta): GateCheck {
  const gate = { id: 'capability_scope', name: '能力是否超范围' };
  const approved = approvedCapabilities(catalogues);
  // Null, not false: `summarize` counts only `ok === false` as failed, so a catalogue that is away
  // doesn't fail the version.
  if (!approved) return { ...gate, ok: null, detail: '能力目录不可用（跳过，需人工确认）' };
  const declared = asList(manifest.requestedCapabilities);
  const outside = declared.map(String).filter((id) => id !== '*' && !approved.has(id));
  if (outside.length > 0) return { ...gate, ok: false, detail: `未批准能力：${outside.join(', ')}` };
  return { ...gate, ok: true, detail: `声明 ${declared.length} 个，均在能力目录内` };
}

async function dataScopeChecks(catalogues: Catalogues, { appId, manifest = {} }: VersionMeta): Promise<GateCheck[]> {
  const gate = { id: 'data_scope', name: '数据范围是否被授权覆盖' };
  const { scopes, source, error } = await dataScopesOf(catalogues, appId);
  const declared = normalizeScopes(manifest.requestedScopes);
  // One grant must cover a need by itself. A need for `level` and `flow` stays uncovered when one
  // grant opens `level` and another `flow`.
  const uncovered = declared.filter((need) => !scopes.some((grant) => covers(grant, need)));
  // The order matters: an empty declaration leaves `uncovered` empty too, so it must be dealt with
  // before that test, or an app with no grants at all would pass.
  const found = (): Pick<GateCheck, 'ok' | 'detail'> => {
    if (declared.length === 0 && scopes.length > 0) return { ok: true, detail: '应用未声明数据范围，按授权表放行' };
    if (declared.length === 0) return { ok: false, detail: '应用既未声明数据范围，也没有数据授权（先走数据授权）' };
    if (uncovered.length === 0) return { ok: true, detail: `声明 ${declared.length} 组，全部在授权范围内` };
    const named = uncovered.map(({ system, deviceType, dataDomains }) => `${system}/${deviceType}[${dataDomains}]`);
    return { ok: false, detail: `超出授权：${named.join('；')}` };
  };
  // `grants_source` isn't in `HARD_GATES`, so this entry shows up among the failed checks but
  // doesn't block publishing by itself.
  const unreachable: GateCheck[] = error
    ? [{ id: 'grants_source', name: '授权台账可达', ok: false, detail: `授权台账不可达（${source}）：${error}` }]
    : [];
  return [{ ...gate, ...found() }, ...unreachable];
}

function signatureCheck(meta: VersionMeta, canSign: boolean, artifactFile: string): GateCheck {
  const gate = { id: 'signature', name: '签名完整性' };
  // published without its package, it would take the place of a version that works
  if (artifactFile && !fs.existsSync(artifactFile)) {
    return { ...gate, ok: false, detail: '制品文件不在了（可能被病毒扫描隔离）：请找回文件，或重新上传这个版本' };
  }
  const digest = `sha256 ${textOf(meta.sha256).slice(0, 16)}…`;
  // Judged by the record: `signatureMeta` writes these two together, `ed25519` with true and
  // `none` with false.
  if (meta.trusted === true && meta.signature === 'ed25519') {
    // For an uploader's signature the record names no signer, so there is no fingerprint to show.
    if (meta.signedBy !== 'market') return { ...gate, ok: true, detail: digest };
    const print = meta.signatureFingerprint ? `${meta.signatureFingerprint.slice(0, 8)}…` : '—';
    return { ...gate, ok: true, detail: `平台代签 · Ed25519 指纹 ${print} · ${digest}` };
  }
  // `canSign` changes only the advice; the check fails either way.
  const advice = canSign
    ? '这个版本还没有市场签名：重新上传一次即由平台自动代签（不是开发者任务）'
    : '未签名：部署侧未配置 MARKET_SIGN_KEY（平台无法代签）——这是运维配置，不是开发者任务';
  return { ...gate, ok: false, detail: advice };
}

/**
 * Found anywhere in a text and in either case. Without the `g` flag, `test` keeps no position
 * between calls, so the shared constant can be reused.
 */
const PLACEHOLDER = /TODO|TBD|xxx|占位|待填/i;

function contentCheck({ manifest = {} }: VersionMeta): GateCheck {
  const gate = { id: 'content', name: '内容合规' };
  const missing = ['name', 'description', 'author'].filter((field) => !textOf(manifest[field]));
  if (missing.length > 0) return { ...gate, ok: false, detail: `缺少字段：${missing.join(', ')}` };
  // Yields the offending text itself, the name before the description, for use in `detail`. The
  // author is only checked for presence.
  const unfinished = [manifest.name, manifest.description].map(textOf).find((text) => PLACEHOLDER.test(text));
  if (unfinished) return { ...gate, ok: false, detail: `含占位字样：${unfinished}` };
  return { ...gate, ok: true, detail: '名称/说明/作者齐全' };
}
