/*
 * Turns a capability's reply into a short Chinese text for the model. The capability id picks the
 * layout: a title with one line per device, property or attribute, a single line for the operation
 * status, or cut JSON for the rest. The counts in titles are taken from the reply and not from the
 * lines below them.
 */
import { asRecord, cutUnits, recordsIn } from '#common';
import { type Data, isEmpty } from './values.ts';

/** What the model reads of a capability's result. */
export function summarize(capabilityId: string, data: Data): string {
  switch (capabilityId) {
    case 'device.list': {
      const lines = recordsIn(data.devices).map(
        (device) => `${device.deviceCode} ${device.deviceName} ${online(device)}`,
      );
      return listed(`共 ${data.count} 台设备（在线 ${data.onlineCount}）：`, lines);
    }
    case 'device.get_properties': {
      const device = asRecord(data.device);
      const title = `设备 ${device.deviceName}（${device.deviceCode}）${online(device)}，${data.count} 项属性：`;
      return listed(title, recordsIn(data.properties).map(propertyLine));
    }
    case 'device.get_attributes': {
      const lines = recordsIn(data.attributes).map(
        ({ name, code, value }) => `${name || code} = ${isEmpty(value) ? '—' : value}`,
      );
      return listed(`设备特性 ${data.count} 项：`, lines);
    }
    case 'device.get_operation_status':
      return operationState(asRecord(data.state));
    default:
      // Results without a layout of their own, such as that of a write, are shown raw, cut to 2000
      // so that a big one cannot flood the model.
      return cutUnits(JSON.stringify(data), 2000);
  }
}

function listed(title: string, lines: string[]): string {
  return `${title}\n${lines.join('\n')}`;
}

function online(device: Data): string {
  // A device whose reply lacks `online` is told as offline.
  return device.online ? '在线' : '离线';
}

function propertyLine(property: Data): string {
  const { name, code, quality } = property;
  // A missing or empty quality raises no doubt; `stale` adds `[质量 stale]`.
  const doubt = quality && quality !== 'good' ? ` [质量 ${quality}]` : '';
  return `${name}（${code}）= ${shownValue(property)}${doubt}`;
}

function shownValue({ value, unit, enumItems }: Data): string {
  const items = recordsIn(enumItems);
  // Compared as text, so a value '1' finds the item with 1.
  const named = items.find((item) => String(item.value) === String(value))?.name;
  if (named) return String(named);
  if (isEmpty(value)) return '无数据';
  // A number that no enum item names, such as 7, is shown bare: units belong to measured values
  // like `1.42 m`.
  return unit && items.length === 0 ? `${value} ${unit}` : String(value);
}

function operationState(state: Data): string {
  // `JSON.stringify(undefined)` gives `undefined`, so a missing flag reads 未知 while `false` stays
  // `false`.
  const flag = (name: string) => JSON.stringify(state[name]) ?? '未知';
  return [
    `在线=${flag('online')}`,
    `控制抑制=${flag('controlSuppressed')}`,
    `事件抑制=${flag('eventSuppressed')}`,
    `检修挂牌=${flag('maintenanceTagged')}`,
  ].join('，');
}
