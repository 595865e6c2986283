import type { ReleasePlan } from '#contracts/market-releases';
import { confirm, formDialog, toast } from '#kit';
import * as calls from '../../calls/apps.ts';
import { page } from '../known.ts';
import { tellOutcome } from '../outcome.ts';

const READING_MS = 8000;

/** Takes a published version away from the public. */
export async function offlineVersion(appId: string, version: string): Promise<boolean> {
  const sure = await confirm({
    title: '下架版本',
    text: `下架 ${appId}@${version}？下架后下载返回 410，需要重新送审才能再上架。已发布的其他版本不受影响。`,
    action: '下架',
    danger: true,
  });
  if (!sure) return false;
  const reply = await calls.takeOffline(appId, version);
  return tellOutcome(reply, `已下架：${appId}@${version}`, '下架失败');
}

export async function setTrialVersion(appId: string, version: string): Promise<boolean> {
  const reply = await calls.setTrial(appId, version);
  return tellOutcome(reply, `已设为体验版：${appId}@${version}`, '设置体验版失败');
}

export async function clearTrialVersion(appId: string): Promise<boolean> {
  const reply = await calls.clearTrial(appId);
  return tellOutcome(reply, reply.data?.cleared ? '已取消体验版' : '当前没有体验版指针', '取消体验版失败');
}

/** What this page has begun and not seen the end of: an app, and what is done with it. */
const underWay = new Map<string, string>();

/** `正在发布 v1.2.0，可能需要几分钟`; nothing where no release goes on. */
export const releaseUnderWay = (appId: string) => underWay.get(appId);

interface ReleaseOptions {
  /** Returns to an earlier version, everywhere at once. */
  rollback?: boolean;
  /** How many production environments run; several can take a version one after another. */
  prodEnvCount: number;
}

/** Brings a version into production, and shows it to the public once it runs there. */
export async function releaseVersion(
  appId: string,
  version: string,
  { rollback = false, prodEnvCount }: ReleaseOptions,
): Promise<boolean> {
  const doing = underWay.get(appId);
  if (doing) {
    toast(doing, 'warn');
    return false;
  }
  const plan = await planOf(appId, version, rollback, prodEnvCount);
  if (!plan) return false;
  const verb = rollback ? '回退' : '发布';
  underWay.set(appId, `正在${verb} v${version}，可能需要几分钟`);
  page.redraw();
  const send = (more: ReleasePlan) =>
    rollback ? calls.rollBack(appId, version) : calls.releaseVersion(appId, version, more);
  let reply = await send(plan);
  const nowhereToRun = !rollback && ['no_prod_env', 'env_not_configured'].includes(reply.body?.error);
  const shownOnly = nowhereToRun && (await withoutDeployment(appId, version));
  if (shownOnly) reply = await send({ deploy: false });
  underWay.delete(appId);
  page.redraw();
  if (reply.status === 0) {
    // What has begun goes on without this page: nobody may take it for failed.
    toast(`与市场的连接中断，${verb}可能仍在进行；请稍后刷新，查看线上版本`, 'warn', READING_MS);
    return true;
  }
  const released = plan.gray ? `已按环境灰度发布 v${version}` : `已发布 v${version} 到线上`;
  const done = rollback ? `已回退到 v${version}` : shownOnly ? `已在应用市场公开 v${version}` : released;
  return tellOutcome(reply, done, `${verb}失败`);
}

/** An app without a back end needs no environment: browsers open it at the market itself. */
function withoutDeployment(appId: string, version: string): Promise<boolean> {
  return confirm({
    title: '没有可以部署的 prod 环境',
    text: `${appId} 没有正式环境。要不部署，只在应用市场公开 v${version} 吗？没有后端的应用这样就能使用。`,
    action: '只公开，不部署',
  });
}

/** How it is to be done; null from whoever thinks better of it. */
async function planOf(
  appId: string,
  version: string,
  rollback: boolean,
  prodEnvCount: number,
): Promise<ReleasePlan | null> {
  if (!rollback && prodEnvCount > 1) return releasePlan(appId, version, prodEnvCount);
  const sure = await confirm(
    rollback
      ? {
          title: '回退线上版本',
          text: `把 ${appId} 的线上版本回退到 v${version}？会全量部署到正在运行的 prod 环境，影响正在使用该应用的设备与人员。`,
          action: '确认回退',
          danger: true,
        }
      : {
          title: '发布到线上',
          text: `把 ${appId}@${version} 发布到线上？会立即部署到 prod 环境，并把线上指针切到该版本。`,
          action: '确认发布',
        },
  );
  return sure ? {} : null;
}

async function releasePlan(appId: string, version: string, prodEnvCount: number): Promise<ReleasePlan | null> {
  const chosen = await formDialog({
    title: '发布到线上',
    subtitle: `把 ${appId}@${version} 发布到线上？该应用有 ${prodEnvCount} 台运行中的 prod 环境。`,
    fields: [
      { name: 'gray', label: '按环境分批（灰度）', kind: 'tick', value: true, wide: true },
      {
        name: 'batchSize',
        label: '每批环境数（1–20；灰度先发第一台 canary）',
        kind: 'number',
        value: 1,
        min: 1,
        max: 20,
        hint: '灰度失败会自动回滚已发环境，线上指针不动；回退始终全量部署、忽略灰度。',
        wide: true,
      },
    ],
    submit: '确认发布',
  });
  if (!chosen) return null;
  return chosen.gray ? { gray: true, batchSize: Math.min(20, Math.max(1, Math.round(chosen.batchSize ?? 0))) } : {};
}
