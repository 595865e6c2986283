/*
 * Builds and checks the request for data that a developer fills in, and turns it into the form
 * that is sent. startWish sets up the rows from the declaration, an earlier refused request and
 * the current key; the form then changes that object in place, partly through addPicked.
 * validateApply should come before requestOf, which checks nothing itself. Both work on
 * selectedRows, so what was validated is also what gets sent.
 */
import type { KeyWish } from '#contracts/app-keys';
import { buildScopes } from '../../cards/data-words.ts';
import { declaredRows, grantedBeside, permissionRow, requestRows, rowStatus } from './permissions.ts';
import type { Config, PermissionRow, PurposeId, Slot, WantedRow, Wish } from './records.ts';

const DAYS = 365;

export const PURPOSE_PRESETS: readonly { id: PurposeId; label: string; about: string; text: string }[] = [
  {
    id: 'watch',
    label: '看设备状态',
    about: '值守、大屏、手机上查看当前状态与告警',
    text: '在值守或大屏上查看设备当前状态与告警，用于当班处置。',
  },
  {
    id: 'inspect',
    label: '做巡检 / 报表',
    about: '巡检记录、报告、导出给班组',
    text: '做巡检记录与报告，导出给班组复核和留档。',
  },
  {
    id: 'analyze',
    label: '对比分析',
    about: '按厂家/站点统计故障，做分析看板',
    text: '按厂家或站点统计与对比故障，用于分析和周会。',
  },
  {
    id: 'control',
    label: '控制设备',
    about: '启停设备（需要额外审批）',
    text: '在人工确认后控制设备启停，每次操作都写审计。',
  },
];

/** Begins with everything that the app declares, or after a refusal with what was asked for then. */
export function startWish({ app, status, account }: Config): Wish {
  // An earlier request matters only after a refusal. In any other state this is null, and all
  // declared rows start ticked.
  const before = status?.status === 'rejected' ? status.request : null;
  const earlier = requestRows(before?.dataScopes ?? []);
  const wasAsked = new Set(earlier.map(({ id }) => id));
  const declared = declaredRows(app.manifest?.requestedScopes);
  const known = new Set(declared.map(({ id }) => id));
  return {
    rows: declared.map((row) => {
      // Before the first status arrives no row can be judged, so none is locked.
      const locked = status !== undefined && rowStatus(row, status) === 'covered';
      // After a refusal only the rows asked for then are ticked again. Covered rows stay ticked
      // even if that request left them out, because a new key replaces the old one and would
      // otherwise lose them.
      return { ...row, locked, checked: locked || !before || wasAsked.has(row.id) };
    }),
    extra: [
      ...earlier.filter(({ id }) => !known.has(id)).map(ticked),
      ...(status ? grantedBeside(declared, status) : []).map((row) => ({ ...ticked(row), locked: true })),
    ],
    preset: 'watch',
    writeAck: false,
    contact: before?.contact || [...new Set([account?.currentUser, account?.email])].filter(Boolean).join(' · '),
    errors: {},
    picker: { open: false, system: '', deviceType: '', domain: '' },
  };
}

const ticked = (row: PermissionRow): WantedRow => ({ ...row, checked: true, locked: false });

/**
 * Rows from the manifest and extra ones count alike from here on, and locked rows are included
 * because they are ticked.
 */
export const selectedRows = ({ rows, extra }: Wish): WantedRow[] =>
  [...rows, ...extra].filter(({ checked }) => checked);

const writesAnything = (wish: Wish): boolean => selectedRows(wish).some(({ access }) => access === 'write');

/**
 * An id that matches no preset falls back to the first one, so requestOf has a purpose text to
 * work with.
 */
export const presetOf = ({ preset }: Wish) => PURPOSE_PRESETS.find(({ id }) => id === preset) ?? PURPOSE_PRESETS[0]!;

/** Adds what was picked from the catalogue, once. */
export function addPicked(wish: Wish): void {
  const { system, deviceType, domain } = wish.picker;
  if (!system || !deviceType || !domain) {
    wish.errors.catalog = '请先选择系统、设备类型和数据域。';
    return;
  }
  const row = permissionRow({ system, deviceType, domain, source: 'catalog' });
  // The comparison runs over both lists and ignores the tick. A row that is present but unticked
  // is refused as well and has to be ticked where it stands.
  if ([...wish.rows, ...wish.extra].some(({ id }) => id === row.id)) {
    wish.errors.catalog = '这个范围已经在申请里了。';
    return;
  }
  // The row joins the request already ticked. Clearing the error and the picker afterwards leaves
  // no stale warning and starts the next pick afresh.
  wish.extra.push(ticked(row));
  delete wish.errors.catalog;
  wish.picker = { open: false, system: '', deviceType: '', domain: '' };
}

/** What is wrong before anybody else is asked. */
export function validateApply(wish: Wish): Partial<Record<Slot, string>> {
  if (!selectedRows(wish).length) return { scopes: '至少勾 1 项数据。' };
  // The confirmation is needed only while a ticked row writes; unticking the last such row lifts
  // it. With nothing ticked, the error about scopes is returned alone.
  return writesAnything(wish) && !wish.writeAck ? { writeAck: '勾选确认框，才能申请控制设备。' } : {};
}

/**
 * Only ticked rows reach the scopes, and the app's name is appended to the preset's text. The
 * purpose for writing is filled in only if a ticked row writes, and a contact of nothing but
 * spaces is replaced by a general label.
 */
export function requestOf(wish: Wish, appName: string): KeyWish {
  const control = '只用于人工确认后的设备启停；每次调用写审计，不批量、不自动。';
  return {
    dataScopes: buildScopes(selectedRows(wish)),
    purpose: `${presetOf(wish).text}（应用：${appName}）`,
    writePurpose: writesAnything(wish) ? control : '',
    days: DAYS,
    contact: wish.contact.trim() || '客户端账号',
    note: '',
  };
}
