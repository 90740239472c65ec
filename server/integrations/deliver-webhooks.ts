import { createHmac } from 'node:crypto';
import { request } from 'node:https';
import { isDeepStrictEqual } from 'node:util';
import { messageOf } from '../../public/shared/reason-of.ts';
import { mayDo } from '../business/access.ts';
import { isPutOff } from '../http/refusal.ts';
import { headOf } from '../ledger/feed.ts';
import { dataEpoch } from '../ledger/sync/epoch.ts';
import { FEED_KINDS } from '../ledger/sync/kinds.ts';
import { readMoment, readTold } from '../ledger/sync/told.ts';
import type { Businesses, Tenant } from '../store/businesses.ts';
import type { People } from '../store/people.ts';
import type { Delivery, Event, Outcome, Seen, Webhook } from '../store/webhooks.ts';
import { lookupPublicly, publicUrl } from './public-address.ts';

/** Sends a message and tells how it went. It never fails. */
export type Post = (url: string, headers: Readonly<Record<string, string>>, body: string) => Promise<Outcome>;

/** Sends each change of a business to the addresses that asked for it, and again where nobody took it. */
export interface WebhookPost {
  /** What has happened since the last time, and what is due again. */
  deliver(): Promise<void>;
  close(): void;
}

/**
 * Whether the business's changes go there. As with a service key, that ends with the membership or the right of whoever asked for
 * it; somebody else can switch it on again.
 */
export function isServed(people: People, tenant: Tenant, { id, isActive, personId }: Webhook): boolean {
  const created = "SELECT user_id FROM server_audit WHERE entity_type = 'webhook' AND entity_id = ? ORDER BY seq DESC";
  const maker = personId ?? tenant.book.get(created, [id])?.user_id;
  const member = people.memberships(String(maker)).find(({ tenantId }) => tenantId === tenant.id);
  return isActive && member !== undefined && mayDo({ tenant, role: member.role }, 'data.integrations.create');
}

const OPERATIONS = ['create', 'update', 'delete'] as const;
export const EVENT_TYPES = Object.keys(FEED_KINDS).flatMap((kind) => OPERATIONS.map((done) => `${kind}.${done}`));

const EVERY_MS = 5000;
const LIMIT_MS = 10_000;
const AT_ONCE = 5;
/** How many changes are taken at once, so that an import of thousands holds up nothing else on the server. */
const MOST_CHANGES = 500;

export function startWebhookPost(
  { people, businesses, now }: { people: People; businesses: Businesses; now: () => number },
  post: Post = postPublicly,
): WebhookPost {
  const { webhooks } = people;
  const atWork = new Set<string>();
  let [isOurs, isClosed] = [false, false];

  async function deliver(): Promise<void> {
    try {
      const active = webhooks.active();
      // Of several servers one does it until its end.
      isOurs ||= active.length > 0 && businesses.works.take('webhooks');
      if (isOurs) await Promise.all(active.map(serve));
    } catch (error) {
      console.error('Webhooks could not be delivered:', error);
    }
  }

  /** Each by itself: a receiver that is slow or silent keeps nobody else waiting. */
  async function serve(webhook: Webhook): Promise<void> {
    if (atWork.has(webhook.id)) return;
    atWork.add(webhook.id);
    const take = () => (isClosed ? [] : webhooks.take(webhook.id, AT_ONCE, new Date(now())));
    try {
      lookForChanges(webhook);
      for (let due = take(); due.length > 0; due = take()) await Promise.all(due.map(send));
    } finally {
      atWork.delete(webhook.id);
    }
  }

  /** Looks what has happened in a business. A damaged book holds back none of the messages of the others. */
  function lookForChanges(webhook: Webhook): void {
    try {
      const tenant = businesses.openBusiness(webhook.tenantId);
      const { events, seen } = eventsSince(tenant, webhook, isServed(people, tenant, webhook));
      if (!isDeepStrictEqual(seen, webhook.seen)) webhooks.queue(webhook, events, seen, new Date(now()));
    } catch (error) {
      if (isPutOff(error)) return;
      console.error(`The changes of the business ${webhook.tenantId} could not be read for its webhooks:`, error);
    }
  }

  async function send(delivery: Delivery): Promise<void> {
    const outcome = await sendTo(delivery).catch((error) => ({ error: messageOf(error) }));
    // A server that is closing can't note the outcome any more. It sends the message again after its next start.
    if (!isClosed) webhooks.settle(delivery, outcome, new Date(now()));
  }

  async function sendTo(delivery: Delivery): Promise<Outcome> {
    const webhook = webhooks.active().find(({ id }) => id === delivery.webhookId);
    const tenant = webhook && businesses.openBusiness(webhook.tenantId);
    if (!tenant || !isServed(people, tenant, webhook)) return { error: 'This was switched off.' };
    const body = bodyOf(tenant, webhook, delivery);
    if (!body) return { error: 'The change has gone from the books, as after a restore.' };
    const timestamp = String(Math.floor(now() / 1000));
    const headers = {
      'content-type': 'application/json',
      'x-zarlen-event': delivery.eventType,
      'x-zarlen-event-id': delivery.id,
      'x-zarlen-timestamp': timestamp,
      'x-zarlen-signature': signatureOf(webhooks.secretOf(webhook.id), timestamp, body),
    };
    return post(webhook.url, headers, body);
  }

  const pulse = setInterval(() => void deliver(), EVERY_MS).unref();
  return {
    deliver,
    close() {
      isClosed = true;
      if (isOurs) businesses.works.end('webhooks');
      clearInterval(pulse);
    },
  };
}

/** What has happened that the webhook asked for. */
function eventsSince(
  { book }: Tenant,
  { seen, eventTypes }: Webhook,
  isWanted: boolean,
): { events: Event[]; seen: Seen } {
  const epoch = dataEpoch({ book });
  // After a restore the feed tells everything once more, and nothing of it has just happened. What happens while nobody may
  // hear of it isn't told later either.
  if (epoch !== seen.epoch || !isWanted) return { events: [], seen: { change: headOf({ book }), epoch } };
  const events = book
    .all('SELECT seq, kind, operation FROM server_feed WHERE seq > ? ORDER BY seq LIMIT ?', [seen.change, MOST_CHANGES])
    .map((row) => ({ eventType: `${row.kind}.${String(row.operation).toLowerCase()}`, change: Number(row.seq) }));
  return {
    events: events.filter(({ eventType }) => eventTypes.length === 0 || eventTypes.includes(eventType)),
    seen: { change: events.at(-1)?.change ?? seen.change, epoch },
  };
}

const signatureOf = (secret: string, timestamp: string, body: string): string =>
  `sha256=${createHmac('sha256', secret).update(`${timestamp}.${body}`).digest('hex')}`;

/** Who wants only to know that something changed gets no more than its id. */
function bodyOf({ book, id }: Tenant, { payloadMode }: Webhook, { id: event, eventType, change }: Delivery) {
  const row = book.get('SELECT * FROM server_feed WHERE seq = ?', [change]);
  return (
    row &&
    JSON.stringify({
      id: event,
      type: eventType,
      business_id: id,
      occurred_at: readMoment(row),
      record: { kind: row.kind, id: row.entity_id },
      ...(payloadMode === 'full' && { data: readTold({ book, tenant: { id } }, row) }),
    })
  );
}

/** Follows no redirect, and goes nowhere in our own network. */
export const postPublicly: Post = (address, headers, body) =>
  new Promise((resolve) => {
    const url = publicUrl(address);
    if (!url) return resolve({ error: 'This is no public https address.' });
    const signal = AbortSignal.timeout(LIMIT_MS);
    const sent = request(url, { method: 'POST', headers, lookup: lookupPublicly, signal, agent: false }, (answer) => {
      const { statusCode: status = 0 } = answer;
      answer.destroy();
      resolve(status >= 200 && status < 300 ? { status } : { status, error: `The receiver answered ${status}.` });
    });
    sent.on('error', ({ message }) => resolve({ error: message }));
    // Also after an answer that is none, such as "101 Switching Protocols".
    sent.on('close', () => resolve({ error: 'The receiver gave no answer.' }));
    sent.end(body);
  });
