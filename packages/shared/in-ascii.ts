/**
 * The same JSON with nothing but ASCII in it. Browsers take three times as long to read one in which anything else stands, be it a
 * single dash.
 */
export function inAscii(json: string): string {
  return json.replace(/[\u0080-\uffff]/g, (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`);
}

/**
 * `inAscii` for the bytes of a JSON, several times as fast as by way of a string. What is in ASCII already is given back as it is.
 * It runs in workers as text, so it uses nothing else of this file.
 */
export function bytesInAscii(json: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const { length } = json;
  let at = 0;
  while (at < length && (json[at] as number) < 0x80) at += 1;
  if (at === length) return json;
  // Two bytes become six at most; of longer letters there are more bytes for them.
  const ascii = new Uint8Array(at + 3 * (length - at));
  ascii.set(json.subarray(0, at));
  let end = at;
  const write = (unit: number) => {
    ascii[end] = 0x5c;
    ascii[end + 1] = 0x75;
    for (let digit = 0; digit < 4; digit += 1) {
      const value = (unit >> (12 - 4 * digit)) & 0xf;
      ascii[end + 2 + digit] = value < 10 ? 0x30 + value : 0x57 + value;
    }
    end += 6;
  };
  const next = () => (json[at++] as number) & 0x3f;
  while (at < length) {
    const first = json[at++] as number;
    if (first < 0x80) {
      ascii[end] = first;
      end += 1;
    } else if (first < 0xe0) write(((first & 0x1f) << 6) | next());
    else if (first < 0xf0) write(((first & 0xf) << 12) | (next() << 6) | next());
    else {
      const rest = (((first & 0x7) << 18) | (next() << 12) | (next() << 6) | next()) - 0x10000;
      write(0xd800 | (rest >> 10));
      write(0xdc00 | (rest & 0x3ff));
    }
  }
  return ascii.slice(0, end);
}
