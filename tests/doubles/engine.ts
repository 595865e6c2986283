import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import type { TestContext } from 'node:test';
import { LAB_DEVICES } from '#capability';
import { isRecord } from '#common';
import { readJsonBody, replyJson } from '#server';
import { serve } from '../support.ts';

/** Stands for the owner's IoT engine: its paths, its envelope, one small fixed station. It never carries out a write. */
export interface EngineDouble {
  /** For `ENGINE_BASE`. */
  url: string;
  /** What it was asked, oldest first. */
  requests: EngineRequest[];
  /** The property writes among them, which a real engine would carry out. */
  writes(): EngineRequest[];
  /** While set, every request is answered with this status and a page that is no JSON. */
  failing: number;
  /**
   * Asked before each reply, which waits for what it gives: a promise makes a device slow, a status makes it fail as
   * `failing` does, and a record stands for the whole reply.
   */
  interfere?(request: EngineRequest): unknown;
}

export interface EngineRequest {
  path: string;
  token: string | undefined;
  body: Record<string, unknown>;
}

export const DEFAULT_DEVICE: string = LAB_DEVICES[0];

interface EngineOptions {
  device?: string;
  /** The whole tree, in place of the small station. */
  projects?: object[];
  /** See `ListenerOptions`. */
  complete?: boolean;
}

export async function startEngine(t: TestContext, options: EngineOptions = {}): Promise<EngineDouble> {
  const { device = DEFAULT_DEVICE, ...rest } = options;
  const requests: EngineRequest[] = [];
  const writes = () => requests.filter(({ path }) => path.endsWith('/engine/properties/set'));
  const engine: EngineDouble = { url: '', requests, writes, failing: 0 };
  const onRequest = (request: EngineRequest) => {
    requests.push(request);
    return engine.interfere?.(request);
  };
  const answer = engineListener(device, { ...rest, onRequest });
  engine.url = await serve(t, (req, res) => {
    if (engine.failing) fail(res, engine.failing);
    else answer(req, res);
  });
  return engine;
}

function fail(res: ServerResponse, status: number): void {
  res.writeHead(status, { 'content-type': 'text/html' }).end('<h1>engine failed</h1>');
}

export interface EnginePump {
  code: string;
  name: string;
  online: boolean;
}

interface ListenerOptions {
  projects?: object[];
  /**
   * Also what some engines leave out: the names of values, their quality, the device beside its state, and the run
   * status of the collector that feeds the engine.
   */
  complete?: boolean;
  onRequest?(request: EngineRequest): unknown;
}

/** Answers the engine's operations with the same data whatever device is asked for. */
export function engineListener(
  pumps: EnginePump[] | string = DEFAULT_DEVICE,
  { projects, complete = false, onRequest }: ListenerOptions = {},
): RequestListener {
  const devices = typeof pumps === 'string' ? usualPumps(pumps) : pumps;
  const payloads = stationOf(devices);
  if (projects) payloads['/engine/catalog'] = { projects };
  if (complete) Object.assign(payloads, completed(payloads, devices[0]?.code));
  return (req, res) => {
    if (complete && req.method === 'GET' && req.url === '/Collector/GetRunStatus')
      replyJson(res, 200, collectorStatus());
    else answer(req, res, payloads, onRequest).catch(() => res.destroy());
  };
}

async function answer(
  req: IncomingMessage,
  res: ServerResponse,
  payloads: Record<string, object>,
  onRequest?: ListenerOptions['onRequest'],
): Promise<void> {
  const path = (req.url ?? '/').split('?')[0]!;
  if (req.method !== 'POST') return replyJson(res, 405, { code: 405, message: 'method_not_allowed' });
  const read = await readJsonBody(req);
  if (!read.ok) return replyJson(res, 400, { code: 400, message: 'invalid_json' });
  const body = isRecord(read.value) ? read.value : {};
  const instead = await onRequest?.({ path, token: req.headers['x-duv-token'] as string | undefined, body });
  if (typeof instead === 'number') return fail(res, instead);
  if (isRecord(instead)) return replyJson(res, 200, instead);
  if (!body.msgId) return replyJson(res, 200, { code: 0, errorCode: 1001, errorMessage: 'msgId_required' });
  const operation = Object.keys(payloads).find((ending) => path.endsWith(ending));
  if (!operation) return replyJson(res, 404, { code: 404, message: `no_route: ${path}` });
  replyJson(res, 200, { code: 0, errorCode: 0, message: 'success', ...payloads[operation] });
}

function usualPumps(first: string): EnginePump[] {
  const codes = [first, `${first}_OUT`, ...LAB_DEVICES.slice(2)];
  const names = ['潜污泵01-02', '潜污泵01-02_OUT', '潜污泵03-04', '潜污泵03-04_OUT'];
  return codes.map((code, index) => ({ code, name: names[index]!, online: index === 0 }));
}

function stationOf(devices: EnginePump[]): Record<string, object> {
  const subSystems = [{ code: 'GPS', name: '给排水', devices }];
  const systems = [{ code: 'BAS', name: '环控', subSystems }];
  const locations = [{ code: 'STA', name: '示例站', systems }];
  return {
    '/engine/catalog': { projects: [{ code: 'PJ01', name: '示例线', locations }] },
    '/engine/properties': { deviceProperties: [{ properties: PROPERTIES }] },
    '/engine/attributes': { deviceAttributes: [{ attributes: ATTRIBUTES }] },
    '/engine/service': { deviceService: [] },
    '/engine/device/operation/query': { state: { running: true, mode: 'auto' } },
    '/engine/properties/set': { accepted: 1, executed: false },
  };
}

function completed(payloads: Record<string, object>, first = ''): Record<string, object> {
  const properties = PROPERTIES.map((property) => ({
    ...property,
    quality: { code: 'good' },
    ...(property.valueType === 'bool' && { enumItems: namesOf(property.code as string) }),
  }));
  return {
    '/engine/properties': { deviceProperties: [{ properties }] },
    '/engine/device/operation/query': {
      ...payloads['/engine/device/operation/query'],
      device: { code: first },
    },
  };
}

function namesOf(code: string): object[] {
  const [off, on] =
    code === 'ControlModeStatus' ? ['手动', '自动'] : code.includes('Fault') ? ['正常', '故障'] : ['停止', '运行'];
  return [
    { value: 0, name: off },
    { value: 1, name: on },
  ];
}

/** Its heartbeat is the local time, as `2026-01-31 08:05:09 042`. */
function collectorStatus(): object {
  const now = new Date();
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString();
  return { engineStatus: { lastTime: local.slice(0, 23).replace(/[T.]/g, ' ') } };
}

const ATTRIBUTES = [
  { code: 'installDate', name: '安装日期', value: '2024-06-01' },
  { code: 'ratedPower', name: '额定功率', value: '7.5kW' },
];

const PROPERTIES = [
  ['ControlModeStatus', '手自动状态', 1, 'bool'],
  ['APumpStatus', 'A泵运行状态', 1, 'bool'],
  ['BPumpStatus', 'B泵运行状态', 0, 'bool'],
  ['APumpFaultStatus', 'A泵故障', 0, 'bool'],
  ['BPumpFaultStatus', 'B泵故障', 0, 'bool'],
  ['WaterLevel', '液位', 1.42, 'float', 'm'],
  ['APumpCurrent', 'A泵电流', 12.4, 'float', 'A'],
  ['APumpStartStopControl', 'A泵启停控制', 0, 'bool', undefined, 'write'],
].map(([code, name, value, valueType, unit, readWriteFlag = 'read'], displayOrder) => ({
  code,
  name,
  value,
  valueType,
  unit,
  readWriteFlag,
  displayOrder,
}));
