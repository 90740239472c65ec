/*
 * Builds the markup for the list of conflicts, its failure notice and the view of a single
 * conflict. drawConflicts groups rows by kind and sums up the server's counts, while detailMarkup
 * chooses the buttons and the note from the flags of the conflict. Both describe a conflict
 * through nameOf and refusalOf, so it reads the same in either view. The buttons only carry data
 * attributes; what they do is decided by the page that puts the markup in place.
 */
import { provisionalNo } from '../../../packages/database/posting/posting.ts';
import { actionButton } from '../../components/actions.ts';
import { pageHead } from '../../components/page-head.ts';
import { factList } from '../../components/record-view.ts';
import type { Listed, ShowFailure } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, type Phrase, sayFilled } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import type { ConflictStats, SyncConflict } from '../../services/api/conflict-api.ts';
import { askedOfCount, type CountAnswer } from '../../services/reviews/count-question.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { receiptNumberIn } from '../../shared/receipt-number.ts';

/**
 * The short wording goes into badges and counts, the long one into the single view. A plain
 * refusal has no entry, since REFUSED covers it together with any reason not known here.
 */
const REASONS: Readonly<Record<string, readonly [inList: string, whole: string]>> = {
  pending_outbox: ['Pending Local', 'Pending local changes'],
  version_mismatch: ['Version Mismatch', 'Version mismatch between device and server'],
};
const REFUSED = ['Rejected', 'Operation rejected by server'] as const;

/** What people call these kinds of records. */
const KINDS: Readonly<Record<string, string>> = {
  account: 'Account',
  delivery_challan: 'delivery challan',
  fixed_asset: 'Fixed asset',
  journal_entry: 'Journal entry',
  opening_stock: 'opening stock',
  party: 'Party',
  product: 'Product',
};
/**
 * An unknown kind is shown by its own word. The hasOwn check keeps a word such as constructor from
 * finding something that every object inherits.
 */
const kindIn = (kind: string) => (Object.hasOwn(KINDS, kind) && KINDS[kind]) || kind;

const refusalOf = ({ reason }: Pick<SyncConflict, 'reason'>) =>
  (Object.hasOwn(REASONS, reason) && REASONS[reason]) || REFUSED;

/** By the number on its paper, or the name, as far as the device gave it one. */
function nameOf({ entity_type: kind, op_id, original_payload, party_name, amount }: SyncConflict): TrustedMarkup {
  // The defaults apply from right to left: name, else display_name, else memo. They step in only
  // for undefined, and display_name and memo must be unpacked before name, whose default reads
  // them.
  const { id, notes, currency, memo, display_name, name = display_name ?? memo } = fieldsOf(original_payload);
  // The operation number appears only where neither a name nor a party is known, so that no
  // conflict is left without anything to tell it by.
  const own = typeof name === 'string' ? name : party_name ? '' : `#${op_id}`;
  // The number that the device gave the sale, by which people find it in the invoices there.
  const onDevice = kind === 'sale' && typeof id === 'string' ? provisionalNo('INV', id) : own;
  // A receipt number in the notes goes before the number that the device gave, and that one before
  // a name.
  const known = receiptNumberIn(notes) ?? onDevice;
  const total = amount && fmt.money(amount, typeof currency === 'string' ? currency : undefined);
  // Parts that are missing or empty leave no stray dots: a receipt R-7 without a party, but with a
  // total, becomes the two joined by one dot.
  const all = [known, party_name, total].filter((one) => typeof one === 'string' && one !== '');
  return safeHtml(html`${inMarkup(kindIn(kind))} ${ownText(all.join(' · '))}`);
}

export const listMarkup = () =>
  html`${safeHtml(pageHead({ title: 'Sync Conflicts', about: 'Resolve conflicts between device and server' }))}
    <div data-conflicts></div>`;

export const drawFailure: ShowFailure = (host, error) => {
  host.innerHTML = html`<div class="report-error" role="alert">
    <b>${inMarkup('Failed to load conflicts')}</b>
    <p>${reasonOf(error)}</p>
    <button type="button" class="btn">${inMarkup('Retry')}</button>
  </div>`;
  // Reloads the whole document and not just the list, so scripts that failed to load are fetched
  // again, too.
  part(host, 'button').addEventListener('click', () => location.reload());
};

/** Under their kinds, below what the server counted by reason. */
export function drawConflicts(
  host: HTMLElement,
  { rows, total = rows.length, by_reason }: Listed<SyncConflict> & Pick<ConflictStats, 'by_reason'>,
): void {
  // Read once, so that all ages on the page are measured from the same moment.
  const now = browserPlatform().clock.now();
  // A Set keeps the order of insertion, so the groups stand in the order in which their kinds
  // first occur in the rows.
  const kinds = new Set(rows.map(({ entity_type }) => entity_type));
  const ofKind = (kind: string) => rows.filter(({ entity_type }) => entity_type === kind);
  // These counts come from the server's statistics, while the number beside a group's heading
  // counts only the rows on this page.
  const counts = Object.entries(by_reason).map(
    ([reason, count]) => html`<span class="badge">${inMarkup(refusalOf({ reason })[0])}: ${count}</span> `,
  );
  // The note about closed periods stands here once if any row on the page needs it, and isn't
  // repeated in each row.
  host.innerHTML = html`<section class="card">
      <h2>${inMarkup(['Unresolved Conflicts: {count}', { count: total }])}</h2>
      <p>${safeHtml(counts.join(''))}</p>
      ${safeHtml(rows.some(({ closed_day: day }) => day) ? reopenNote() : '')}
    </section>
    ${safeHtml([...kinds].map((kind) => groupMarkup(kind, ofKind(kind), now)).join(''))}`;
}

const groupMarkup = (kind: string, rows: readonly SyncConflict[], now: number) =>
  html`<section class="card">
    <h2>${inMarkup(kindIn(kind))} (${rows.length})</h2>
    ${safeHtml(rows.map((conflict) => rowMarkup(conflict, now)).join(''))}
  </section>`;

function rowMarkup(conflict: SyncConflict, now: number): string {
  const { id, created_at, server_message, original_payload } = conflict;
  // The whole row is one button. Its data-record is what the page searches for when it leads
  // somebody back to the conflict they left.
  return html`<button type="button" class="conflict" data-record="${id}" data-act="open">
    <span><b>${nameOf(conflict)}</b> ${badge(refusalOf(conflict)[0])}
      <small class="muted">${inMarkup(ageOf(created_at, now))}</small></span>
    <span>${inMarkup('Server message:')} <bdi data-no-i18n>${server_message ? sayFilled(server_message) : preview(original_payload)}</bdi></span>
    <span class="btn">${inMarkup('Resolve Conflict')}</span>
  </button>`;
}

export function detailMarkup(conflict: SyncConflict): string {
  const { entity_type, op_id, reason, code, created_at, original_payload, server_message } = conflict;
  // Flags that are missing mean different things: posting today must be allowed expressly, while
  // settling is open unless it is expressly denied.
  const { closed_day: day, is_today_open: canBeToday = false, may_settle: maySettle = true } = conflict;
  const head = pageHead({ title: 'Resolve Conflict', about: nameOf(conflict), hasBack: true });
  const facts = factList([
    ['Type:', inMarkup(kindIn(entity_type))],
    ['Operation:', op_id],
    ['Reason:', inMarkup(refusalOf(conflict)[1])],
    ['Created:', fmt.moment(created_at)],
  ]);
  // It has happened all the same: what drops it must not be the first thing that offers itself.
  const isRefused = reason === 'rejected';
  // Where the server asks about a count, the answers to that question take the place of posting
  // today and of Retry.
  const question = conflict.asked ? askedOfCount(conflict.asked) : undefined;
  // One main button at most comes from here. A refused entry that can be posted today offers that
  // first, with Retry second; without that choice Retry is the main one. A version mismatch has no
  // Retry, and Accept Server leads.
  const ways =
    (question
      ? question.answers.map(answerButton).join('')
      : (canBeToday ? actionButton('today', 'Post it today', { icon: 'check', isMain: true }) : '') +
        (isRefused ? actionButton('retry', 'Retry', { icon: 'refresh', isMain: !canBeToday }) : '')) +
    actionButton('accepted', 'Accept Server', { icon: 'download', isMain: !isRefused }) +
    actionButton('ignored', 'Ignore', { icon: 'x' }) +
    actionButton('back', 'Cancel');
  const text = (of: string) => html`<pre class="request-text" data-no-i18n>${of}</pre>`;
  const message = server_message ? html`<p>${ownText(sayFilled(server_message))}</p>` : html`<p>${inMarkup('N/A')}</p>`;
  // The first case that fits wins: a question hides the note on a closed period, and that one
  // hides the note on missing stock. Whoever may not settle gets none of them, since each calls
  // for a step.
  const note = !maySettle
    ? ''
    : question
      ? html`<h2>${inMarkup(question.question)}</h2>`
      : day
        ? closedNote(day, canBeToday)
        : code === 'INSUFFICIENT_STOCK'
          ? shortageNote()
          : '';
  return html`${safeHtml(head)}
    <section class="card">
      ${safeHtml(facts)}
    </section>
    <section class="card"><h2>${inMarkup('Server Message')}</h2>${safeHtml(message)}${safeHtml(note)}</section>
    ${safeHtml(maySettle ? html`<div class="toolbar">${safeHtml(ways)}</div>` : html`<p class="note">${inMarkup('Only the owner or an administrator can settle this.')}</p>`)}
    <details class="card"><summary>${inMarkup('Original Payload')}</summary>${safeHtml(text(indented(original_payload)))}</details>`;
}

/**
 * The two action names have to match those that the conflicts page serves: there they become
 * keeps_count true and false.
 */
const answerButton = ({ keeps, text }: CountAnswer) =>
  html`<button type="button" class="btn" data-act="${keeps ? 'seen-by-count' : 'since-count'}">${text}</button>`;

/** What can be done with something that happened in a month that was closed since. */
const closedNote = (day: string, canBeToday: boolean) =>
  reopenNote([canBeToday ? LATE : LATE_AND_CLOSED, { date: day }]);

/**
 * Without a text before it, this is the general hint above the list; closedNote puts the date of
 * the single entry in front.
 */
const reopenNote = (before: Phrase = '') => html`<p class="note">
    ${inMarkup(before)} ${inMarkup(REOPENED)}
    <a href="#/business-controls">${inMarkup('Period locks and controls')}</a>
  </p>`;
const REOPENED =
  'Once a closed period is open again, all that waits for it is posted by itself as soon as its device is connected.';
const LATE = 'This is of {date}, and that period was closed before it arrived. Post it today, or reopen the period.';
const LATE_AND_CLOSED =
  'This is of {date}, and that period was closed before it arrived. Reopen the period. If it is locked for good, this waits here until the next period begins, and can be posted then.';

/**
 * The goods are with the customer, whatever the books know: somebody has to say where they came from. Those that were only moved
 * come first: entered as found, they would be a profit that nobody made.
 */
const shortageNote = () =>
  html`<p class="note">
    ${inMarkup(SHORTAGE)}
    <a href="#/stock-transfers">${inMarkup('Locations & Transfers')}</a> ·
    <a href="#/stock-adjustments">${inMarkup('Stock Adjustments')}</a>
  </p>`;
const SHORTAGE =
  'Have the goods left all the same? If the books have them at another location, move them here first. Otherwise there were more of them than the books say: enter the purchase that brought them, or the missing ones as found. Then press Retry.';

/** The beginning of a text, or of a value as JSON. */
export function preview(value: unknown): string {
  // Plain text is cut at 80 characters without a mark. JSON that is longer keeps 77 and gets three
  // dots, which makes 80 again.
  if (typeof value === 'string') return value.slice(0, 80);
  // JSON.stringify gives undefined for undefined, and reading its length would throw.
  const text = JSON.stringify(value) ?? '';
  return text.length > 80 ? `${text.slice(0, 77)}...` : text;
}

function indented(payload: unknown): string {
  try {
    // A payload that is text is parsed first, so that it is laid out as an object and not as one
    // long quoted line. Text that is no JSON ends in the catch and is shown as it came.
    return JSON.stringify(typeof payload === 'string' ? JSON.parse(payload) : payload, null, 2) ?? '';
  } catch {
    return String(payload);
  }
}

/** How long ago, in the largest whole unit. */
function ageOf(createdAt: string, now: number): Phrase {
  // Rounded down, so 90 seconds are 1 minute. A moment that can't be read gives NaN, which fails
  // the comparison below; written as minutes < 1, that test would let it through.
  const minutes = Math.floor((now - Date.parse(createdAt)) / 60_000);
  // Also for what can't be read as a moment, and for a clock that runs behind the server's.
  if (!(minutes >= 1)) return 'now';
  if (minutes < 60) return ['{count}m ago', { count: minutes }];
  // Each unit is rounded down from the one before: 150 minutes are 2 hours, and 1500 minutes are
  // 25 hours and so 1 day.
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? ['{count}h ago', { count: hours }] : ['{count}d ago', { count: Math.floor(hours / 24) }];
}
