import { letterForByte } from './byte-text.ts';

export const toBase64 = (bytes: Uint8Array): string => btoa(letterForByte(bytes));

export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let at = 0; at < binary.length; at += 1) bytes[at] = binary.charCodeAt(at);
  return bytes;
}
