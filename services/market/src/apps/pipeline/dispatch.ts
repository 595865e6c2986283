import { cutUnits, describeError, fetchJson } from '#common';
import type { PipelineRecord, VersionMeta } from '#contracts/market-apps';
import type { Settings } from '../../settings.ts';
import { readMeta, serializeMetaWrite, updateMeta } from '../../store.ts';

interface Trigger {
  ok: boolean;
  /** There is no CI server to ask. */
  skipped?: true;
  status?: number;
  /** Why it isn't under way; null when it is. */
  detail: string | null;
}

const TIME_LIMIT_MS = 10_000;
const MOST_DETAIL = 300;

/** Asks the CI server to check a version. It never fails: an upload stands whatever becomes of its check. */
async function triggerPipeline(
  { pipeline }: Pick<Settings, 'pipeline'>,
  appId: string,
  version: string,
): Promise<Trigger> {
  const { base, repo, workflow, giteaToken } = pipeline;
  if (!base || !giteaToken) return { ok: false, skipped: true, detail: 'pipeline_not_configured' };
  const place = `/api/v1/repos/${repo}/actions/workflows/${encodeURIComponent(workflow)}/dispatches`;
  const reply = await fetchJson(base + place, {
    body: { ref: 'main', inputs: { appId, version } },
    headers: { authorization: `token ${giteaToken}` },
    timeoutMs: TIME_LIMIT_MS,
    redirect: 'manual', // the token is for this one address
  });
  const { ok, status, text, error, detail } = reply;
  if (status === 0) return { ok: false, detail: `trigger_error: ${detail || error}` };
  return { ok, status, detail: ok ? null : cutUnits(`${status} ${text}`.trim(), MOST_DETAIL) };
}

/** Has a new version checked, and notes whether that is under way. */
export async function requestScan(settings: Settings, meta: VersionMeta): Promise<void> {
  const name = `${meta.appId}@${meta.version}`;
  const { ok, skipped, detail } = await triggerPipeline(settings, meta.appId, meta.version);
  if (ok) console.log(`[market] 已触发流水线 ${name}`);
  else if (!skipped) console.error(`[market] 触发流水线失败 ${name}: ${detail}`);
  const failure = skipped ? ({ state: 'not_configured' } as const) : ({ state: 'trigger_failed', detail } as const);
  await notePipeline(settings.dataRoot, meta, ok ? { state: 'queued', detail: null } : failure);
}

/** Notes the first state of a new version's check, unless the runner was quicker or the version has been replaced. */
export async function notePipeline(
  dataRoot: string,
  { appId, version, uploadedAt }: VersionMeta,
  state: Omit<PipelineRecord, 'at'>,
): Promise<void> {
  try {
    await serializeMetaWrite(appId, version, async () => {
      const current = await readMeta(dataRoot, appId, version);
      if (current?.uploadedAt !== uploadedAt || current.pipeline) return;
      await updateMeta(dataRoot, appId, version, { pipeline: { ...state, at: new Date().toISOString() } });
    });
  } catch (error) {
    console.error(`[market] 流水线状态未能记录 ${appId}@${version}: ${describeError(error)}`);
  }
}
