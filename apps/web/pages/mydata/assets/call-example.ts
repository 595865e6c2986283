/*
 * Builds the sample request shown on an asset card: a comment with the granted scope, a further
 * one for writes, the POST line and a JSON body. An app's row names its data domains, while a
 * user's row has just free text, from which the domain is guessed. The domain picks the
 * capability, and the capability picks the body.
 */
import { deviceTypeNameOf, systemNameOf } from '../names.ts';
import type { AssetRow } from '../records.ts';

const DOMAIN_CAPABILITY: Record<string, string> = {
  operation: 'device.get_operation_status',
  operationStatus: 'device.get_operation_status',
  attributes: 'device.get_attributes',
  control: 'device.set_property',
  controlCommand: 'device.set_property',
  deviceCatalog: 'device.list',
};

/** What people write when they ask for data, and which kind of data they mean. */
const WORDS: [RegExp, domain: string][] = [
  [/水位|液位/, 'level'],
  [/电流|负载|功率/, 'current'],
  [/故障|告警/, 'fault'],
  [/运维|在线|检修/, 'operation'],
  [/台账|设备清单/, 'deviceCatalog'],
  [/控制|启停|下发/, 'control'],
  [/特性|厂家|型号/, 'attributes'],
];

/**
 * The first matching pattern wins, so the order of WORDS counts: 泵房液位 gives `level`, and 电流故障
 * gives `current`, not `fault`. Text without a match becomes `runStatus`.
 */
export function guessDomain(category: string): string {
  return WORDS.find(([words]) => words.test(category))?.[1] ?? 'runStatus';
}

/** How an app asks for this data. */
export function callExample(row: AssetRow): string {
  const domain = row.kind === 'user' ? guessDomain(row.category) : (row.domains[0] ?? '');
  // Domains without an entry, such as `level`, are read through the general properties call.
  const capability = DOMAIN_CAPABILITY[domain] ?? 'device.get_properties';
  return [
    `# 授权范围：${scopeOf(row)}`,
    ...(capability === 'device.set_property' ? ['# 写操作仍需能力闸门审批与审计'] : []),
    `POST /data/v1/capabilities/${capability}/invoke`,
    parametersOf(capability, row.system),
  ].join('\n');
}

function scopeOf(row: AssetRow): string {
  if (row.kind === 'user') return `${row.systemName || row.system} / 本人申请范围`;
  const { system, deviceType, domains } = row;
  return `${systemNameOf(system)} / ${deviceTypeNameOf(system, deviceType)} / ${domains.join(', ')}`;
}

function parametersOf(capability: string, system: string): string {
  if (capability === 'device.list') return `{ "systemCode": ${JSON.stringify(system)} }`;
  if (capability === 'device.set_property') return '{ "deviceCode": "PUMP01", "code": "startStop", "value": "start" }';
  return '{ "deviceCode": "PUMP01" }';
}
