/** A text file inside an archive. */
export interface ZippedText {
  readonly name: string;
  readonly text: string;
}

type Field = readonly [size: 2 | 4, value: number];

const VERSION = 20;
const UTF8_NAMES = 0x0800;
/** 1 January 1980, the first day that the format knows: the same content makes the same bytes. */
const NO_DAY = 0x21;

/** A ZIP archive of files as they are, not compressed. */
export function storedZip(files: readonly ZippedText[]): Uint8Array<ArrayBuffer> {
  const utf8 = new TextEncoder();
  const stored: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  let offset = 0;
  for (const file of files) {
    const name = utf8.encode(file.name);
    const data = utf8.encode(file.text);
    const described: Field[] = [
      [2, VERSION],
      [2, UTF8_NAMES],
      [2, 0], // not compressed
      [2, 0], // midnight
      [2, NO_DAY],
      [4, crc32(data)],
      [4, data.length],
      [4, data.length],
      [2, name.length],
      [2, 0], // no extra field
    ];
    const header = littleEndian([[4, 0x04034b50], ...described]);
    stored.push(header, name, data);
    directory.push(
      littleEndian([
        [4, 0x02014b50],
        [2, VERSION],
        ...described,
        [2, 0], // no comment
        [2, 0], // the first disk
        [2, 0],
        [4, 0], // no attributes
        [4, offset],
      ]),
      name,
    );
    offset += header.length + name.length + data.length;
  }
  const end = littleEndian([
    [4, 0x06054b50],
    [2, 0],
    [2, 0],
    [2, files.length],
    [2, files.length],
    [4, lengthOf(directory)],
    [4, offset],
    [2, 0],
  ]);
  return joined([...stored, ...directory, end]);
}

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, byte) => {
  let rest = byte;
  for (let bit = 0; bit < 8; bit += 1) rest = rest & 1 ? (rest >>> 1) ^ 0xedb88320 : rest >>> 1;
  return rest;
});

/** The checksum by which an archive knows damaged content. */
export function crc32(bytes: Uint8Array): number {
  let sum = 0xffffffff;
  for (const byte of bytes) sum = (sum >>> 8) ^ (CRC_TABLE[(sum ^ byte) & 0xff] ?? 0);
  return (sum ^ 0xffffffff) >>> 0;
}

const littleEndian = (fields: readonly Field[]) =>
  Uint8Array.from(fields.flatMap(([size, value]) => Array.from({ length: size }, (_, at) => value >>> (8 * at))));

const lengthOf = (pieces: readonly Uint8Array[]) => pieces.reduce((length, piece) => length + piece.length, 0);

function joined(pieces: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(lengthOf(pieces));
  let at = 0;
  for (const piece of pieces) {
    whole.set(piece, at);
    at += piece.length;
  }
  return whole;
}
