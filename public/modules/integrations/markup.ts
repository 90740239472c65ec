/*
 * Builds the markup of the integrations page: first the frame with an empty section for each kind
 * of record, later the contents of those sections. The draw functions append to a place that the
 * caller has emptied down to its heading. They show a sentence when there are no rows and record
 * cards otherwise. Labels go through inMarkup() for translation, while addresses, codes and event
 * names are marked to stay as they are.
 */
import { actionButton, rowAction } from '../../components/actions.ts';
import { pageHead } from '../../components/page-head.ts';
import { recordCards } from '../../components/record-cards.ts';
import { type BadgeTone, badge } from '../../core/badge.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, safeHtml, ui } from '../../core.ts';
import { fiscalMoment } from '../../services/fiscal-date.ts';
import type {
  IntegrationHealth,
  ServiceCredential,
  WebhookDelivery,
  WebhookEndpoint,
} from '../../services/integration-management-contract.ts';

/** What a key may read, in words. A permission that isn't here is newer than this page. */
export const SCOPES: ReadonlyMap<string, string> = new Map([
  ['reports.read', 'Read financial reports'],
  ['products.read', 'Read products'],
  ['parties.read', 'Read customers and suppliers'],
  ['webhooks.read', 'Read webhook subscriptions and deliveries'],
]);

/**
 * The code of the permission is shown in either case, so one without words here can still be
 * recognised.
 */
export function scopeMarkup(scope: string): TrustedMarkup {
  const words = SCOPES.get(scope);
  return safeHtml(html`${words && inMarkup(words)} <code dir="ltr" data-no-i18n>${scope}</code>`);
}

/**
 * The order of the keys is the order on the page. They also become the data-section names by which
 * the page finds each section, and SectionName follows from them.
 */
const SECTIONS = {
  credentials: 'API service credentials',
  endpoints: 'Webhook subscriptions',
  deliveries: 'Recent webhook deliveries',
  health: 'Operational counts',
} as const;
export type SectionName = keyof typeof SECTIONS;

/**
 * The page writes its progress to data-state and looks up each data-section, so these attributes
 * must stay. `guide` has to be finished markup, as it is put in unchanged.
 */
export const pageMarkup = (guide: string): string =>
  html`${safeHtml(
    pageHead({
      title: 'Integrations',
      about: 'This business’s service access and webhook delivery records.',
      buttons:
        actionButton('create', 'Create read-only key', {
          icon: 'plus',
          isMain: true,
          posts: '/integrations/credentials',
        }) + actionButton('refresh', 'Refresh', { icon: 'refresh' }),
    }),
  )}
    ${safeHtml(Object.entries(SECTIONS).map(sectionMarkup).join(''))}
    ${safeHtml(guide)}
    <p class="muted" role="status" data-state></p>
    <p class="muted">${inMarkup('No provider connection is implied by a stored key or subscription. Secrets are never retrieved here. Manual WhatsApp, SMS and email remain composer actions with unconfirmed delivery.')}</p>`;

/**
 * data-coming marks a section that hasn't been drawn yet; the page removes it with the first
 * answer.
 */
const sectionMarkup = ([name, title]: readonly [string, string]) =>
  html`<section class="card" data-section="${name}" data-coming><h2>${inMarkup(title)}</h2></section>`;

/**
 * The type ties each name to a field of the health answer, so a misspelt counter doesn't compile.
 * A counter that is left out does compile, and then isn't shown. Rows appear in this order.
 */
const COUNTERS: { readonly [Group in keyof IntegrationHealth]: readonly Counter<keyof IntegrationHealth[Group]>[] } = {
  webhooks: [
    ['active_endpoints', 'Active endpoints'],
    ['active_full_payload_endpoints', 'Active full-payload endpoints'],
    ['pending', 'Pending deliveries'],
    ['due', 'Due deliveries'],
    ['processing', 'Processing deliveries'],
    ['expired_leases', 'Expired processing leases', 'warns'],
    ['failed', 'Failed deliveries', 'warns'],
    ['delivered', 'Confirmed deliveries'],
  ],
  credentials: [
    ['unrevoked_unexpired', 'Unrevoked, unexpired credentials'],
    ['expires_within_7_days', 'Credentials expiring within 7 days', 'warns'],
    ['expired', 'Expired credentials'],
    ['revoked', 'Revoked credentials'],
  ],
};
type Counter<Name> = readonly [name: Name, label: string, warns?: 'warns'];

/** Those that aren't zero: of the others there is nothing to know. */
export function healthMarkup({ webhooks, credentials }: IntegrationHealth): string {
  // A group with nothing to show gives an empty string, so the joined text is empty just when both
  // have nothing.
  const groups = [
    groupMarkup('Webhooks', COUNTERS.webhooks, webhooks),
    groupMarkup('Credentials', COUNTERS.credentials, credentials),
  ].join('');
  return groups
    ? html`<div class="grid2">${safeHtml(groups)}</div>`
    : html`<p class="muted">${inMarkup('Nothing to report.')}</p>`;
}

function groupMarkup<Name extends string>(
  title: string,
  counters: readonly Counter<Name>[],
  counts: Readonly<Record<Name, number | null>>,
) {
  // Zero and null differ: zero drops the row, null keeps it as "Unavailable". With pending 0, due
  // null and failed 3, two rows remain: due as "Unavailable" and failed as a warning badge with 3.
  // A null counter that warns gets no badge, since nothing is known to be wrong.
  const rows = counters.flatMap(([name, label, warns]) => {
    const count = counts[name];
    if (count === 0) return [];
    const figure = count === null ? inMarkup('Unavailable') : fmt.num(count);
    return html`<tr><th scope="row">${inMarkup(label)}</th><td class="num">${warns && count ? badge(String(count), 'warn') : figure}</td></tr>`;
  });
  if (rows.length === 0) return '';
  return html`<div><h3>${inMarkup(title)}</h3><table class="table"><tbody>${safeHtml(rows.join(''))}</tbody></table></div>`;
}

/**
 * A function of the time, unlike the other two kinds of card, because whether a key has expired
 * depends on it. A key that is expired but not revoked still has its button; a revoked one has
 * none.
 */
const credentials = (now: number) =>
  recordCards<ServiceCredential>((key) => {
    const [state, tone] = stateOf(key, now);
    const scopes = key.scopes.map((scope) => html`${scopeMarkup(scope)}`).join(', ');
    return {
      title: key.name,
      lines: [
        [badge(state, tone)],
        [told('Expires', instantMarkup(key.expires_at))],
        [key.revoked_at && told('Revoked', instantMarkup(key.revoked_at))],
        [safeHtml(html`${inMarkup('Permissions')}: ${safeHtml(scopes)}`)],
      ],
      buttons: key.revoked_at
        ? ''
        : rowAction('revoke', 'Revoke access', { hint: ['Revoke access: {name}', { name: key.name }] }),
    };
  });

/**
 * Revocation is tested first, so a key that was revoked and has since run out reads "Revoked". A
 * key whose end is exactly now counts as expired.
 */
function stateOf({ revoked_at, expires_at }: ServiceCredential, now: number): readonly [string, BadgeTone] {
  if (revoked_at) return ['Revoked', 'plain'];
  return Date.parse(expires_at) <= now ? ['Expired', 'warn'] : ['Active', 'ok'];
}

/**
 * An endpoint without a description goes by its address. An empty list of event types stands for
 * all events and not for none, so it is put into words.
 */
const endpoints = recordCards<WebhookEndpoint>((endpoint) => ({
  title: endpoint.description || endpoint.address,
  lines: [
    [endpoint.active ? badge('Enabled', 'ok') : badge('Disabled')],
    [
      codeMarkup(endpoint.address),
      inMarkup(endpoint.payload_mode === 'full' ? 'Full personal and financial payload' : 'Identity payload'),
    ],
    [
      endpoint.event_types.length > 0
        ? told('Events:', codeMarkup(endpoint.event_types.join(', ')))
        : inMarkup('All subscribed transport events'),
    ],
    [told('Created', instantMarkup(endpoint.created_at))],
  ],
}));

/**
 * Keyed by the status type of the contract: a status added there must get its words and tone here
 * before this compiles.
 */
const STATUS: Readonly<Record<WebhookDelivery['status'], readonly [string, BadgeTone]>> = {
  pending: ['Pending', 'warn'],
  processing: ['Processing', 'warn'],
  failed: ['Failed', 'danger'],
  delivered: ['Delivered', 'ok'],
};

/**
 * The time of the next attempt is shown for pending deliveries alone, even if another status still
 * carries one.
 */
const deliveries = recordCards<WebhookDelivery>((delivery) => ({
  title: codeMarkup(delivery.event_type),
  lines: [
    [badge(...STATUS[delivery.status])],
    [told('Attempts', safeHtml(String(delivery.attempts))), instantMarkup(delivery.created_at)],
    [delivery.delivered_at && told('Delivered', instantMarkup(delivery.delivered_at))],
    [
      delivery.status === 'pending' && delivery.next_attempt_at
        ? told('Next attempt', instantMarkup(delivery.next_attempt_at))
        : null,
    ],
    [delivery.has_error ? errorMarkup(delivery) : null],
  ],
}));

/**
 * The status code can be null although there was an error, and then the HTTP part is left out.
 * With 500 the line begins "Delivery error recorded · HTTP 500."
 */
const errorMarkup = ({ last_status_code: code }: WebhookDelivery) =>
  safeHtml(
    html`${inMarkup('Delivery error recorded')}${code === null ? '' : ` · HTTP ${code}`}. ${inMarkup('Review the protected operator logs.')}`,
  );

export function drawCredentials(place: HTMLElement, rows: readonly ServiceCredential[], now: number): void {
  if (rows.length === 0) add(place, ui.empty({ icon: 'key', title: 'No service credentials created.' }));
  else credentials(now).draw(place, { rows });
}

export function drawEndpoints(place: HTMLElement, rows: readonly WebhookEndpoint[]): void {
  if (rows.length === 0) add(place, ui.empty({ icon: 'link', title: 'No webhook subscriptions created.' }));
  else endpoints.draw(place, { rows });
}

export function drawDeliveries(place: HTMLElement, rows: readonly WebhookDelivery[]): void {
  if (rows.length === 0) {
    add(place, ui.empty({ icon: 'history', title: 'No webhook delivery records.' }));
    return;
  }
  // Added before the cards so that it stands above them. The number 20 is also the limit in the
  // page's request, and the two must be changed together.
  add(place, html`<p class="muted">${inMarkup('Newest 20 records. Delivery is the backend’s recorded result.')}</p>`);
  deliveries.draw(place, { rows });
}

/** Below what the section has. */
export const add = (place: HTMLElement, markup: string): void => place.insertAdjacentHTML('beforeend', markup);

/**
 * Puts a space and no colon between the two, so a label that wants a colon brings its own, as
 * 'Events:' does.
 */
const told = (label: string, value: TrustedMarkup) => safeHtml(html`${inMarkup(label)} ${value}`);

const codeMarkup = (text: string) => safeHtml(html`<bdi dir="ltr" data-no-i18n>${text}</bdi>`);

/** By the clock of the business. The hint has it in UTC, as the other software's own records. */
function instantMarkup(text: string): TrustedMarkup {
  const at = new Date(text);
  // Must come before toISOString(), which throws on an invalid date. A text that can't be read as
  // a time is shown as it came, so one bad value doesn't stop the whole card.
  if (Number.isNaN(at.getTime())) return ownText(text);
  // An ISO text has fixed positions: the first ten characters are the day, and 11 to 16 the hours
  // and minutes, so "T09:30:00.000Z" gives "09:30" in the hint.
  const iso = at.toISOString();
  return safeHtml(
    html`<time datetime="${iso}" title="${iso.slice(0, 10)} ${iso.slice(11, 16)} UTC" data-no-i18n>${fiscalMoment(at.getTime())}</time>`,
  );
}
