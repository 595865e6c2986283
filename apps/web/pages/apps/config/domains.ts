/** Which capability reads or writes a kind of data, and what it yields. */
interface DomainUse {
  capability: string;
  fields: readonly string[];
}

const PROPERTIES = 'device.get_properties';
const OPERATION = 'device.get_operation_status';
/**
 * One object stands behind both controlCommand and control, so an edit here changes what the two
 * rows show.
 */
const SET = { capability: 'device.set_property', fields: ['deviceCode', 'code', 'value'] };

const DOMAIN_USE: Readonly<Record<string, DomainUse>> = {
  deviceCatalog: { capability: 'device.list', fields: ['deviceCode', 'deviceName', 'online'] },
  realtimeProperties: {
    capability: PROPERTIES,
    fields: ['code', 'name', 'value', 'enumItems', 'quality', 'occurredAtMs', 'readWrite'],
  },
  operationStatus: {
    capability: OPERATION,
    fields: ['online', 'controlSuppressed', 'eventSuppressed', 'maintenanceTagged'],
  },
  controlCommand: SET,
  runStatus: { capability: PROPERTIES, fields: ['runState', 'fault', 'mode'] },
  level: { capability: PROPERTIES, fields: ['level', 'levelHigh', 'levelLow'] },
  current: { capability: PROPERTIES, fields: ['current', 'loadRate'] },
  fault: { capability: PROPERTIES, fields: ['faultCode', 'faultText', 'occurredAtMs'] },
  operation: { capability: OPERATION, fields: ['online', 'controlSuppressed', 'maintenanceTagged'] },
  attributes: { capability: 'device.get_attributes', fields: ['manufacturer', 'model', 'ratedPower'] },
  control: SET,
};

/**
 * A domain code without an entry gets a dash and no fields, which the permission list shows as an
 * unknown number of fields. Callers need no check of their own.
 */
export function useOf(domain: string): DomainUse {
  // Object.hasOwn ignores what the table inherits from Object.prototype. A domain code of
  // "constructor" therefore gets the fallback and not a built-in function.
  return Object.hasOwn(DOMAIN_USE, domain) ? DOMAIN_USE[domain]! : { capability: '—', fields: [] };
}
