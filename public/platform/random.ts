/*
 * Derives ids and fractions from one given byte source, so a source that repeats its bytes repeats
 * both.
 */
import type { Random } from './platform.ts';

/** Ids and fractions from a source of random bytes. */
export function randomFrom(bytes: Random['bytes']): Random {
  return {
    bytes,
    uuid() {
      const id = bytes(16);
      const view = new DataView(id.buffer);
      // Marks version 4 in byte 6 and the variant in byte 8: 0xff becomes 0x4f and 0xbf.
      view.setUint8(6, (view.getUint8(6) & 0x0f) | 0x40);
      view.setUint8(8, (view.getUint8(8) & 0x3f) | 0x80);
      const hex = Array.from(id, (byte) => byte.toString(16).padStart(2, '0')).join('');
      return hex.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
    },
    fraction: () => new DataView(bytes(4).buffer).getUint32(0) / 2 ** 32,
  };
}
