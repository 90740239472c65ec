import { createHash } from 'node:crypto';

/** The SHA-256 of a text as it stands, or of anything else as JSON: 64 small hexadecimal digits. */
export const sha256Of = (value: unknown): string =>
  createHash('sha256')
    .update(typeof value === 'string' ? value : JSON.stringify(value))
    .digest('hex');
