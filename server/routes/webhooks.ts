/*
 * Registers the addresses to which changes of a business are sent, switches them on and off, and
 * lists them with their deliveries. An address has to pass `publicUrl` as text and then
 * `needPublicHost` by lookup before it is stored. Creations and switches go on record through
 * `note`, and answers come from `listWebhooks`, which leaves out the query of an address.
 */
import { lookup } from 'node:dns/promises';
import { recordChange } from '../business/audit.ts';
import { digits, id, list, Misfit, oneOf, onOff, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, patch, post, type Reader } from '../http/route.ts';
import { EVENT_TYPES, isServed } from '../integrations/deliver-webhooks.ts';
import { isPublicAddress, publicUrl } from '../integrations/public-address.ts';
import { headOf } from '../ledger/feed.ts';
import { dataEpoch } from '../ledger/sync/epoch.ts';
import type { Webhook } from '../store/webhooks.ts';

/** Where the business's changes are sent. */

const address: Reader<string> = (value) => {
  // What is stored is the normalized `href`, not the text as typed.
  const url = publicUrl(text(1000)(value));
  if (!url) throw new Misfit('must be a public https address');
  return url.href;
};

/**
 * The id comes from the caller, and the handler uses it to find the new webhook again.
 */
const subscription = record({
  id,
  url: address,
  description: optional(text(200)),
  event_types: optional(list(oneOf(...EVENT_TYPES), { max: EVENT_TYPES.length })),
  payload_mode: optional(oneOf('identity', 'full')),
});

export default defineRoutes(
  get('/webhooks', listWebhooks),
  get('/webhooks/deliveries', { query: record({ limit: optional(digits({ min: 1, max: 100 })) }) }, (call) =>
    call.people.webhooks.deliveries(call.tenant.id, call.query.limit ?? 20),
  ),

  // The answer holds the secret, so it isn't kept for a repeat as others are.
  post('/webhooks', { ownWrites: true, body: subscription }, async (call) => {
    const { people, tenant, book, session, body, now } = call;
    const { url, description = null, event_types: eventTypes = [], payload_mode: payloadMode = 'identity' } = body;
    // The lookup has to be awaited before the transaction, whose callback runs without waiting for
    // anything.
    await needPublicHost(new URL(url).hostname);
    const secret = book.transaction(() => {
      const asked = {
        id: body.id,
        tenantId: tenant.id,
        personId: session.personId,
        url,
        description,
        eventTypes,
        payloadMode,
      };
      // An empty list of event types stands for all of them, and is recorded as such.
      note(call, asked, 'create', { events: eventTypes.join(' ') || 'all', payload: payloadMode });
      // Stores where the feed stands now and the present epoch as already seen. Being in the same
      // transaction, the webhook and its audit entry are kept together.
      return people.webhooks.add({ ...asked, seen: { change: headOf(call), epoch: dataEpoch(call) } }, now);
    });
    // The secret is added to this answer alone; `listWebhooks` doesn't tell it.
    return { ...told(call, body.id), signing_secret: secret };
  }),

  patch('/webhooks/:id', { body: record({ active: onOff }) }, (call) => {
    const { people, tenant, params, session, body } = call;
    const known = people.webhooks.list(tenant.id).find((one) => one.id === params.id);
    if (!known) refuse(404, 'WEBHOOK_NOT_FOUND', 'There is no such webhook.');
    note(call, known, 'update', { active: body.active });
    people.webhooks.switch(tenant.id, known.id, body.active, session.personId);
    return told(call, known.id);
  }),
);

/** Refuses a host that isn't public. Its name is looked up again for each message. */
async function needPublicHost(host: string): Promise<void> {
  // The host name of an IPv6 address keeps its brackets in a URL, and `lookup` needs it bare:
  // "[::1]" becomes "::1". A failed lookup gives an empty list, so it is refused like a host
  // without addresses.
  const found = await lookup(host.replace(/^\[|\]$/g, ''), { all: true }).catch(() => []);
  if (found.length === 0) refuse(422, 'WEBHOOK_HOST_UNKNOWN', ["{host} can't be found.", { host }]);
  // A name may have several addresses, and a single one that isn't public is enough to refuse it.
  if (!found.every((one) => isPublicAddress(one.address))) {
    refuse(422, 'WEBHOOK_NOT_PUBLIC', 'A webhook needs a public https address.');
  }
}

function note(call: Call, webhook: Pick<Webhook, 'id' | 'url'>, action: 'create' | 'update', after: object): void {
  const reference = openAddress(webhook.url);
  recordChange(call, { entity: 'webhook', id: webhook.id, action, reference, after: { ...after } });
}

/** The address without its query, which may hold a secret. */
function openAddress(url: string): string {
  // The origin carries no user name or password either. A path of `/hook?key=1` is told as
  // `/hook`.
  const { origin, pathname } = new URL(url);
  return origin + pathname;
}

const told = (call: Call, webhookId: string) => listWebhooks(call).find(({ id }) => id === webhookId);

/**
 * `active` is worked out by `isServed` from the business and the webhook, so it tells whether
 * messages are in fact sent.
 */
function listWebhooks({ people, tenant }: Call) {
  return people.webhooks.list(tenant.id).map((webhook) => ({
    id: webhook.id,
    url: openAddress(webhook.url),
    description: webhook.description,
    event_types: webhook.eventTypes,
    active: isServed(people, tenant, webhook),
    payload_mode: webhook.payloadMode,
    created_at: webhook.createdAt,
  }));
}
