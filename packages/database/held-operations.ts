/**
 * Queued operations that need a person: the server refused them, or they can't be read. They stay in the queue, behind
 * all others, and are known by how their last error begins.
 */
export const REFUSED = 'Refused by the server: ';
export const UNREADABLE = 'This entry can’t be read. It stays on this device.';

/** The last one stands in books of earlier releases. */
const BEGINNINGS = [REFUSED.trim(), UNREADABLE, 'Rejected:'];

/** SQL over a row of `sync_outbox`: 1 or 0. */
export const IS_HELD = `(${BEGINNINGS.map((text) => `COALESCE(last_error, '') LIKE '${text}%'`).join(' OR ')})`;
