/*
 * Checks that an approval fails when the package is replaced while the gates are at work. The
 * replacement happens inside one of the checks, so the order is certain and nothing depends on
 * timing.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { PUMPS } from '#tests/market/data';
import { manifest } from '#tests/market/reviews';
import { publish } from '#tests/market/versions';
import { tempDir } from '#tests/support';
import { readSettings } from '../../settings.ts';
import { readMeta } from '../../store.ts';
import { decideVersion } from './decide.ts';

test('a package that took another’s place while that was checked is not published', async (t) => {
  const dataRoot = tempDir(t);
  const granted = { appId: 'pump-a', status: 'active', dataScopes: [PUMPS] };
  fs.writeFileSync(path.join(dataRoot, 'grants.jsonl'), JSON.stringify(granted));
  const submit = (page: string) => {
    const submitted = { status: 'review', trusted: true, signature: 'ed25519', manifest } as const;
    return publish({ dataRoot }, submitted, { 'index.html': page });
  };
  await submit('checked');
  // decideVersion asks this check last, after it has read the first record. The second package is
  // again in status review, so the status alone gives nothing away; only the comparison of both
  // records can refuse.
  const keyChecks = {
    async dataKeyGateForMeta() {
      await submit('another');
      return { id: 'data_key', name: '', ok: true, detail: '' };
    },
  };
  const settings = readSettings({ MARKET_DATA: dataRoot, DATA_AUTH_DIR: dataRoot });
  // Only what is reached before the refusal is supplied; the deployment and the staging come after
  // the move.
  const decided = decideVersion(
    { settings, signing: { signKey: null }, keyChecks } as never,
    { actor: 'li', role: 'reviewer' } as never,
    { appId: 'pump-a', version: '1.0.0', decision: 'approve' },
  );
  await assert.rejects(decided, { message: /在审核期间重新送审/ });
  assert.equal((await readMeta(dataRoot, 'pump-a', '1.0.0'))?.status, 'review');
});
