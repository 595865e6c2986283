/*
 * Turns the market's codes into the words its pages show. The tables are plain objects from code
 * to label, read through `textOf` or the small helpers that fix a table and, where needed, a
 * fallback. Since an unknown code comes back unchanged, a gap in a table shows up on the page as a
 * raw code and not as an error.
 */
import type { TagColor } from '#contracts/market-catalog';
import type { MarketRole, ServiceKey, ServiceRights } from '#contracts/market-people';

// How the market's pages name the codes of the market. A code that stands in no table is shown as it is.

/** The label of a code, else the code itself, else `fallback`. */
export function textOf(
  table: Readonly<Record<string, string>>,
  code: string | null | undefined,
  fallback = '—',
): string {
  // An empty string counts as no code, just like null.
  if (!code) return fallback;
  // Own keys only: a code such as `constructor` would otherwise find what every object inherits,
  // and return something that is no label.
  return Object.hasOwn(table, code) ? table[code]! : code;
}

/**
 * Same four codes as in the next table, but worded differently: `published` is 已上架 here and 已发布
 * there.
 */
export const STATUS_LABEL = { published: '已上架', review: '待审核', dev: '开发版', offline: '已下架' };
export const VERSION_STATUS_LABEL = { published: '已发布', review: '送审中', dev: '开发版', offline: '已下架' };
/**
 * Typed by role, so a role added to the contract won't compile until it has a label.
 */
export const ROLE_LABEL: Record<MarketRole, string> = { ops: '运维', admin: '管理员', user: '用户' };
export const SERVICE_LABEL: Record<ServiceKey, string> = {
  market: '应用市场',
  env: '环境管理',
  data: '数据资产',
  release: '发布台',
};
/**
 * One table for the values of all services together; a value that several services share has one
 * wording.
 */
export const SERVICE_VALUE_LABEL: Record<ServiceRights[ServiceKey], string> = {
  none: '无',
  user: '使用者',
  developer: '开发者',
  reviewer: '审核员',
  admin: '管理',
  viewer: '只读',
};
export const KEY_KIND_LABEL = { app: '应用', system: '系统', dev: '开发' };
export const KEY_STATUS_LABEL = { active: '生效', revoked: '已吊销', expired: '已过期' };
/**
 * `approved` reads 已通过 here and 已批准 in the next table, which has no `withdrawn` and would show
 * that code as it is.
 */
export const REQUEST_STATUS_LABEL = { pending: '待审批', approved: '已通过', rejected: '已驳回', withdrawn: '已撤回' };
export const APPLY_STATUS_LABEL = { pending: '待审批', approved: '已批准', rejected: '已驳回' };
export const REVIEW_ACTION_LABEL = { approve: '通过', reject: '驳回', offline: '下架', submit: '送审' };

export const SYSTEM_NAME = {
  BAS: 'BAS 环境与设备监控',
  FAS: 'FAS 火灾报警',
  PSCADA: 'PSCADA 电力监控',
  'BAS-A': 'BAS 车站',
  PSI: 'PSI 乘客信息',
  AFC: 'AFC 自动售检票',
  CCT: 'CCTV 视频监控',
};
/**
 * Codes are matched by exact case, hence both `pump` and `PUMP`; `Pump` would be shown
 * untranslated.
 */
export const DEVICE_TYPE_NAME = {
  pump: '潜污泵',
  PUMP: '潜污泵',
  crane: '行车',
  camera: '摄像机',
  elevator: '电梯',
  escalator: '自动扶梯',
  fan: '风机',
  valve: '阀门',
};
/**
 * Several codes share a label, such as `operationStatus` and `operation`, so a label can't be
 * turned back into its code. The star is an entry here because `scopeText` looks up each domain,
 * while it handles the star for system and device type itself.
 */
export const DOMAIN_NAME = {
  deviceCatalog: '设备台账',
  realtimeProperties: '实时点位',
  operationStatus: '运维状态',
  controlCommand: '控制下发',
  runStatus: '运行状态',
  level: '水位/液位',
  current: '电流/负载',
  fault: '故障与告警',
  operation: '运维状态',
  attributes: '设备特性',
  control: '控制下发',
  '*': '全部数据域',
};

/** What the journal records, in the order in which it is offered as a filter. */
export const ACTION_LABEL = {
  'admin.login': '管理员登录',
  'admin.logout': '管理员退出',
  'auth.login': '账号登录',
  'auth.password': '账号改密',
  'user.services': '服务权限变更',
  'user.password_reset': '重置账号密码',
  'dev.approve': '开发者批准',
  'dev.reject': '开发者驳回',
  'dev.status': '开发者停用 / 启用',
  'dev.quota': '开发者额度 / 环境',
  'dev.apply.approve': '开发者申请通过',
  'dev.apply.reject': '开发者申请驳回',
  'dev.apply.auto_close': '额度申请自动结单',
  'dev.apply.close': '额度申请人工结单',
  'user.approve': '使用者批准',
  'user.reject': '使用者驳回',
  'user.grants': '使用者授权变更',
  'user.status': '使用者停用 / 启用',
  'app.submit': '应用送审',
  'app.review': '应用审核',
  'app.offline': '应用下架',
  'app.release': '应用发布 / 回退',
  'app.trial': '体验版指针',
  'app.review_env.rebuild': '审核环境重建',
  'app.catalog.update': '应用运营设置',
  'catalog.category.create': '新增分类',
  'catalog.category.update': '编辑分类',
  'catalog.category.delete': '删除分类',
  'catalog.tag.create': '新增标签',
  'catalog.tag.update': '编辑标签',
  'catalog.tag.delete': '删除标签',
  'catalog.featured.update': '推荐位更新',
  'catalog.announcement.update': '公告更新',
};

export const actionLabel = (action: string) => textOf(ACTION_LABEL, action);
/**
 * The fallback stands in only for a missing role; an unknown one is still shown as its code.
 */
export const roleLabel = (role: string | null | undefined) => textOf(ROLE_LABEL, role, '用户');
export const keyKindLabel = (kind: string | null | undefined) => textOf(KEY_KIND_LABEL, kind, '应用');

/** A tag's colour as a tone of the page. */
export const TAG_TONE: Record<TagColor, string> = {
  teal: 'accent',
  blue: 'info',
  green: 'green',
  amber: 'warn',
  violet: 'violet',
  gray: 'plain',
};
