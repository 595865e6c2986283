/*
 * Applies an administrator's edits to an environment's record: its type, owner, app name and
 * creator. The fields named in the body are written onto the record that the store hands out, and
 * a change of type or owner also leaves an audit entry. The record is saved once, after the
 * checks, and the audit entries are written last.
 */
import { describeError, Refusal } from '#common';
import type { Unchecked } from '#contracts/call';
import type { VmChanges, VmRecord } from '#contracts/environments';
import type { Parts } from '../parts.ts';
import type { EnvAuditRecord } from '../store/audit.ts';
import { confirmProd, parseEnvType } from '../store/env-types.ts';
import { cut, ownerOf } from './fields.ts';

/** Changes what people say of an environment, never what it runs or takes. A field counts when it is named, also as null. */
export function patchVm({ store, audit }: Parts, id: string, body: Unchecked<VmChanges>): VmRecord {
  const vm = store.take(id);
  const now = new Date().toISOString();
  const changes: EnvAuditRecord[] = [];
  // An absent side becomes null, so each entry has both `from` and `to`.
  const note = (action: EnvAuditRecord['action'], from: string | null | undefined, to: string | null | undefined) =>
    changes.push({ at: now, action, vmId: id, appId: vm.appId, from: from ?? null, to: to ?? null, by: 'admin' });

  if ('envType' in body) {
    const type = parseEnvType(body.envType);
    if (!type) throw new Refusal('bad_env_type', 'envType 必填：dev/test/staging/prod');
    confirmProd(type, body.confirmProd, '标记为生产环境');
    note('env.type.change', vm.envType, type);
    Object.assign(vm, { envType: type, envTypeSource: 'manual', envTypeUpdatedAt: now, envTypeUpdatedBy: 'admin' });
  }
  if ('ownerId' in body) {
    const owner = ownerOf(body);
    note('env.owner.backfill', vm.ownerId, owner.ownerId);
    Object.assign(vm, owner, { ownerSource: 'backfill', ownerUpdatedAt: now });
  }
  if ('appName' in body) vm.appName = cut(body.appName, 80);
  // When `cut` yields null or undefined, the old creator stays, whereas `appName` takes whatever
  // `cut` returns.
  if ('createdBy' in body) vm.createdBy = cut(body.createdBy, 80) ?? vm.createdBy;
  if (!['envType', 'ownerId', 'appName', 'createdBy'].some((field) => field in body)) {
    throw new Refusal('nothing_to_patch', '没有可更新字段（envType / ownerId / appName / createdBy）');
  }

  store.save(vm);
  // The record is saved by now, so an append that throws is only logged and the caller still gets
  // the changed environment.
  try {
    audit.append(...changes);
  } catch (error) {
    console.error(`[envsvc] 审计写入失败：${describeError(error)}`);
  }
  return vm;
}
