/**
 * The bytes of `bcryptprimitives.dll`, which Wine lacks and programs written in Go want. Its one function, `ProcessPrng`,
 * is only another name for one that Wine has.
 */
export function randomLibrary(): Buffer {
  const file = Buffer.alloc(0x400);
  const numbers = (at: number, bytes: 2 | 4, values: Record<number, number>) => {
    for (const [offset, value] of Object.entries(values)) file.writeUIntLE(value, at + Number(offset), bytes);
  };
  file.write('MZ');
  file.writeUInt32LE(HEADER, 0x3c);
  file.write('PE\0\0', HEADER);
  const machine = HEADER + 4;
  numbers(machine, 2, { 0: 0x8664, 2: 1, 16: OPTIONAL_BYTES, 18: 0x2022 }); // x64, one section, a library
  const optional = machine + 20;
  numbers(optional, 2, { 0: 0x20b, 40: 6, 48: 6, 68: 3, 70: 0x100 }); // 64 bits, made for Windows 6
  numbers(optional, 4, { 32: PLACE, 36: STORED, 56: PLACE * 2, 60: STORED, 108: 16, 112: PLACE, 116: 0x100 });
  file.writeBigUInt64LE(0x180000000n, optional + 24); // where it would like to lie
  for (const at of [72, 80, 88, 96]) file.writeBigUInt64LE(0x100000n, optional + at); // stack and heap
  const section = optional + OPTIONAL_BYTES;
  file.write('.edata', section);
  numbers(section, 4, { 8: 0x100, 12: PLACE, 16: STORED, 20: STORED, 36: 0x40000040 });

  let next = 52; // behind the directory of exports and its three tables of one entry
  const [library, name, target] = ['bcryptprimitives.dll', 'ProcessPrng', 'advapi32.SystemFunction036'].map((text) => {
    const at = next;
    file.write(`${text}\0`, STORED + at);
    next += text.length + 1;
    return PLACE + at;
  }) as [number, number, number];
  const [functions, names, ordinals] = [40, 44, 48].map((at) => PLACE + at) as [number, number, number];
  numbers(STORED, 4, {
    12: library,
    16: 1,
    20: 1,
    24: 1,
    28: functions,
    32: names,
    36: ordinals,
    40: target,
    44: name,
  });
  return file;
}

const HEADER = 0x40;
const OPTIONAL_BYTES = 240;
/** Where its one section lies in memory, and where in the file. */
const PLACE = 0x1000;
const STORED = 0x200;
