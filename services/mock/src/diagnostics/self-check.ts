/*
 * Runs a fixed list of checks on the installation and sums them up in a report with a verdict.
 * Each entry of the list carries its id, the level a failure has and a function that returns a
 * finding; runCheck turns findings and thrown errors alike into rows. A check may therefore simply
 * throw, and those after it still run. The capability and model checks send real requests with
 * time limits, so the whole report can take many seconds.
 */
import fs from 'node:fs';
import path from 'node:path';
import { describeError, fetchJson, installRoot, isInside } from '#common';
import { requestOf } from '#contracts/call';
import { callCapability } from '#contracts/capability';
import { invokeCapability } from '#contracts/data-service';
import type { SelfCheckItem, SelfCheckReport } from '#contracts/diagnostics';
import { devKeyFor } from '#dataauth';
import { readWorkspaceDir, servicesConfig } from '#profile';
import { resolveApiKey, resolveDsh } from '#runtime';
import { tryModel } from '../settings/model-trial.ts';
import { recognitionScript } from '../uploads/recognise.ts';
import { buildInfo } from './version.ts';

/** What a check found. The hint tells the user what to do, and counts only for a check that failed. */
interface Finding {
  ok: boolean;
  detail: string;
  hint?: string;
}

interface Check extends Pick<SelfCheckItem, 'id' | 'name'> {
  /**
   * An error blocks the delivery in the verdict; a warn is mentioned but lets it pass.
   */
  failure: 'error' | 'warn';
  /** Serves where the check itself breaks off. */
  hint?: string;
  /**
   * The port matters to the capability check alone, which may have to call this gateway itself.
   */
  run(gatewayPort: number): Finding | Promise<Finding>;
}

/**
 * The order here is the order of the rows in the report.
 */
const CHECKS: Check[] = [
  {
    id: 'service',
    name: '本地服务',
    failure: 'error',
    // Passes without a test of its own, as the code that answers here is the service in question.
    // It serves to show the version.
    run: () => ({ ok: true, detail: `已监听（版本 ${buildInfo().version || '—'}）` }),
  },
  { id: 'runtime', name: 'Agent 运行时（DSH）', failure: 'error', hint: '检查安装包是否完整', run: checkRuntime },
  {
    id: 'workspace',
    name: '工作区可写',
    failure: 'error',
    hint: '到「设置 → 工作区」换一个普通用户目录',
    run: checkWorkspace,
  },
  {
    id: 'capability',
    name: '能力调用（设备清单）',
    failure: 'error',
    hint: '检查数据服务是否运行、DataAPIKEY 是否有效',
    run: checkCapability,
  },
  { id: 'model', name: '模型与密钥', failure: 'warn', run: checkModel },
  { id: 'ocr', name: '图片文字识别（离线 OCR）', failure: 'warn', run: checkRecognition },
  {
    id: 'disk',
    name: '磁盘与路径',
    failure: 'warn',
    // Shows the path for information; whether it can be written is the workspace check's matter.
    run: () => ({ ok: true, detail: `工作区：${readWorkspaceDir()}` }),
  },
];

/** Whether this installation works. No failing check stops the others. */
export async function selfCheck(gatewayPort: number): Promise<SelfCheckReport> {
  const items: SelfCheckItem[] = [];
  // One at a time, so the rows keep the order of the list and the time limits of slow checks add
  // up.
  for (const check of CHECKS) items.push(await runCheck(check, gatewayPort));
  const count = (level: SelfCheckItem['level']) => items.filter((item) => item.level === level).length;
  const [failed, warned] = [count('error'), count('warn')];
  return {
    at: new Date().toISOString(),
    summary: { total: items.length, ok: count('ok'), failed, warned },
    verdict: failed ? '存在阻断项' : warned ? '可交付（有提示项）' : '全部通过',
    items,
  };
}

async function runCheck({ id, name, failure, hint = '', run }: Check, gatewayPort: number): Promise<SelfCheckItem> {
  let found: Finding;
  try {
    found = await run(gatewayPort);
  } catch (error) {
    found = { ok: false, detail: describeError(error), hint };
  }
  const { ok, detail } = found;
  // The hint of the finding goes before that of the entry, and a passed check gets none, even if
  // its finding brought one.
  return { id, name, ok, level: ok ? 'ok' : failure, detail, hint: ok ? '' : (found.hint ?? hint) };
}

function checkRuntime(): Finding {
  const { bin, exists } = resolveDsh();
  // The hint given here replaces the general one of the entry, because it is known that the file
  // is missing.
  if (!exists) return { ok: false, detail: `未找到：${bin}`, hint: '重装完整版安装包（需含 dsh 目录）' };
  return { ok: true, detail: `${isInside(installRoot(), bin) ? '随包' : '本机'}：${path.basename(bin)}` };
}

function checkWorkspace(): Finding {
  const workspace = readWorkspaceDir();
  // The time in the name keeps the probe from overwriting a file of the user.
  const probe = path.join(workspace, `.selfcheck-${Date.now()}.tmp`);
  try {
    fs.writeFileSync(probe, 'ok');
  } finally {
    // With force a missing file is no error, so when the write failed its own error goes on to
    // runCheck and ends up in the detail.
    fs.rmSync(probe, { force: true }); // a full disk leaves an empty one
  }
  return { ok: true, detail: workspace };
}

async function checkCapability(gatewayPort: number): Promise<Finding> {
  const { configured, data } = servicesConfig();
  const noKey = (what: string) => ({ ok: false, detail: `${what}（到「设置 → 工程与服务」填 KEY）` });
  // A configured data service without a key ends the check; the development key is not tried in
  // its place.
  if (configured) {
    if (!data.apiKey) return noKey('数据服务未配 DataAPIKEY');
    const { address } = requestOf(invokeCapability, { capId: 'device.list' }, {});
    return listDevices(data.base + address, data.apiKey, 15_000, ' · 经数据资产服务');
  }
  // Without a data service the gateway calls its own address over the loopback, with the key for
  // demo-app. The capability is named device_list on this road and device.list on the other.
  const key = await devKeyFor('demo-app');
  if (!key) return noKey('未配置 DataAPIKEY');
  const { address } = requestOf(callCapability, { capId: 'device_list' }, {});
  return listDevices(`http://127.0.0.1:${gatewayPort}${address}`, key, 8000, '');
}

async function listDevices(url: string, key: string, timeoutMs: number, road: string): Promise<Finding> {
  const headers = { 'x-data-api-key': key };
  const { json, error, detail, status } = await fetchJson(url, { headers, body: {}, timeoutMs });
  // Neither this finding nor the next brings a hint, so the general one about the service and its
  // key applies.
  if (error) return { ok: false, detail: error === 'timeout' ? 'cap_timeout' : detail };
  if (json === undefined) return { ok: false, detail: `返回的不是 JSON（HTTP ${status}）` };
  // The code in the body decides, not the HTTP status. The service did answer, so the hint turns
  // to authorisation.
  if (json?.code !== 0) {
    return { ok: false, detail: json?.message || '调用失败', hint: '检查数据服务与授权（设置 → 工程与服务）' };
  }
  // The list may stand under devices or under a nested data, and the first array found is counted.
  // With neither, the check still passes and reports 0 devices.
  const devices = [json.data?.devices, json.data?.data].find(Array.isArray) ?? [];
  return { ok: true, detail: `返回 ${devices.length} 台设备${road}` };
}

async function checkModel(): Promise<Finding> {
  const key = resolveApiKey();
  if (!key) return { ok: false, detail: '没有可用的 API Key', hint: '到「设置 → 模型与密钥」填写' };
  const { ok, status, error, words, address, model } = await tryModel(key, 6000);
  const said = words && `：${words}`;
  // A status means that the endpoint answered, so its words are shown, if it had any. Without one
  // the connection itself failed and the error is shown.
  const detail = status ? `${model} · ${address}${said}（HTTP ${status}）` : `连不上 ${address}：${error}`;
  // The hint goes along with a success too; runCheck blanks it then.
  return { ok, detail, hint: '检查网络/代理，或改用内网 OpenAI 兼容端点' };
}

function checkRecognition(): Finding {
  const script = recognitionScript();
  const size = fs.statSync(script, { throwIfNoEntry: false })?.size ?? 0;
  // Judges the script by its size without running it: a missing file counts as 0 bytes, and 200
  // bytes are still too few.
  if (size > 200) return { ok: true, detail: 'Windows 自带 OCR 脚本就位' };
  return { ok: false, detail: `缺少 packages/runtime/${path.basename(script)}`, hint: '重装完整版安装包' };
}
