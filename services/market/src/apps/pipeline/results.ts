import { asRecord, cutUnits, isRecord, Refusal } from '#common';
import type { PipelineRecord, VersionMeta } from '#contracts/market-apps';
import { listVersions, serializeMetaWrite, updateMeta } from '../../store.ts';

const MOST_LOG = 4000;

/** Notes what the runner says of a version, whatever was known of it before. An earlier failure's reason stays. */
export async function recordResult(
  dataRoot: string,
  { appId, version }: VersionMeta,
  result: unknown,
): Promise<PipelineRecord> {
  const { ok, scan, log, sha256, digest, error } = asRecord(result);
  const pipeline: PipelineRecord = {
    state: ok === true ? 'passed' : 'failed',
    at: new Date().toISOString(),
    sha256: cutUnits(wordsOf(sha256), 64) || null,
    digest: cutUnits(wordsOf(digest), 200) || null,
    scan: isRecord(scan) ? scan : null,
    logTail: wordsOf(log).slice(-MOST_LOG),
  };
  const failure = ok !== true && { pipelineError: cutUnits(wordsOf(error) || 'pipeline_failed', 200) };
  const stored = await serializeMetaWrite(appId, version, () =>
    updateMeta(dataRoot, appId, version, { pipeline, ...failure }),
  );
  if (!stored) throw new Refusal('not_found', `${appId}@${version} 不存在`);
  console.log(`[market] 流水线 ${appId}@${version} → ${pipeline.state}`);
  return pipeline;
}

/** Versions that nobody has submitted and that have not passed: nothing else finds one whose runner never reported. */
export async function pendingVersions(dataRoot: string) {
  const versions = await listVersions(dataRoot, { status: 'dev' });
  return versions
    .filter(({ pipeline }) => pipeline?.state !== 'passed')
    .map(({ appId, version, pipeline, sha256 }) => ({ appId, version, pipeline, sha256 }));
}

const wordsOf = (value: unknown) => (typeof value === 'string' ? value : '');
