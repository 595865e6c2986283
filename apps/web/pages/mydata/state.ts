import type { AppListItem } from '#contracts/apps';
import type { CatalogNode } from '#contracts/catalog-views';
import type { DataRequest } from '#contracts/data-service';
import type { AppData, AppWarning, RequestRow } from './records.ts';

export const TABS = [
  { id: 'assets', label: '已授权资产' },
  { id: 'apply', label: '申请' },
  { id: 'requests', label: '我的申请' },
] as const;

export type MyDataTab = (typeof TABS)[number]['id'];

export interface MyDataState {
  tab: MyDataTab;
  /** `known`: the gateway has said who is signed in, if anybody. */
  account: { known: boolean; loggedIn: boolean; name: string; email: string };
  /** Which services nobody has set up, as far as the gateway has said. */
  missing: { market: boolean; data: boolean };
  /** The one changed last first. */
  apps: AppListItem[];
  /** What the market says of each app's data, by the app's folder. */
  appData: Map<string, AppData>;
  /** Sent from this page, and not in the services' lists yet. */
  localRequests: RequestRow[];
  userRequests: DataRequest[];
  userError: string;
  /** Absent until it has been read. */
  catalog?: CatalogNode[];
  catalogError: string;
  loadingAssets: boolean;
  loadingRequests: boolean;
  /** The request that was sent last. */
  newReqId: string;
  /** Systems of which all assets are shown. */
  assetExpanded: Set<string>;
}

export const state: MyDataState = {
  tab: 'assets',
  account: { known: false, loggedIn: false, name: '', email: '' },
  missing: { market: false, data: false },
  apps: [],
  appData: new Map(),
  localRequests: [],
  userRequests: [],
  userError: '',
  catalogError: '',
  loadingAssets: true,
  loadingRequests: true,
  newReqId: '',
  assetExpanded: new Set(),
};

export function appWarnings(): AppWarning[] {
  return [...state.appData.values()].flatMap(({ warnings }) => warnings);
}
