import { buildZip } from '#artifact';
import { encodeText } from '#common';

interface Maker {
  /** What the archive says of where it was made: 0 stands for DOS and Windows, 3 for Unix. */
  madeBy?: number;
  /** Bits of every entry: 1 for one with a password, 0x800 for a name in UTF-8. */
  flags?: number;
}

/** Packs files as a Chinese Windows does, unless told otherwise: names in GBK, and no word about that. */
export function packOnWindows(
  files: Record<string, string | Uint8Array>,
  { madeBy = 0, flags = 0 }: Maker = {},
): Buffer {
  const names = Object.keys(files).map((name) => encodeText(name, flags & 0x800 ? 'utf-8' : 'gb18030')!);
  const zip = buildZip(
    Object.values(files).map((text, n) => ({ name: '-'.repeat(names[n]!.length), data: Buffer.from(text as string) })),
  );
  let at = zip.readUInt32LE(zip.length - 6);
  for (const name of names) {
    const header = zip.readUInt32LE(at + 42);
    zip[at + 5] = madeBy;
    zip.writeUInt16LE(flags, at + 8);
    zip.writeUInt16LE(flags, header + 6);
    name.copy(zip, at + 46);
    name.copy(zip, header + 30);
    at += 46 + name.length;
  }
  return zip;
}
