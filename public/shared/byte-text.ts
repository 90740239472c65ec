/** Each byte is an argument of one call, and the number of arguments is limited. */
const BYTES_AT_ONCE = 8_192;

/** A text with one letter for each byte. */
export function letterForByte(bytes: Uint8Array): string {
  let text = '';
  for (let at = 0; at < bytes.length; at += BYTES_AT_ONCE) {
    // Far faster than with the bytes as a list of arguments.
    text += Reflect.apply(String.fromCharCode, null, bytes.subarray(at, at + BYTES_AT_ONCE));
  }
  return text;
}

/**
 * The text of many bytes; undefined unless all are ASCII. Text from `TextDecoder` lies outside the page's own memory: clearing
 * away that of a large book would hold up a tap for a third of a second.
 */
export const asciiText = (bytes: Uint8Array): string | undefined => (isAscii(bytes) ? letterForByte(bytes) : undefined);

function isAscii(bytes: Uint8Array): boolean {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const inFours = bytes.length - (bytes.length % 4);
  let bits = 0;
  for (let at = 0; at < inFours; at += 4) bits |= view.getUint32(at);
  for (let at = inFours; at < bytes.length; at += 1) bits |= view.getUint8(at);
  return (bits & 0x80808080) === 0;
}
