/*
 * Turns the untyped body of an environment request into a checked draft, and words the difference
 * between two drafts. Each field is normalised before its rule is checked, and the first rule that
 * fails throws a Refusal, so a draft that is returned has passed them all.
 */
import { cutUnits, isAbsent, numberOf, Refusal, textOf } from '#common';
import { ENV_REQUEST_ENV_TYPES, type EnvRequestDraft } from '#contracts/market-environments';

const SIZES = {
  cpu: { usual: 1, least: 1, most: 64, message: 'vCPU 需在 1–64 之间' },
  memMB: { usual: 512, least: 128, most: 65536, message: '内存需在 128–65536 MB 之间' },
  diskGB: { usual: 10, least: 1, most: 2000, message: '磁盘需在 1–2000 GB 之间' },
};
const SHORTEST_REASON = 6;

export function parseEnvRequestDraft(body: Record<string, unknown>): EnvRequestDraft {
  const name = cut(body.name, 60);
  const appId = textOf(body.appId);
  // The cast holds only after the check below: PROD becomes prod and is refused there, while an
  // empty type means test.
  const envType = (textOf(body.envType).toLowerCase() || 'test') as EnvRequestDraft['envType'];
  const reason = cut(textOf(body.reason) || body.purpose, 200);
  if (!name) throw new Refusal('name_required', '请填写环境名称');
  if (!appId) throw new Refusal('app_required', '请选择所属应用：算力必须挂在你的应用上');
  if (!ENV_REQUEST_ENV_TYPES.includes(envType)) {
    const message = '环境类型只能是 dev / test / staging；对外正式环境请到环境管理员后台创建';
    throw new Refusal('bad_env_type', message);
  }
  const size = { cpu: sizeIn(body, 'cpu'), memMB: sizeIn(body, 'memMB'), diskGB: sizeIn(body, 'diskGB') };
  // Spreading counts code points, so a character that takes two UTF-16 units counts once.
  if ([...reason].length < SHORTEST_REASON)
    throw new Refusal('reason_required', '请填写用途/申请理由（至少 6 个字），方便管理员判断');
  return { name, appId, envType, reason, ...size };
}

/** What a requester has changed between two rounds, for whoever decides about the second. */
export function describeChanges(before: EnvRequestDraft, after: EnvRequestDraft): string {
  // A size that an older request lacks shows as a dash.
  const size = ({ cpu, memMB, diskGB }: Partial<EnvRequestDraft>) =>
    `${cpu ?? '—'}C/${memMB ?? '—'}MB/${diskGB ?? '—'}G`;
  // Name, app and reason are merely listed as changed; type and size show both values.
  const changes = [
    before.name !== after.name && '名称',
    before.appId !== after.appId && '应用',
    before.envType !== after.envType && `类型 ${before.envType || '—'}→${after.envType}`,
    size(before) !== size(after) && `规格 ${size(before)} → ${size(after)}`,
    before.reason !== after.reason && '用途',
  ];
  return changes.filter(Boolean).join('、') || '未改字段，仅重新提交';
}

/** As the environment service will keep it: a text that was cut doesn't end in a blank. */
function cut(value: unknown, max: number): string {
  return cutUnits(textOf(value), max).trim();
}

function sizeIn(body: Record<string, unknown>, field: keyof typeof SIZES): number {
  const { usual, least, most, message } = SIZES[field];
  const size = isAbsent(body[field]) ? usual : numberOf(body[field]);
  // Negated so that NaN is refused too. The range is checked before rounding: 0.5 vCPU is refused
  // although it would round to 1, while 1.5 becomes 2.
  if (!(size >= least && size <= most)) throw new Refusal('bad_spec', message);
  return Math.round(size);
}
