/*
 * Keeps the webhooks of businesses and the queue of their deliveries in one SQLite file. Queuing
 * stores a pending delivery for each new change, together with how far the feed was looked at.
 * Taking marks due deliveries as processing and leases them for a minute; settling makes them
 * delivered, failed, or pending again at a later time. A lease that runs out makes its delivery
 * due once more, so a sender that stops halfway loses nothing. Callers pass in the time, and it is
 * stored as ISO text in UTC, which sorts and compares in the order of time.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import type { SqliteLike, SqlRow } from '../../packages/database/sqlite-like.ts';
import type { Migration } from './migrations.ts';
import type { Secrets } from './secrets.ts';

/** Where a business's changes are sent. */
export interface Webhook {
  readonly id: string;
  readonly tenantId: string;
  readonly url: string;
  readonly description: string | null;
  /** The events that are told, such as `sale.create`. Empty for every event. */
  readonly eventTypes: readonly string[];
  readonly payloadMode: 'identity' | 'full';
  readonly isActive: boolean;
  /** Who switched it on. Earlier releases didn't keep it. */
  readonly personId: string | null;
  readonly createdAt: string;
  readonly seen: Seen;
}

/** How far the business's changes were looked at: the last one, and in which life of its book. */
export interface Seen {
  readonly change: number;
  readonly epoch: number;
}

/** One change on its way to an address. */
export interface Delivery {
  readonly id: string;
  readonly webhookId: string;
  readonly eventType: string;
  /** The number of the change in the business's feed. */
  readonly change: number;
  /**
   * Includes the try under way: take raises it before handing the delivery out, so the first try
   * sees 1.
   */
  readonly attempts: number;
}

/**
 * What the feed knows of a delivery. The id is made in queue, and the attempts start at the
 * table's default of 0.
 */
export type Event = Pick<Delivery, 'eventType' | 'change'>;

/** How a try went; without a status nobody answered. */
export interface Outcome {
  readonly status?: number | undefined;
  /**
   * This alone decides whether a delivery succeeded. An answer that counts as a refusal needs an
   * error here, whatever its status, or settle takes it for delivered.
   */
  readonly error?: string | undefined;
}

export interface Webhooks {
  /** The latest first. */
  list(tenantId: string): Webhook[];
  /** The webhooks of all businesses that are switched on. */
  active(): Webhook[];
  /** Gives the secret by which the receiver knows our messages, for this once. */
  add(webhook: Omit<Webhook, 'isActive' | 'createdAt'>, now: Date): string;
  switch(tenantId: string, id: string, isActive: boolean, personId: string): void;
  secretOf(id: string): string;
  queue(webhook: Webhook, events: readonly Event[], seen: Seen, now: Date): void;
  /** Takes up to `count` deliveries that are due. Those that aren't settled within a minute are due again. */
  take(webhookId: string, count: number, now: Date): Delivery[];
  settle(delivery: Delivery, outcome: Outcome, now: Date): void;
  /** The deliveries as the screens read them, the latest first. */
  deliveries(tenantId: string, count: number): SqlRow[];
  /** How many deliveries are in which state. */
  health(tenantId: string, now: Date): SqlRow;
}

const MINUTE_MS = 60_000;
/** A receiver that is down for the night still gets everything. */
const AGAIN_AFTER_MINUTES = [1, 5, 30, 120, 720];
/**
 * Thirty days, counted from when a delivery was queued.
 */
const KEPT_MS = 30 * 86_400_000;

/**
 * The UNIQUE pair lets a webhook hold a change once, and queue relies on it to skip repeats.
 * Deliveries go with their webhook through the cascade, which SQLite carries out when foreign keys
 * are switched on.
 */
export const webhooksMigration: Migration = {
  id: '2026-12-28 webhooks',
  sql: `
    CREATE TABLE webhooks (
      id TEXT PRIMARY KEY,
      tenant_id TEXT NOT NULL,
      url TEXT NOT NULL,
      description TEXT,
      event_types TEXT NOT NULL,
      payload_mode TEXT NOT NULL,
      is_active INTEGER NOT NULL DEFAULT 1,
      sealed_secret TEXT NOT NULL,
      seen_change INTEGER NOT NULL,
      seen_epoch INTEGER NOT NULL,
      created_at TEXT NOT NULL
    ) WITHOUT ROWID;
    CREATE TABLE webhook_deliveries (
      id TEXT PRIMARY KEY,
      webhook_id TEXT NOT NULL REFERENCES webhooks (id) ON DELETE CASCADE,
      event_type TEXT NOT NULL,
      change INTEGER NOT NULL,
      status TEXT NOT NULL DEFAULT 'pending',
      attempts INTEGER NOT NULL DEFAULT 0,
      created_at TEXT NOT NULL,
      delivered_at TEXT,
      next_attempt_at TEXT,
      leased_until TEXT,
      last_status_code INTEGER,
      last_error TEXT,
      UNIQUE (webhook_id, change)
    );
    CREATE INDEX webhook_deliveries_by_status ON webhook_deliveries (status, next_attempt_at);
    CREATE INDEX webhook_deliveries_by_time ON webhook_deliveries (created_at);`,
};

/**
 * Rows from before this step get NULL, which webhookOf passes on as null. The INSERT in add names
 * the column, so this step has to be in place before a webhook is added.
 */
export const webhookMakers: Migration = {
  id: '2026-12-29 makers of webhooks',
  sql: 'ALTER TABLE webhooks ADD COLUMN person_id TEXT',
};

export function createWebhooks(file: SqliteLike, secrets: Secrets): Webhooks {
  const after = (now: Date, minutes: number) => new Date(now.getTime() + minutes * MINUTE_MS).toISOString();
  // `where` becomes part of the SQL itself, so it must stay fixed text from this function; what
  // callers supply goes into `values`. The id settles the order of webhooks made in the same
  // millisecond.
  const read = (where: string, values: string[]) =>
    file.all(`SELECT * FROM webhooks WHERE ${where} ORDER BY created_at DESC, id`, values).map(webhookOf);

  return {
    list: (tenantId) => read('tenant_id = ?', [tenantId]),
    active: () => read('is_active = 1', []),
    add({ id, tenantId, personId, url, description, eventTypes, payloadMode, seen }, now) {
      // Makes 64 hex digits. The table gets the sealed form, and the plain one goes back to the
      // caller.
      const secret = randomBytes(32).toString('hex');
      file.run(
        `INSERT INTO webhooks
           (id, tenant_id, person_id, url, description, event_types, payload_mode, sealed_secret, seen_change, seen_epoch, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        [
          id,
          tenantId,
          personId,
          url,
          description,
          JSON.stringify(eventTypes),
          payloadMode,
          secrets.seal(secret),
          seen.change,
          seen.epoch,
          now.toISOString(),
        ],
      );
      return secret;
    },
    // An id that belongs to another tenant matches no row, and nothing is said of it. The person
    // is overwritten when switching off as well as on. Waiting deliveries stay in the table, but
    // take passes over them while the webhook is off.
    switch: (tenantId, id, isActive, personId) =>
      file.run('UPDATE webhooks SET is_active = ?, person_id = ? WHERE tenant_id = ? AND id = ?', [
        isActive ? 1 : 0,
        personId,
        tenantId,
        id,
      ]),
    secretOf: (id) =>
      secrets.open(String(file.get('SELECT sealed_secret FROM webhooks WHERE id = ?', [id])?.sealed_secret)),
    // The deliveries and the mark are stored together. If the mark could be saved without them,
    // those changes would count as seen and never be sent.
    queue: ({ id }, events, seen, now) =>
      file.transaction(() => {
        const at = now.toISOString();
        for (const { eventType, change } of events) {
          // A change that is queued again keeps its first row, with the state and attempts it has
          // reached. A new one is due at once, because its next attempt is set to now.
          file.run(
            `INSERT OR IGNORE INTO webhook_deliveries (id, webhook_id, event_type, change, created_at, next_attempt_at)
             VALUES (?, ?, ?, ?, ?, ?)`,
            [randomUUID(), id, eventType, change, at, at],
          );
        }
        // Runs for an empty list too, so the mark also moves past changes that gave this webhook
        // nothing to send.
        file.run('UPDATE webhooks SET seen_change = ?, seen_epoch = ? WHERE id = ?', [seen.change, seen.epoch, id]);
        const old = new Date(now.getTime() - KEPT_MS).toISOString();
        // Sweeps the deliveries of all webhooks, not just this one. Pending and processing rows
        // stay, whatever their age.
        file.run("DELETE FROM webhook_deliveries WHERE created_at < ? AND status IN ('delivered', 'failed')", [old]);
      }),
    // Choosing and marking happen in one statement, so two callers can't get the same delivery
    // under one lease. Taken at 12:00, it is leased until 12:01; if it is still processing then,
    // it can be taken again, and that counts as another attempt. The inner ORDER BY decides which
    // rows are chosen, but SQLite doesn't promise that RETURNING gives them in that order.
    take: (webhookId, count, now) =>
      file
        .all(
          `UPDATE webhook_deliveries SET status = 'processing', attempts = attempts + 1, leased_until = ?1
           WHERE id IN (
             SELECT d.id FROM webhook_deliveries d JOIN webhooks w ON w.id = d.webhook_id
             WHERE w.id = ?4 AND w.is_active = 1 AND (d.status = 'pending' AND d.next_attempt_at <= ?2
               OR d.status = 'processing' AND d.leased_until <= ?2)
             ORDER BY d.next_attempt_at LIMIT ?3)
           RETURNING *`,
          [after(now, 1), now.toISOString(), count, webhookId],
        )
        .map((row) => ({
          id: String(row.id),
          webhookId: String(row.webhook_id),
          eventType: String(row.event_type),
          change: Number(row.change),
          attempts: Number(row.attempts),
        })),
    settle({ id, attempts }, { status, error }, now) {
      const isDelivered = error === undefined;
      // After the first failed try the wait is 1 minute, after the fifth 720. The sixth finds no
      // entry, and the delivery is failed for good. The waits add up to 876 minutes, or 14 hours
      // and 36 minutes.
      const wait = AGAIN_AFTER_MINUTES[attempts - 1];
      const state = isDelivered ? 'delivered' : wait === undefined ? 'failed' : 'pending';
      // Each try overwrites the status code and the error of the one before, so a success clears
      // an old error. Rows that are settled for good have no next attempt.
      file.run(
        `UPDATE webhook_deliveries SET status = ?, delivered_at = ?, next_attempt_at = ?, leased_until = NULL,
           last_status_code = ?, last_error = ? WHERE id = ?`,
        [
          state,
          isDelivered ? now.toISOString() : null,
          state === 'pending' ? after(now, wait ?? 0) : null,
          status ?? null,
          error ?? null,
          id,
        ],
      );
    },
    // A delivery doesn't know its tenant, hence the join. All rows of one call to queue share
    // their created_at, so the number of the change puts them in order.
    deliveries: (tenantId, count) =>
      file.all(
        `SELECT d.id, d.webhook_id AS endpoint_id, d.event_type, d.status, d.attempts, d.created_at, d.delivered_at,
           d.next_attempt_at, d.last_status_code, d.last_error
         FROM webhook_deliveries d JOIN webhooks w ON w.id = d.webhook_id
         WHERE w.tenant_id = ? ORDER BY d.created_at DESC, d.change DESC LIMIT ?`,
        [tenantId, count],
      ),
    // `due` is a part of `pending`, and `expired_leases` a part of `processing`, so the figures
    // must not be added up. Webhooks that are switched off count too, so `due` can include
    // deliveries that take won't hand out. Without webhooks each count is 0.
    health(tenantId, now) {
      const deliveries = file.get(
        `SELECT COUNT(*) FILTER (WHERE status = 'pending') AS pending,
           COUNT(*) FILTER (WHERE status = 'pending' AND next_attempt_at <= ?1) AS due,
           COUNT(*) FILTER (WHERE status = 'processing') AS processing,
           COUNT(*) FILTER (WHERE status = 'processing' AND leased_until <= ?1) AS expired_leases,
           COUNT(*) FILTER (WHERE status = 'failed') AS failed,
           COUNT(*) FILTER (WHERE status = 'delivered') AS delivered
         FROM webhook_deliveries WHERE webhook_id IN (SELECT id FROM webhooks WHERE tenant_id = ?2)`,
        [now.toISOString(), tenantId],
      );
      return { ...deliveries };
    },
  };
}

/**
 * A mode other than 'full' is read as 'identity'. The nullable columns are tested first, since
 * String(null) would give the text "null".
 */
const webhookOf = (row: SqlRow): Webhook => ({
  id: String(row.id),
  tenantId: String(row.tenant_id),
  url: String(row.url),
  description: row.description === null ? null : String(row.description),
  eventTypes: JSON.parse(String(row.event_types)),
  payloadMode: row.payload_mode === 'full' ? 'full' : 'identity',
  isActive: row.is_active === 1,
  personId: row.person_id === null ? null : String(row.person_id),
  createdAt: String(row.created_at),
  seen: { change: Number(row.seen_change), epoch: Number(row.seen_epoch) },
});
