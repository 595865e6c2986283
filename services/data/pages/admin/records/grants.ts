/*
 * Shows the ledger of grants read-only, with a state worked out for each line. The service's lines
 * are kept in their order, and `load` marks the last one of each app and environment as the one
 * that counts. `stateOf` then combines that mark with the grant's own status and expiry.
 */
import { html } from 'lit';
import { listGrants } from '#contracts/data-service';
import type { DataGrant } from '#contracts/dataauth';
import { statusTag, titled, whileBusy } from '#kit';
import { askData } from '../api.ts';
import { list } from '../list.ts';
import { attempt } from '../say.ts';
import type { Section } from '../section.ts';

/**
 * Shared by `stateOf` and the status cell, which picks its tone by comparing against this text.
 */
const IN_FORCE = '生效';

/** A line of the ledger. The last one of an app says what it may do. */
interface Row extends DataGrant {
  scopeText: string;
  /** Lines are only ever added, and those of one grant may say the same. */
  line: number;
  isLast: boolean;
}

export function grantLedger(): Section {
  const grants = list<Row>({
    label: '授权台账',
    // The position is the key because a grant's id may occur on several lines.
    key: ({ line }) => String(line),
    async load(signal) {
      const { grants } = await askData(listGrants, {}, {}, { signal });
      const ownerOf = ({ appId, envId }: DataGrant) => `${appId} ${envId}`;
      const last = new Map(grants.map((grant, line) => [ownerOf(grant), line]));
      return grants.map((grant, line) => ({ ...grant, line, isLast: last.get(ownerOf(grant)) === line }));
    },
    columns: [
      { title: '授权', value: ({ grantId }) => grantId, class: 'code' },
      { title: '应用', value: ({ appId }) => appId },
      { title: '数据范围', value: ({ scopeText }) => scopeText, class: 'long' },
      {
        title: '状态',
        value: stateOf,
        cell: (grant) => statusTag(stateOf(grant) === IN_FORCE ? 'ok' : 'plain', stateOf(grant)),
      },
    ],
    empty: '还没有授权',
  });
  const refresh = whileBusy(() => attempt('', grants.load));
  return {
    load: grants.load,
    draw: () =>
      titled({
        title: '授权台账',
        hint: '应用 × 数据范围；只读。',
        tools: html`<button type="button" @click=${refresh}>刷新</button>`,
        content: grants.element,
      }),
  };
}

function stateOf({ status, expiresAt, isLast }: Row): string {
  // Checked first: a replaced line no longer counts, even if its own status still says `active`.
  if (!isLast) return '已被替换';
  if (status !== 'active') return status;
  // Written as a negated comparison so that a date that cannot be parsed counts as expired, since
  // `NaN` is greater than nothing. No date at all means the grant does not run out.
  return expiresAt && !(Date.parse(expiresAt) > Date.now()) ? '已到期' : IN_FORCE;
}
