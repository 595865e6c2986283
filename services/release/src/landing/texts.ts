/** What a release needs that names no requirements of its own. */
export const DEFAULT_REQUIREMENTS = {
  os: 'Windows 10 1809+ / Windows 11（x64）',
  disk: '1.2 GB 可用空间',
  ram: '8 GB 及以上',
};

export const FEATURES = [
  {
    no: '01',
    title: '统一接入',
    lead: '把各业务系统的接口标准化成「能力」',
    body: '连接器是数据进入平台的唯一出口：协议适配、语义映射、目录登记、健康与版本都在这里完成。切真实端点只改配置，不改业务代码。',
  },
  {
    no: '02',
    title: '数据资产目录',
    lead: '系统 × 设备 × 数据域，一眼看清接了什么',
    body: '按线路 / 车站 / 设备逐级展开，标出接入状态与缺口；授权按目录节点发放，应用只拿得到被授权的那一部分数据。',
  },
  {
    no: '03',
    title: '应用与客户端交付',
    lead: '开发、评审、发布，全程留痕',
    body: '应用市场管版本与五关审核，客户端按开发版 / 评审版 / 发布版三态发布；现场可升级、可回滚，评审记录与哈希可复核。',
  },
];

export function formatBytes(size: unknown): string {
  const bytes = Number(size) || 0;
  if (bytes >= 1024 ** 3) return `${(bytes / 1024 ** 3).toFixed(2)} GB`;
  if (bytes >= 1024 ** 2) return `${(bytes / 1024 ** 2).toFixed(1)} MB`;
  return bytes >= 1024 ? `${(bytes / 1024).toFixed(0)} KB` : `${bytes} B`;
}

/** The local day of an ISO time; a text that is none stays as it is. */
export function formatDate(time: string | null | undefined): string {
  if (!time) return '—';
  const at = new Date(time);
  if (Number.isNaN(at.getTime())) return time;
  const two = (value: number) => String(value).padStart(2, '0');
  return `${at.getFullYear()}-${two(at.getMonth() + 1)}-${two(at.getDate())}`;
}
