import type { AppKeyRequest, DataKeyStatus } from '#contracts/app-keys';
import type { AppListItem } from '#contracts/apps';
import type { CatalogNode } from '#contracts/catalog-views';
import type { Tone } from '#kit';
import type { ClientAccount } from '../publish/session.ts';

/** One kind of data of one type of device. */
export interface PermissionRow {
  id: string;
  /** `*`, like the device type: any. */
  system: string;
  deviceType: string;
  domain: string;
  access: 'read' | 'write';
  /** What the declaration narrows the data down to. */
  lines: string[];
  stations: string[];
  /** From the app's manifest, an earlier request, or the catalogue. */
  source: 'declared' | 'request' | 'catalog';
}

export interface WantedRow extends PermissionRow {
  checked: boolean;
  /** It has been granted already, and is asked for again with the rest. */
  locked: boolean;
}

export type PurposeId = 'watch' | 'inspect' | 'analyze' | 'control';

/** Where a form says what is wrong. */
export type Slot = 'scopes' | 'preset' | 'writeAck' | 'catalog' | 'form';

/** The request that the developer puts together. It goes when its view is left. */
export interface Wish {
  rows: WantedRow[];
  /** What the manifest doesn't declare. */
  extra: WantedRow[];
  preset: PurposeId;
  writeAck: boolean;
  contact: string;
  errors: Partial<Record<Slot, string>>;
  picker: { open: boolean; system: string; deviceType: string; domain: string };
}

export type ConfigView = 'config' | 'apply' | 'pending';

export interface ConfigOptions {
  account?: ClientAccount;
  /** The app's manifest has changed. */
  onChanged?: () => unknown;
}

/** What the drawer knows of the app that it was opened for. The next opening begins with nothing. */
export interface Config extends ConfigOptions {
  app: AppListItem;
  view: ConfigView;
  /** Undefined until the first answer. */
  status?: DataKeyStatus;
  wish?: Wish;
  catalog?: { nodes: CatalogNode[]; fault: string };
  /** What was sent last, until the market tells of it. */
  sent?: AppKeyRequest;
  /** Whether an approved key's id was put into the manifest is tried once an opening. */
  writeBack: { tried: boolean; notice: string };
  /** The user is asked whether to take the request back. */
  withdrawing: boolean;
  message: { text: string; tone: Tone };
  redraw(): void;
  /** Shows another view, from its beginning. */
  go(view: ConfigView): void;
}

export function say(config: Config, text: string, tone: Tone = 'plain'): void {
  config.message = { text, tone };
  config.redraw();
}
