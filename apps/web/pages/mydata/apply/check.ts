/*
 * Checks an application before it is sent and gives at most one fault for each line of the form.
 * An empty result means that it may go. It reads only what it is given, so the caller has to look
 * up the target and the assets.
 */
import type { CatalogAsset } from './assets.ts';
import type { Line } from './form-state.ts';

interface Application {
  isForUser: boolean;
  /** False when the chosen app is gone. */
  hasTarget: boolean;
  assets: readonly CatalogAsset[];
  purpose: string;
  days: string;
  contact: string;
  needWrite: boolean;
  writePurpose: string;
}

/** What is wrong, in the order of the form. */
export function validate(wanted: Application): Partial<Record<Line, string>> {
  const { isForUser, hasTarget, assets, purpose, days, contact, needWrite, writePurpose } = wanted;
  const faults: Partial<Record<Line, string>> = {};
  const systems = new Set(assets.map(({ system }) => system));
  const term = Number(days);
  if (!assets.length) faults.assets = '至少要选 1 项数据资产。';
  else if (isForUser && systems.size > 1) {
    faults.assets = '用户级申请一次只能选同一个系统的资产；要跨系统请改用应用级申请。';
  }
  if (purpose.trim().length < 6) faults.purpose = '用途至少 6 个字，写清要用这些数据做什么。';
  // An empty field counts as 0 and fails, as do `2.5` and words, which are no integers; 1 and 365
  // both pass.
  if (!Number.isInteger(term) || term < 1 || term > 365) faults.days = '期限为 1–365 天。';
  if (!contact.trim()) faults.contact = '联系人不能为空，审批人会联系你。';
  if (needWrite && isForUser) faults.write = '用户级申请暂不支持写权限；需要写权限请改用应用级申请。';
  else if (needWrite && writePurpose.trim().length < 10) {
    faults.write = '写权限说明至少 10 个字，写清控制哪些设备、如何二次确认与审计。';
  }
  if (!hasTarget) faults.target = '请选择一个有效的应用。';
  return faults;
}
