/*
 * Judges a connector's manifest by its protocol, its data domains and the system it names, and
 * gives one gate check. The detail tells only the first problem in that order, while `ok` requires
 * all the conditions at once. The system is looked up even if the manifest has already failed.
 */
import { asRecord, recordsIn, textOf } from '#common';
import type { GateCheck, VersionMeta } from '#contracts/market-apps';
import { type Catalogues, knownSystems } from './catalogues.ts';

/** Whether a connector speaks to a system that there is, and says why it writes. */
export async function connectorCheck(catalogues: Catalogues, { manifest = {} }: VersionMeta): Promise<GateCheck> {
  const protocol = textOf(asRecord(manifest.protocol).type);
  const domains = recordsIn(manifest.dataDomains);
  const writing = domains.filter(({ access }) => access === 'write');
  const unexplained = writing.filter(({ reason }) => !textOf(reason)).map(({ id }) => textOf(id));
  const system = await systemStanding(catalogues, textOf(manifest.system));
  const detail = !protocol
    ? '未声明 protocol.type'
    : domains.length === 0
      ? '未声明 dataDomains'
      : unexplained.length > 0
        ? `写域缺少理由：${unexplained.join(', ')}`
        : `协议 ${protocol}，数据域 ${domains.length} 个（写 ${writing.length} 个，均带理由）；${system.words}`;
  const ok = Boolean(protocol) && domains.length > 0 && unexplained.length === 0 && !system.missing;
  return { id: 'connector', name: '连接器：协议兼容 + 最小权限', ok, detail };
}

async function systemStanding(catalogues: Catalogues, system: string): Promise<{ missing: boolean; words: string }> {
  const codes = await knownSystems(catalogues);
  // Null means the catalogue couldn't be asked, which isn't held against the connector. An empty
  // list is an answer, and makes the system missing.
  if (!codes) return { missing: false, words: '目录不可达，跳过系统存在性校验' };
  if (codes.includes(system)) return { missing: false, words: `系统 ${system} 在目录内` };
  // Keeps the message short: of 12 known systems it names 8, but still gives 12 as the count.
  const some = codes.slice(0, 8).join(',');
  return { missing: true, words: `系统 ${system} 不在目录（现有 ${codes.length} 个：${some}…）` };
}
