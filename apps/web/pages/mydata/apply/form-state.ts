import type { AppListItem } from '#contracts/apps';
import { redrawParts } from '../../client/index.ts';
import type { AppAsset } from '../records.ts';
import { type MyDataState, state } from '../state.ts';
import { type CatalogAsset, catalogAssets, isWriteAsset } from './assets.ts';

/** Where it is said what is wrong. */
export type Line = 'target' | 'assets' | 'purpose' | 'days' | 'contact' | 'write' | 'form';

const EMPTY = { purpose: '', days: '30', writePurpose: '', pickFilter: '', needWrite: false };

/** What stands in the form. It outlives every redraw and refresh. */
export const applyForm = {
  ...EMPTY,
  /** `user`, or `app:` and the app's folder. */
  target: 'user',
  contact: '',
  selected: new Set<string>(),
  faults: {} as Partial<Record<Line, string>>,
  busy: false,
};

/** Who asks and how to reach them stays for the next request. */
export function resetForm(): void {
  Object.assign(applyForm, EMPTY, { faults: {} });
  applyForm.selected.clear();
  redrawParts();
}

export function targetApp(): AppListItem | undefined {
  return state.apps.find(({ name }) => applyForm.target === `app:${name}`);
}

/** What the chosen app's own key opens now. The next one opens that as well, and takes its place. */
export function openedAssets(): AppAsset[] {
  const { assets = [] } = state.appData.get(targetApp()?.name ?? '') ?? {};
  return assets.filter(({ status, sourceText }) => status === 'active' && !sourceText);
}

let known: { catalog?: MyDataState['catalog']; assets: CatalogAsset[] } = { assets: [] };

/** Made once for each reading of the catalogue: there can be thousands. */
export function offeredAssets(): CatalogAsset[] {
  if (known.catalog !== state.catalog) known = { catalog: state.catalog, assets: catalogAssets(state.catalog) };
  return known.assets;
}

export function selectedAssets(): CatalogAsset[] {
  return offeredAssets().filter(({ id }) => applyForm.selected.has(id));
}

export function mustWrite(): boolean {
  return selectedAssets().some(isWriteAsset);
}

export function select(id: string, isSelected: boolean): void {
  if (isSelected) applyForm.selected.add(id);
  else applyForm.selected.delete(id);
  if (mustWrite()) applyForm.needWrite = true;
  applyForm.faults = {};
  redrawParts();
}

/** Takes over what was typed; what was wrong with it may be right now. */
export function edit(part: Partial<typeof applyForm>, line?: Line): void {
  Object.assign(applyForm, part);
  if (line) delete applyForm.faults[line];
  redrawParts();
}
