import type { ConnectorHealth } from '#contracts/connector-health';
import { store } from '#kit';
import { redrawParts } from '../client/index.ts';
import type { CatalogViews } from '../data/station/catalog.ts';

export const SCALES = [
  { id: 'REAL', label: '现场接入' },
  { id: 'S', label: 'S 演示' },
  { id: 'M', label: 'M 工程' },
  { id: 'L', label: 'L 线网' },
] as const;

export const TABS = [
  { id: 'overview', label: '总览' },
  { id: 'systems', label: '系统与设备' },
  { id: 'matrix', label: '覆盖矩阵' },
  { id: 'timeline', label: '接入时间轴' },
  { id: 'connectors', label: '连接器健康' },
] as const;

export type CatalogTab = (typeof TABS)[number]['id'];

/** Why nothing could be loaded, and what the user can do about it. */
export interface CatalogNotice {
  title: string;
  message: string;
  hint: string;
  action: 'login' | 'refresh' | null;
}

/** One record for the life of the page. The views are those of the last load that succeeded. */
export interface CatalogPageState extends Partial<CatalogViews> {
  /** Which simulated network is shown, or `REAL`. */
  scale: string;
  tab: CatalogTab;
  /** Systems whose device types are unfolded. */
  expanded: Set<string>;
  onlyMissing: boolean;
  /** The web client's frame leads neither to the user's data nor to settings: both need the desktop client. */
  inBrowser: boolean;
  /** A data service is configured. */
  envConfigured: boolean;
  conn?: ConnectorHealth;
  connLoaded: boolean;
  connection: { state: 'loading' | 'ok' | 'err'; text: string };
  subline: string;
  notice: CatalogNotice | null;
  /** The workbench of those who approve requests; empty until it is known. */
  adminUrl: string;
}

export const SCALE_KEY = 'catalog.scale';
const storedScale = store.get(SCALE_KEY);

export const state: CatalogPageState = {
  scale: SCALES.find(({ id }) => id === storedScale)?.id ?? 'M',
  tab: 'overview',
  expanded: new Set(),
  onlyMissing: false,
  inBrowser: false,
  envConfigured: false,
  connLoaded: false,
  connection: { state: 'loading', text: '连接中…' },
  subline: '正在加载…',
  notice: null,
  adminUrl: '',
};

export function change(part: Partial<CatalogPageState> = {}): void {
  Object.assign(state, part);
  redrawParts();
}
