/** Three planes of one byte a pixel: brightness, blue and red difference. */
export interface Picture {
  width: number;
  height: number;
  planes: [Uint8Array, Uint8Array, Uint8Array];
}

// biome-ignore format: the usual luminance table, in rows
const COARSENESS = [
  16, 11, 10, 16, 24, 40, 51, 61,
  12, 12, 14, 19, 26, 58, 60, 55,
  14, 13, 16, 24, 40, 57, 69, 56,
  14, 17, 22, 29, 51, 87, 80, 62,
  18, 22, 37, 56, 68, 109, 103, 77,
  24, 35, 55, 64, 81, 104, 113, 92,
  49, 64, 78, 87, 103, 121, 120, 101,
  72, 92, 95, 98, 112, 100, 103, 99,
];

/** Positions in a block from low to high frequency. */
const ZIGZAG = Array.from({ length: 64 }, (_, at) => at).sort((a, b) => {
  const diagonal = (at: number) => (at >> 3) + (at & 7);
  const along = (at: number) => (diagonal(at) % 2 ? at >> 3 : at & 7);
  return diagonal(a) - diagonal(b) || along(a) - along(b);
});

const COSINES = Array.from({ length: 64 }, (_, at) => {
  const [frequency, place] = [at >> 3, at & 7];
  return (Math.cos(((2 * place + 1) * frequency * Math.PI) / 16) * (frequency ? 1 : Math.SQRT1_2)) / 2;
});

/**
 * One code table each for the first value of a block and for the others. Drawn pictures are mostly even, so the symbol
 * for "nothing more" takes one bit and all others share one length.
 */
const FIRST = codesOf(
  [0],
  5,
  Array.from({ length: 11 }, (_, size) => size + 1),
);
const REST = codesOf(
  [0],
  9,
  Array.from({ length: 161 }, (_, at) => (at === 160 ? 0xf0 : ((at / 10) << 4) | ((at % 10) + 1))),
);

interface Codes {
  lengths: number[];
  symbols: number[];
  code: Map<number, { bits: number; length: number }>;
}

function codesOf(short: [number], length: number, long: number[]): Codes {
  const lengths = Array.from({ length: 16 }, (_, at) => (at === 0 ? 1 : at === length - 1 ? long.length : 0));
  const code = new Map(long.map((symbol, at) => [symbol, { bits: (1 << (length - 1)) + at, length }]));
  return { lengths, symbols: [...short, ...long], code: code.set(short[0], { bits: 0, length: 1 }) };
}

/** Baseline JPEG at full colour resolution. `quality` runs from 1 to 100. */
export function encodeJpeg(picture: Picture, quality: number): Buffer {
  const { width, height, planes } = picture;
  const scale = quality < 50 ? 5000 / quality : 200 - 2 * quality;
  const steps = COARSENESS.map((step) => Math.min(255, Math.max(1, Math.round((step * scale) / 100))));
  const bits = bitWriter();
  const before = [0, 0, 0];
  const block = new Float64Array(64);
  for (let top = 0; top < height; top += 8) {
    for (let left = 0; left < width; left += 8) {
      for (let part = 0; part < planes.length; part++) {
        const values = readBlock(planes[part]!, picture, left, top, block)
          ? [Math.round((block[0]! * 8) / steps[0]!)]
          : frequencies(block, steps);
        writeBlock(bits, values, before[part]!);
        before[part] = values[0]!;
      }
    }
  }
  return Buffer.concat([headOf(width, height, steps), bits.end(), Buffer.from([0xff, 0xd9])]);
}

/** Whether the block is of one colour. Beyond the right and lower edge the last pixels repeat. */
function readBlock(plane: Uint8Array, size: Picture, left: number, top: number, block: Float64Array): boolean {
  const [right, bottom] = [size.width - 1, size.height - 1];
  let even = true;
  for (let row = 0; row < 8; row++) {
    const line = Math.min(top + row, bottom) * size.width;
    for (let column = 0; column < 8; column++) {
      const value = plane[line + Math.min(left + column, right)]! - 128;
      block[row * 8 + column] = value;
      even &&= value === block[0];
    }
  }
  return even;
}

/** The block's frequencies from low to high, in steps of its table. */
function frequencies(block: Float64Array, steps: number[]): number[] {
  const all = transform(transform(block));
  return ZIGZAG.map((at) => Math.round(all[at]! / steps[at]!));
}

/** Turns rows into frequencies and the result on its side, so that a second pass does the columns. */
function transform(block: Float64Array): Float64Array {
  const turned = new Float64Array(64);
  for (let at = 0; at < 64; at++) {
    const [frequency, row] = [at >> 3, at & 7];
    for (let place = 0; place < 8; place++) turned[at]! += block[row * 8 + place]! * COSINES[frequency * 8 + place]!;
  }
  return turned;
}

type BitWriter = ReturnType<typeof bitWriter>;

function writeBlock(bits: BitWriter, values: number[], before: number): void {
  writeValue(bits, FIRST, 0, values[0]! - before);
  const last = values.findLastIndex((value) => value !== 0);
  let zeros = 0;
  for (let at = 1; at <= last; at++) {
    if (values[at] === 0) zeros++;
    else {
      for (; zeros > 15; zeros -= 16) bits.put(REST.code.get(0xf0)!);
      writeValue(bits, REST, zeros, values[at]!);
      zeros = 0;
    }
  }
  if (last < 63) bits.put(REST.code.get(0)!);
}

/** How many bits a value takes stands in its symbol; the bits follow, negative ones one less. */
function writeValue(bits: BitWriter, codes: Codes, zeros: number, value: number): void {
  const length = 32 - Math.clz32(Math.abs(value));
  bits.put(codes.code.get((zeros << 4) | length)!);
  if (length) bits.put({ bits: value < 0 ? value + (1 << length) - 1 : value, length });
}

function bitWriter() {
  const bytes: number[] = [];
  let held = 0;
  let count = 0;
  const put = ({ bits, length }: { bits: number; length: number }) => {
    held = (held << length) | bits;
    count += length;
    while (count >= 8) {
      count -= 8;
      const byte = (held >> count) & 255;
      bytes.push(byte);
      if (byte === 255) bytes.push(0); // 255 alone would begin a marker
    }
    held &= (1 << count) - 1;
  };
  return {
    put,
    end(): Buffer {
      if (count) put({ bits: (1 << (8 - count)) - 1, length: 8 - count });
      return Buffer.from(bytes);
    },
  };
}

function headOf(width: number, height: number, steps: number[]): Buffer {
  const segment = (marker: number, ...body: number[]) => [0xff, marker, 0, 0, ...body];
  const table = (kind: number, { lengths, symbols }: Codes) => segment(0xc4, kind, ...lengths, ...symbols);
  const size = [height >> 8, height & 255, width >> 8, width & 255];
  const parts = [
    segment(0xe0, ...Buffer.from('JFIF\0'), 1, 1, 0, 0, 1, 0, 1, 0, 0),
    segment(0xdb, 0, ...ZIGZAG.map((at) => steps[at]!)),
    segment(0xc0, 8, ...size, 3, ...[1, 2, 3].flatMap((id) => [id, 0x11, 0])),
    table(0x00, FIRST),
    table(0x10, REST),
    segment(0xda, 3, ...[1, 2, 3].flatMap((id) => [id, 0]), 0, 63, 0),
  ];
  for (const part of parts) {
    part[2] = (part.length - 2) >> 8;
    part[3] = (part.length - 2) & 255;
  }
  return Buffer.from([0xff, 0xd8, ...parts.flat()]);
}
