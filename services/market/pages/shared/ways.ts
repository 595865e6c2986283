import { html, type TemplateResult } from 'lit';
import { ifDefined } from 'lit/directives/if-defined.js';
import type { ManifestType } from '#contracts/manifest';
import type { DeliveryFields } from '#contracts/market-apps';

// How people get at an app, and what it does with their data.

interface Shape {
  label: string;
  action: string;
  hint: string;
}

const SHAPES: Record<ManifestType, Shape> = {
  web: { label: 'Web 应用', action: '打开', hint: '在浏览器中直接运行，无需安装' },
  cs: { label: 'Windows 客户端', action: '下载 Windows 版', hint: '下载后双击安装；支持 Windows 10/11' },
  android: { label: 'Android 应用', action: '下载 APK', hint: '传到手机后安装；需允许安装未知来源应用' },
  harmony: { label: 'HarmonyOS 应用', action: '下载 HAP', hint: '通过企业签名/侧载安装' },
};

type Delivered = { appId: string } & Pick<DeliveryFields, 'type' | 'platform' | 'action' | 'runPath' | 'download'>;

export function shapeOf({ type, platform }: Pick<Delivered, 'type' | 'platform'>): Shape {
  return SHAPES[type] ?? SHAPES[platform as ManifestType] ?? SHAPES.web;
}

/** Where an app opens or comes from; a version of an app for devices can be had by itself. */
export function actionHref({ appId, type, action, runPath, download }: Delivered, version?: string): string {
  const id = encodeURIComponent(appId);
  if (action === 'run') return runPath || `/market/run/${id}/`;
  if (version && type !== 'web') return `/market/get/${id}/${encodeURIComponent(version)}`;
  return download?.path || `/market/get/${id}`;
}

export function actionLabel(app: Delivered): string {
  return app.action === 'run' ? '打开' : app.download?.label || shapeOf(app).action;
}

interface LinkOptions {
  look?: string;
  text?: string;
  version?: string;
}

/** Opens a web app in a window of its own; whatever is downloaded leaves the page where it is. */
export function actionLink(app: Delivered, { look = '', text, version }: LinkOptions = {}): TemplateResult {
  const runs = app.action === 'run';
  return html`<a class="button ${look}" href=${actionHref(app, version)} target=${ifDefined(runs ? '_blank' : undefined)}
    rel="noopener">${text ?? actionLabel(app)}</a>`;
}

const CAP_TEXT: Record<string, [text: string, kind: 'read' | 'write']> = {
  'device.list': ['设备清单', 'read'],
  'device.get_properties': ['设备属性', 'read'],
  'device.get_attributes': ['设备特性', 'read'],
  'device.get_operation_status': ['运维状态', 'read'],
  'device.set_property': ['设备属性写入', 'write'],
};

/** What an app asks for, in words that need no knowledge of capabilities. */
export function capabilitySummary(requested: unknown): string {
  const ids = Array.isArray(requested) ? requested.map(String) : [];
  if (!ids.length) return '未声明额外能力，以应用内实际功能为准。';
  const known = ids.map((id) => (Object.hasOwn(CAP_TEXT, id) ? CAP_TEXT[id]! : ([id, 'read'] as const)));
  const texts = (wanted: string) => known.filter(([, kind]) => kind === wanted).map(([text]) => text);
  const [reads, writes] = [texts('read'), texts('write')];
  const parts = [reads.length && `可读取：${reads.join('、')}`, writes.length && `可写入：${writes.join('、')}`];
  return `${parts.filter(Boolean).join('；')}。数据范围以管理员授权为准。`;
}
