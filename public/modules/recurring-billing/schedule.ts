/*
 * Shows one recurring schedule in a dialog and lets a person who may write pause, resume or cancel
 * it, or generate its next draft. openSchedule reads the schedule, then picks its buttons from the
 * status or, first of all, from requests still held without an outcome. A press goes to act, which
 * opens a second dialog over the first and sends the request with the revision that was read. Both
 * functions find held requests through the keys that heldAs makes, so the key format ties a later
 * opening to an earlier attempt. Once something has been tried, closing the second dialog closes
 * the first too, because its facts may be stale.
 */
import { actionButton } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import { recordCards } from '../../components/record-cards.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { scheduleBadge } from '../../components/schedule-state.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { accountNameMarkup } from '../../services/ledger/account-name.ts';
import {
  isOver,
  type RecurringDetail,
  type RecurringSchedule,
  recurringDay,
  recurringDetail,
  type SavedRecurringLine,
} from '../../services/recurring-billing-values.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import { pageMoney } from '../../shared/money.ts';
import { comesTo, type KindNames, recurrenceWord, stateOf } from './kinds.ts';

/**
 * The Action type, the search for held requests and the map of handlers all come from this list.
 * LABELS is a full Record over it, so a new action doesn't compile until it has a label.
 */
const ACTIONS = ['pause', 'resume', 'cancel', 'generate'] as const;
type Action = (typeof ACTIONS)[number];

const LABELS: Readonly<Record<Action, string>> = {
  pause: 'Pause',
  resume: 'Resume',
  cancel: 'Cancel schedule',
  generate: 'Generate draft',
};

interface ScheduleOptions {
  /**
   * When false, the schedule is still shown in full, but without buttons.
   */
  readonly mayWrite: boolean;
  changed(): unknown;
}

/** Shows a schedule and what can be done with it. What was begun and has no outcome yet can only be sent again. */
export async function openSchedule(
  place: Place,
  names: KindNames,
  id: string,
  { mayWrite, changed }: ScheduleOptions,
): Promise<void> {
  const dialog = place.dialog();
  const path = `${names.path}/${encodeURIComponent(id)}`;
  // The revision inside this answer is what act sends later, so the request refers to the state
  // the person was looking at.
  const schedule = recurringDetail(await dialog.get(`${path}/review`), names.kind, id);
  const number = String(schedule[names.template]);
  // Held requests replace the usual choices, even where the status has moved on. If a pause is
  // held and the schedule now reads as paused, the one button offered is the retry of that pause,
  // not Resume.
  const held = ACTIONS.filter((action) => heldRecord(heldAs(names, id, action)).intent);
  const offered = held.length > 0 ? held : actionsFor(schedule);
  // Retry buttons share one label, so the hint tells which action each would send again. Generate
  // is switched off when nothing is due, but not while a request is held, since that draft may
  // already exist and have moved the next day on.
  const buttons = offered.map((action) =>
    actionButton(action, held.length > 0 ? 'Retry same action' : LABELS[action], {
      ...(held.length > 0 && { hint: ['Retry same action: {action}', { action: say(LABELS[action]) }] }),
      isMain: held.length > 0 || action === 'generate',
      isOff: action === 'generate' && held.length === 0 && !isDue(schedule),
    }),
  );
  // The handlers use close before this line has assigned it. That works because they run on a
  // press, after the view has opened. They cover all four actions, as a held one may be missing
  // from what the status offers.
  const { close } = openRecordView(dialog, {
    title: ownPhrase(number),
    state: scheduleBadge(stateOf(schedule)),
    draw(body) {
      const end = recurringDay(schedule.end_date);
      const facts = factList([
        ['Frequency', inMarkup(recurrenceWord(schedule.recurrence_type))],
        ['Start date', dateMarkup(recurringDay(schedule.start_date))],
        ['End date', end ? dateMarkup(end) : inMarkup('No end date')],
        [names.party, String(schedule.party_name ?? schedule.party_id)],
        ['Next draft', isOver(schedule) ? '—' : dateMarkup(recurringDay(schedule.next_generation_date))],
        ['Due after days', String(schedule.due_days_offset)],
        ...(schedule.notes ? [['Notes', String(schedule.notes)] as const] : []),
      ]);
      // Setting innerHTML replaces what the body held, so the facts go in before the lines and the
      // total.
      body.innerHTML = html`${safeHtml(facts)}`;
      linesIn(schedule.currency).draw(body, { rows: schedule.items });
      // Saved lines carry the unit price in minor units, while comesTo is given a formatted
      // unit_price, so each line is copied with the price converted first.
      const lines = schedule.items.map((line) => ({ ...line, unit_price: priceOf(line, schedule.currency) }));
      const total = comesTo(lines, schedule.currency, recurringDay(schedule.start_date) ?? '');
      body.insertAdjacentHTML('beforeend', html`<p><b>${inMarkup(total)}</b></p>`);
    },
    buttons: mayWrite ? buttons.join('') : '',
    actions: Object.fromEntries(
      ACTIONS.map((action) => [action, () => act(place, names, { schedule, number, path, action, close }, changed)]),
    ),
  });
}

/**
 * The text goes in as a value of a fixed phrase, not as the phrase itself.
 */
const ownPhrase = (text: string): Phrase => ['{number}', { number: text }];

/**
 * The action is part of the key, so a held pause and a held generate of one schedule don't
 * overwrite each other. Changing the format would orphan requests held under the old one.
 */
const heldAs = ({ kind }: KindNames, id: string, action: Action) => `recurring:${kind}:${id}:${action}`;

/**
 * Any status other than active or cancelled is offered Resume. A cancelled schedule keeps
 * Generate, though openSchedule shows it switched off unless a request is held, because isDue asks
 * for an active status.
 */
function actionsFor({ status }: RecurringDetail): readonly Action[] {
  if (status === 'cancelled') return ['generate'];
  return [status === 'active' ? 'pause' : 'resume', 'cancel', 'generate'];
}

/** What came due by its end can still be made later. */
export const isDue = (schedule: RecurringSchedule): boolean =>
  schedule.status === 'active' &&
  (recurringDay(schedule.next_generation_date) ?? '') <= fiscalToday() &&
  !isOver(schedule);

/**
 * What openSchedule hands to act. The path already has the id encoded, so act just appends the
 * last segment.
 */
interface Begun {
  readonly schedule: RecurringDetail;
  readonly number: string;
  readonly path: string;
  readonly action: Action;
  /** Ends the dialog that shows the schedule. */
  close(): void;
}

/**
 * Asks for confirmation in a dialog of its own and sends the action through openHeldForm.
 * Generating differs from the other three: it names a day, checks the answer, reads the draft back
 * and ends with a link.
 */
function act(place: Place, names: KindNames, begun: Begun, changed: () => unknown): void {
  const { schedule, number, path, action, close } = begun;
  const { id } = schedule;
  const dialog = place.dialog();
  const makes = action === 'generate';
  // Read again at the press, so a request held since the buttons were drawn is noticed.
  const held = heldRecord(heldAs(names, id, action));
  // The draft that was asked for before may be there by now, and then another day is next.
  const next = makes && !held.intent ? html` · ${dateMarkup(recurringDay(schedule.next_generation_date))}` : '';
  // Strictly before today: a next day of yesterday brings the note about drafts left out, a next
  // day of today doesn't.
  const leavesOut = action === 'resume' && (recurringDay(schedule.next_generation_date) ?? '') < fiscalToday();
  // A missing field becomes the text "undefined", which is why accepts puts the result through
  // isDocumentId.
  const idOf = (answer: unknown) => String(fieldsOf(answer)[names.made]);
  // A held request counts as tried from the start, since it may already have changed the schedule.
  // Without any attempt, closing this dialog leaves the schedule open below.
  let isTried = held.intent !== null;
  // Whatever came of it, the schedule below may have changed.
  dialog.signal.addEventListener('abort', () => isTried && close());
  openHeldForm(dialog, held, {
    title: makes ? 'Generate this draft?' : 'Change this schedule?',
    terms: html`<p><b>${ownText(number)}</b> · ${inMarkup(LABELS[action])}${safeHtml(next)}</p>
      <p>${inMarkup(
        makes ? 'This makes one draft. Nothing is in the books until you save it.' : 'What was made before stays.',
      )}</p>
      ${safeHtml(leavesOut ? html`<p>${inMarkup('Drafts that came due during the pause are left out.')}</p>` : '')}`,
    texts: {
      send: makes ? 'Generate draft' : 'Confirm',
      retry: 'Retry same action',
      offline: 'Reconnect before changing this schedule.',
      unconfirmed: makes
        ? 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.'
        : 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
      unverified: 'Open the draft to see it.',
    },
    endsWithRefusal: true,
    request() {
      // Set before the answer is known, so leaving while the request is under way also closes the
      // schedule below.
      isTried = true;
      // Generate goes to "/generate", the others to paths such as "/pause-reviewed".
      return {
        path: makes ? `${path}/generate` : `${path}/${action}-reviewed`,
        body: { expected_revision: schedule.revision },
        key: newRequestId(),
      };
    },
    // A generated draft must have a document id and name this schedule as its origin. The other
    // actions have nothing to match.
    accepts: (answer) => (makes ? isDocumentId(idOf(answer)) && fieldsOf(answer).recurring_id === id : true),
    ...(makes && {
      // Somebody may have posted it before the answer came.
      async verify(answer) {
        // Reads the draft back and compares its id alone, so a draft whose status has changed
        // meanwhile still passes.
        const made = idOf(answer);
        return fieldsOf(await dialog.get(`${names.document}/${encodeURIComponent(made)}`)).id === made;
      },
    }),
    saved(answer) {
      if (!makes) return { notice: 'Schedule updated.', after: changed };
      const link = { text: 'Open generated draft', href: `${names.register}?id=${encodeURIComponent(idOf(answer))}` };
      return { text: 'Draft generated. Review it before posting.', link, after: changed };
    },
  });
}

/**
 * BigInt keeps large amounts exact and throws on a fraction or malformed text.
 */
const priceOf = ({ unit_price_minor }: SavedRecurringLine, currency: string) =>
  pageMoney().format(BigInt(unit_price_minor), currency);

/**
 * The currency comes in from outside because it is kept on the schedule, not taken from the line.
 */
const linesIn = (currency: string) =>
  recordCards<SavedRecurringLine>((line) => ({
    title: line.description,
    lines: [
      [`${line.quantity} × ${fmt.money(priceOf(line, currency), currency)}`],
      [
        inMarkup(['Tax %: {percent}', { percent: line.tax_percent }]),
        inMarkup(['Discount %: {percent}', { percent: line.discount_percent }]),
      ],
      [line.account_code, accountNameMarkup(line.account_code, line.account_name)],
    ],
  }));
