/*
 * Makes the markup of the audit log: the filter form, the pager, the table of entries and the
 * notice of a failure. It asks for nothing itself and gets what was read as arguments. The names
 * of the form fields are the keys of `TrailFilters`, and the `data-` attributes mark the places
 * that the page fills later, so neither can be renamed here alone.
 */
import { actionButton } from '../../components/actions.ts';
import { wordOptions } from '../../components/filters.ts';
import { pageHead } from '../../components/page-head.ts';
import { recordTable } from '../../components/record-table.ts';
import { type BadgeTone, badge } from '../../core/badge.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, icons, safeHtml } from '../../core.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import { changesMarkup, inWords } from '../../services/record-history.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { Facets, TrailFilters, TrailPage } from './trail.ts';

export const trailMarkup = (facets: Facets, chosen: TrailFilters, userId: string | undefined): string => {
  // The person's own id becomes "You", a known one its e-mail address, and any other the last
  // eight characters of the id, so that two strangers can still be told apart.
  const personOf = (id: string) => (id === userId ? 'You' : (facets.emails.get(id) ?? `User …${id.slice(-8)}`));
  return html`${safeHtml(
    pageHead({
      title: 'Audit Log',
      about: 'Track all transactions, modifications, and system events for compliance and troubleshooting.',
    }),
  )}
    <p class="note" role="status" data-from-copy hidden></p>
    <form class="card" role="search" data-no-draft>
      <div class="fields fields--short">
        ${choice('entity_type', 'Entity Type', 'All types', facets.entityTypes, chosen, inWords)}
        ${choice('action', 'Action', 'All actions', facets.actions, chosen, inWords)}
        ${choice('user_id', 'Changed by', 'Everyone', facets.userIds, chosen, personOf)}
        <label class="f"><span>Reference contains</span><input type="search" name="q" maxlength="100" autocomplete="off" dir="auto" value="${chosen.q}"></label>
        <label class="f"><span>From Date</span><input type="date" name="start_date" value="${chosen.start_date}"></label>
        <label class="f"><span>To Date</span><input type="date" name="end_date" value="${chosen.end_date}"></label>
        <button type="submit" class="btn btn--primary">${safeHtml(icons.search)}${inMarkup('Filter')}</button>
      </div>
    </form>
    <section class="card" data-trail></section>
    <nav class="pager" aria-label="Pages" data-trail-pages></nav>`;
};

/** What was chosen before stays a choice, also where it no longer occurs. */
function choice(
  name: keyof TrailFilters,
  label: string,
  all: string,
  values: readonly string[],
  { [name]: chosen }: TrailFilters,
  labelOf: (value: string) => string,
) {
  // The set drops repeats, and the filter drops the empty text, which has its own option in front.
  // With `create` and `post` on offer and `reverse` chosen earlier, all three are listed; without
  // that, the form would show "all" while the trail was still filtered.
  const offered = new Set([...values, chosen].filter(Boolean));
  const options = wordOptions([['', all], ...[...offered].map((value) => [value, labelOf(value)] as const)], chosen);
  return safeHtml(html`<label class="f"><span>${label}</span><select name="${name}">${options}</select></label>`);
}

export function pagesMarkup({ offset, limit, count }: Pick<TrailPage, 'offset' | 'limit' | 'count'>): string {
  // `count && …` makes an empty log read 0 to 0 of 0. With offset 100, limit 50 and count 120 it
  // reads 101 to 120, and "Next" is off, since 150 is past the end.
  const shown = { from: count && offset + 1, to: Math.min(offset + limit, count), count };
  return html`${safeHtml(actionButton('before', '← Previous', { isOff: offset === 0 }))}
    <span>${inMarkup(['Showing {from} to {to} of {count}', shown])}</span>
    ${safeHtml(actionButton('after', 'Next →', { isOff: offset + limit >= count }))}`;
}

/**
 * An action that isn't listed here has no tone and gets the plain badge.
 */
const TONES: Readonly<Record<string, BadgeTone>> = { create: 'ok', post: 'info', reverse: 'danger', update: 'warn' };

/** What a change was. Of what is new its name says enough. */
const changesOf = (log: Fields) =>
  safeHtml(
    log.action !== 'create' && (log.before_state || log.after_state)
      ? html`<ul class="cell-below">${changesMarkup(log)}</ul>`
      : '',
  );

/** The time may stand below the day: there are many columns. */
const momentMarkup = (moment: unknown) =>
  safeHtml(
    html`<bdi data-no-i18n><span class="nowrap">${fmt.date(moment)}</span> <span class="nowrap">${fmt.time(moment)}</span></bdi>`,
  );

/** An e-mail address would take the room of two columns: it goes on in the next line behind its @. */
function addressMarkup(text: string) {
  // Splits behind the @ and keeps it with the first part: `name@host` becomes `name@` and `host`,
  // with a possible break between them. A text without an @ stays whole.
  const [name, ...host] = text.split(/(?<=@)/);
  return safeHtml(
    html`<bdi class="address" data-no-i18n>${name}${safeHtml(host.map((part) => html`<wbr>${part}`).join(''))}</bdi>`,
  );
}

const referenceOf = (text: string) => (text.includes('@') ? addressMarkup(text) : ownText(text));

/**
 * Built once, when the module loads, and used for every drawing, so its cells may depend on
 * nothing but the entry they are given.
 */
export const TRAIL = recordTable<TrailPage['rows'][number]>('Audit log entries', [
  { title: 'Time', cell: ({ created_at }) => momentMarkup(created_at) },
  {
    title: 'Entity',
    cell: ({ entity_type }) => safeHtml(html`<b>${inMarkup(inWords(String(entity_type)))}</b>`),
  },
  {
    title: 'Action',
    // The tone is looked up by the action as the server writes it; only the label is changed, so
    // `some_action` reads SOME ACTION.
    cell: ({ action }) => badge(String(action).replaceAll('_', ' ').toUpperCase(), TONES[String(action)]),
  },
  {
    title: 'Reference',
    // What changed stands below the reference and not in a column of its own.
    cell: (log) => safeHtml(html`${referenceOf(String(log.reference || '—'))}${changesOf(log)}`),
  },
  {
    title: 'Amount',
    // A missing amount and the number 0 give a dash. The text "0.00" isn't empty, so it is shown
    // as money.
    cell: ({ amount, currency }) => (amount ? fmt.money(String(amount), String(currency)) : '—'),
    isFigure: true,
  },
  {
    title: 'User',
    // The whole id stays in the title, as the visible text may be the address or just the end of
    // the id. An entry without a user gets a dash.
    cell: ({ user_id, user_email }) =>
      user_id
        ? safeHtml(
            html`<span title="${String(user_id)}">${addressMarkup(String(user_email || `…${String(user_id).slice(-8)}`))}</span>`,
          )
        : '—',
    below: { title: 'IP Address', cell: ({ ip_address }) => String(ip_address || '—') },
  },
]);

/**
 * Takes the place of the table, so that a failure can't be mistaken for a log without entries.
 */
export const failureMarkup = (error: unknown): string =>
  html`<div class="report-error" role="alert">
    <b>${inMarkup('Could not load the audit log')}</b>
    <p>${inMarkup(reasonOf(error) || 'The server did not answer.')}</p>
    <p>${inMarkup('Nothing is listed rather than an empty log. Reconnect and open this screen again.')}</p>
  </div>`;
