import { createHash } from 'node:crypto';
import { manifestText } from '../../../packages/sync/manifest.ts';

/** The digest of a list of ids, as a device works it out. */
export const digestOf = (ids: readonly string[]) => createHash('sha256').update(manifestText(ids)).digest('hex');
