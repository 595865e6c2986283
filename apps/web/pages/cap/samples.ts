const PUMP = { deviceCode: 'K0902QM-PDR-03-04' };

/** Parameters to begin with; capabilities that aren't named here begin with none. */
export const SAMPLES: Record<string, object> = {
  'device.list': {},
  'device.get_properties': PUMP,
  'device.get_attributes': PUMP,
  'device.get_operation_status': PUMP,
  'device.set_property': { ...PUMP, code: 'APumpStartStopControl', value: 1 },
};
