/**
 * The same JSON with nothing but ASCII in it. Browsers take three times as long to read one in which anything else stands, be it a
 * single dash.
 */
export function inAscii(json: string): string {
  return json.replace(/[\u0080-\uffff]/g, (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`);
}

/**
 * `inAscii` for the bytes of a JSON. What is in ASCII already is given back as it is, and is looked through quickly. It runs in
 * workers as text, so it uses nothing else of this file.
 */
export function bytesInAscii(json: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const { length } = json;
  let more = 0;
  for (let at = 0; at < length; at += 1) {
    const first = json[at] as number;
    // A letter becomes six bytes, or twelve.
    if (first >= 0xc0) more += first < 0xe0 ? 4 : first < 0xf0 ? 3 : 8;
  }
  if (more === 0) return json;
  const ascii = new Uint8Array(length + more);
  let end = 0;
  for (let at = 0; at < length; ) {
    const first = json[at++] as number;
    if (first < 0x80) {
      ascii[end++] = first;
      continue;
    }
    const others = first < 0xe0 ? 1 : first < 0xf0 ? 2 : 3;
    let letter = first & (0x3f >> others);
    for (const next = at + others; at < next; at += 1) letter = (letter << 6) | ((json[at] as number) & 0x3f);
    const units = letter < 0x10000 ? [letter] : [0xd800 | ((letter - 0x10000) >> 10), 0xdc00 | (letter & 0x3ff)];
    for (const unit of units) {
      ascii[end++] = 0x5c;
      ascii[end++] = 0x75;
      for (let shift = 12; shift >= 0; shift -= 4) {
        const digit = (unit >> shift) & 0xf;
        ascii[end++] = digit < 10 ? 0x30 + digit : 0x57 + digit;
      }
    }
  }
  return ascii;
}
