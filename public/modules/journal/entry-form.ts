/*
 * Opens the dialog in which a journal entry is written: a new one, one that follows a reviewed
 * instruction, or one that replaces a posted entry. An `EntryKind` settles route, operation and
 * wording, and `jeFormModal` carries all of them through the same form. While lines are typed,
 * `weigh` decides whether the entry is ready and `showBalance` displays it; `postingLines` then
 * turns the typed rows into the body that is sent. A request already held for the same path comes
 * first throughout: its transport and its lines are used before any others.
 */
import { SystemAccount } from '../../../packages/accounting-core/chart.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import { type Choice, choicesOf, offered } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Dialog, Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say, tell } from '../../core/phrases.ts';
import { fmt, html, isOffline, safeHtml, ui } from '../../core.ts';
import { type Fields, sameId } from '../../services/answers/answer-reading.ts';
import { unlessOff, unlessWithheld } from '../../services/api/unless-off.ts';
import { commandReviewTransport } from '../../services/api.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import type { SearchedChoice } from '../../services/dialogs/narrow-choices.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { moneyString } from '../../services/exact-input.ts';
import { sumAmounts, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import type { JournalEntry } from '../../services/journal-values.ts';
import type { PartyKind } from '../../services/ledger/shell-journal-voucher.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import type { Transport } from '../../shared/http-client.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { headText } from '../accounts/account-row.ts';
import { blankLine, type EntryLine, partyKindOf, postingLines, type Weighed, weigh } from './entry-lines.ts';

/** What the form begins with. */
export interface EntryDraft {
  /**
   * Left out or empty, it becomes today's date by the fiscal calendar service.
   */
  readonly date?: string | undefined;
  readonly reference?: string | undefined;
  readonly referencePlaceholder?: string | undefined;
  readonly memo?: string | undefined;
  /**
   * Used only when neither a held request nor a kept form has lines. Without any of them the form
   * begins with two blank rows.
   */
  readonly lines?: readonly EntryLine[];
}

export interface EntryOptions {
  readonly draft?: EntryDraft;
  /** The entry is posted; whoever shows the journal reads it anew. */
  readonly changed?: () => unknown;
  /** The reviewed instruction that the entry goes back to: it is posted under its review, by the server alone. */
  readonly instruction?: CommandDraft | undefined;
}

/** An entry that is about to be posted, by where it goes. */
interface EntryKind {
  /**
   * Besides being the route, it is the key under which a request is held and a half-written form
   * is kept. Two kinds that shared a path would share both.
   */
  readonly path: string;
  /**
   * Handed to the review transport when the entry comes from an instruction.
   */
  readonly operation: string;
  readonly title: string;
  /** The routes name the day of the entry differently. */
  readonly dayField: 'date' | 'entry_date';
  readonly question: string;
  /** Which types of heads it may use; all of them when absent. */
  readonly types?: readonly string[];
  /** The entry that it takes the place of. */
  readonly originalId?: string;
}

/**
 * The repayment kind below spreads this one, so a change to the title, day field or question here
 * reaches loan repayments as well.
 */
const NEW: EntryKind = {
  path: '/journal',
  operation: 'journal.create',
  title: 'New Journal Entry',
  dayField: 'date',
  question: 'Post this journal?',
};

/** What an instruction may lead to. */
const KINDS: ReadonlyMap<unknown, EntryKind> = new Map(
  [
    NEW,
    { ...NEW, path: '/loans/repayments', operation: 'liability.journal' },
    {
      path: '/opening-balances',
      operation: 'opening.review',
      title: 'Opening Balance Journal',
      dayField: 'entry_date',
      question: 'Post this opening balance?',
      types: ['Asset', 'Liability', 'Equity'],
    } as const,
  ].map((kind) => [kind.path, kind]),
);

/**
 * Only an absent path means a new entry; `null` is looked up like any other value and throws. The
 * match is exact, so '/journal/' is refused as well, and an instruction can't end up on a route
 * that isn't in the table.
 */
export function entryKind(path: unknown = NEW.path): EntryKind {
  const kind = KINDS.get(path);
  if (!kind) throw new Error('Unsupported posting endpoint.');
  return kind;
}

/** What the shell does with the device's own book, for whom has one and no connection. */
export const deviceBook = () => (isOffline() && !isHostedAccess() ? globalThis.ZarlenOpeningBooks : undefined);

/** Opens a blank entry, of today or the given day. Without a connection that of the shell, which posts into the device's own book. */
export async function jeModal(place: Place, changed?: () => unknown, date?: string): Promise<void> {
  // Undefined when there is a connection or access is hosted; the ordinary form then opens.
  const device = deviceBook();
  // One whose outcome is open is only sent again.
  if (device?.openForm && !heldEntry(NEW).intent) device.openForm('jv');
  else await jeFormModal(place, NEW, { ...(changed && { changed }), ...(date && { draft: { date } }) });
}

/** Opens a posted entry to be put right: it is taken back, and what is written now takes its place, both or neither. */
export function correctModal(
  place: Place,
  entry: JournalEntry,
  { draft, ...options }: EntryOptions = {},
): Promise<void> {
  // `ref` counts only when `reference` is null or undefined. An entry numbered JV-7 shows JV-7-C
  // as a hint in the empty field; with no number at all the general example stands there.
  const reference = String(entry.reference ?? entry.ref ?? '');
  // Null and undefined become an empty string, which would otherwise be typed into the form as the
  // words "null" or "undefined".
  const text = (value: unknown) => String(value ?? '');
  // Of a draft that is passed in, only the date is taken. Memo and lines come from the posted
  // entry, since that is what is being corrected.
  return jeFormModal(
    place,
    {
      path: `/journal/${encodeURIComponent(entry.id)}/correct`,
      operation: 'journal.correct',
      title: 'Correct Posted Entry',
      dayField: 'entry_date',
      question: 'Post this correction?',
      originalId: entry.id,
    },
    {
      ...options,
      draft: {
        date: draft?.date ?? entry.date,
        memo: text(entry.memo),
        // The original keeps its number. The server gives the replacement one that is found beside it.
        referencePlaceholder: reference && say(['Leave blank for {reference}', { reference: `${reference}-C` }]),
        lines: entry.lines.map(({ account_id: ac, party_id, debit, credit, memo }) => ({
          ac,
          pt: text(party_id),
          dr: typedSide(debit),
          cr: typedSide(credit),
          memo: text(memo),
        })),
      },
    },
  );
}

/** The side on which a line has nothing is left empty, as people write it. */
const typedSide = (amount: string) => (/[1-9]/.test(amount) ? amount : '');

/**
 * Tested when a row is added by hand: at 199 rows one more fits, at 200 the message appears. That
 * message spells the number out, so both change together.
 */
const MOST_LINES = 200;
/**
 * Accounts with these roles are left out of the choices for every kind of entry. A line to be
 * corrected that stands on one therefore starts without an account.
 */
const ADVANCES: readonly unknown[] = [SystemAccount.CustomerAdvances, SystemAccount.SupplierAdvances];

/**
 * Holds the rows as typed beside the body, because the body drops unfinished rows and the form
 * needs the original ones to be shown again.
 */
interface EntryRequest extends ReviewedRequest {
  readonly lines: readonly EntryLine[];
  /** By which it is sent again: under another review it would be another request. */
  readonly calls: Transport | undefined;
}

/**
 * A correction has the entry's id in its path, so each posted entry holds its own request, apart
 * from that of a new entry.
 */
const heldEntry = ({ path }: EntryKind) => heldRecord<EntryRequest>(`journal:${path}`);

/** The form in which an entry of any number of lines is written. */
export async function jeFormModal(
  place: Place,
  kind: EntryKind,
  { draft = {}, changed, instruction }: EntryOptions = {},
): Promise<void> {
  const { originalId, types } = kind;
  const held = heldEntry(kind);
  const { operation } = kind;
  // A held request decides alone: if it was made without a review transport, `calls` stays
  // undefined even when an instruction is given now.
  const calls = held.intent
    ? held.intent.calls
    : instruction && commandReviewTransport(instruction.command_review_id, { operation });
  const dialog = place.dialog(calls);
  const lists = await readLists(dialog).catch((error: unknown) => {
    // What is held is only sent again, also when nothing else can be read.
    if (held.intent) return { accounts: [], customer: [], supplier: [] };
    // With nothing held, the caller gets the error and no form opens, since no account could be
    // chosen in it.
    throw error;
  });
  // For an opening balance, an account of type Income drops out here; a kind without `types` keeps
  // every type.
  const accounts = lists.accounts.filter(
    ({ role, type }) => !ADVANCES.includes(role) && (types?.includes(String(type)) ?? true),
  );
  const accountChoices: SearchedChoice[] = [
    ['', say('Account…')],
    ...offered(accounts, { textOf: ({ code, name }) => headText({ code: String(code), name }) }),
  ];
  // Contains the empty id of the 'Account…' choice too, so a row without an account passes through
  // `begun` unchanged.
  const isOffered = new Set(accountChoices.map(([id]) => id));
  const roles = new Map(accounts.map(({ id, role }) => [id, role]));
  const currency = summaryCurrency() ?? '';
  // Only the account is emptied; party, amounts and note stay. `weigh` then holds back such a row
  // with an amount until an account is chosen again.
  const begun = draft.lines?.map((line) => (isOffered.has(line.ac) ? line : { ...line, ac: '' }));
  // Assigned in `ready`. The closures given to `keepForm`, `preview` and `request` read it, so
  // none of them may run before that.
  let lines: LineEditor<EntryLine>;
  // An instruction keeps its own entry.
  const kept = instruction
    ? undefined
    : await keepForm<EntryLine>('journal-form', {
        of: kind.path,
        isSent: held.intent !== null,
        lines: () => lines.all(),
      });

  // Undefined means that the account needs no party. Otherwise the list of the needed kind is
  // offered below an empty choice, and the party already on the row is passed along as the saved
  // one.
  const partiesFor = ({ ac, pt }: EntryLine): SearchedChoice[] | undefined => {
    const needed = partyKindOf(roles.get(ac));
    if (!needed) return undefined;
    return [['', say(NO_PARTY[needed])], ...offered(lists[needed], { saved: { id: pt } })];
  };

  openHeldForm<EntryRequest>(dialog, held, {
    title: kind.title,
    draft: kept,
    terms: originalId ? html`<p class="muted">${inMarkup(CORRECTION)}</p>` : '',
    fields: fieldsMarkup(draft, originalId !== undefined),
    texts: {
      send: originalId ? 'Post Correction' : 'Post Entry',
      retry: 'Retry same entry',
      // A new entry is posted on the device.
      ...(originalId && { offline: 'Reconnect before saving to the book.' }),
      unconfirmed: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
    },
    ready(form) {
      // An empty side skips `moneyString`, because a row is meant to fill only one of its two
      // sides.
      const amount = (text: string) => text && moneyString(text, { currency });
      // The starting rows come from the first source that has them: the held request, the kept
      // form, the draft, then two blank rows. Putting the held request first makes a retry show
      // what was really sent.
      lines = lineEditor<EntryLine>(part(form, '[data-lines]'), {
        columns: [
          { label: 'Account', field: 'ac', choices: () => accountChoices },
          { label: 'Customer or supplier', field: 'pt', choices: partiesFor },
          { label: 'Debit', field: 'dr', check: ({ dr }) => amount(dr) },
          { label: 'Credit', field: 'cr', check: ({ cr }) => amount(cr) },
          { label: 'Line note (optional)', field: 'memo', isText: true },
        ],
        lines: held.intent?.lines ?? kept?.before?.lines ?? begun ?? [blankLine(), blankLine()],
        remove: 'Remove line',
        least: 2,
        // A party belongs to the account it was chosen for. `weigh` asks only whether one is
        // present, so a customer left behind on a supplier account would pass as its owner.
        entered(line, field) {
          if (field === 'ac') line.pt = '';
        },
      });
      part(form, '[data-add]').addEventListener('click', () => {
        if (lines.all().length < MOST_LINES) lines.add(blankLine());
        else ui.toast('This journal supports at most 200 lines. Nothing was added.', 'error');
      });
    },
    preview(form) {
      const { value: day } = part<HTMLInputElement>(form, '[name="date"]');
      // The day is read from the form each time, so an emptied or impossible date makes the entry
      // unready even when its sides are equal.
      const weighed = weigh(lines.all(), { roleOf: (id) => roles.get(id), currency, day });
      showBalance(form, weighed);
      return weighed.isReady;
    },
    // Each call creates a new document id, so calling it again would describe another entry and
    // not a repeat of the first.
    request(fields) {
      const typed = (name: string) => String(fields.get(name) ?? '').trim();
      // A reference of spaces alone is left out of the body, as if nothing had been typed. The
      // memo is sent untrimmed.
      const reference = typed('reference');
      return {
        path: kind.path,
        lines: lines.all(),
        calls,
        body: {
          id: newDocumentId(),
          [kind.dayField]: typed('date'),
          ...(reference && { reference }),
          memo: String(fields.get('memo') ?? ''),
          ...(originalId && { reason: typed('reason') }),
          lines: postingLines(lines.all()),
        },
      };
    },
    // Reads the finished body and not the editor, so the count and totals are those that are sent.
    // Of three rows with one left blank, it announces two lines.
    question: ({ body }) => ({
      title: kind.question,
      message: messageOf(String(body[kind.dayField]), body.lines as ReturnType<typeof postingLines>, currency),
      confirmText: originalId ? 'Post correction' : 'Post entry',
    }),
    accepts: (answer, { body }) => isRecord(answer) && isPosted(answer, String(body.id), originalId),
    // An answer without `replayed` gets past `isPosted` only by its `entry_id`, which is how the
    // device answers; the notice then says that the entry is stored there.
    saved: (answer) => ({
      notice: originalId
        ? 'Correction posted — reversal and replacement linked'
        : isRecord(answer) && answer.replayed === undefined
          ? SAVED_HERE
          : 'Entry posted',
      after: changed,
    }),
  });
}

const CORRECTION = 'Takes the old entry back and saves this one in its place. Both stay in the list.';
const SAVED_HERE = 'Saved on this device. It uploads by itself when the connection returns.';
const NO_PARTY: Readonly<Record<PartyKind, string>> = { customer: 'Customer…', supplier: 'Supplier…' };

/**
 * The party lists carry the names of `PartyKind`, so what `partyKindOf` returns can be used
 * directly as the key.
 */
type Lists = Readonly<Record<'accounts' | PartyKind, readonly Choice[]>>;

async function readLists(dialog: Dialog): Promise<Lists> {
  // The three reads run side by side. Customers and suppliers may come back undefined and then
  // count as empty, whereas a failure to read the accounts rejects the whole.
  const [accounts, customer = [], supplier = []] = await Promise.all([
    choicesOf(dialog, 'accounts'),
    unlessWithheld('/customers', () => choicesOf(dialog, 'customers')),
    unlessOff(choicesOf(dialog, 'suppliers')),
  ]);
  return { accounts, customer, supplier };
}

/** The device answers with the entry that it has posted into its own book. */
function isPosted(answer: Fields, id: string, originalId?: string): boolean {
  // The id made in `request` has to come back; in addition the answer must carry a boolean
  // `replayed`, or the same id as `entry_id`.
  if (!originalId)
    return sameId(answer.id, id) && (typeof answer.replayed === 'boolean' || sameId(answer.entry_id, id));
  // For a correction, the new id returns as `replacement_id`. The ids of the correction and of the
  // reversal weren't made here, so they can only be tested for their form.
  const isLinked = sameId(answer.original_id, originalId) && sameId(answer.replacement_id, id);
  return isLinked && isUuid(answer.id) && isUuid(answer.reversal_id);
}

function messageOf(date: string, lines: ReturnType<typeof postingLines>, currency: string): string {
  // `postingLines` has already written '0' for an empty side, so every line can be added on both.
  // Debits of 60 and 40 against a credit of 100 give three lines and 100 on each side.
  const total = (side: 'debit' | 'credit') => {
    const amounts = lines.map((line) => line[side]);
    return fmt.money(sumAmounts(amounts, currency, date), currency, date);
  };
  return say([
    '{date} · {count} lines · Debit {debit} · Credit {credit}. Review accounts and reference before recording.',
    { date: fmt.date(date), count: lines.length, debit: total('debit'), credit: total('credit') },
  ]);
}

function fieldsMarkup({ date, reference, referencePlaceholder, memo }: EntryDraft, isCorrection: boolean): string {
  const hint = referencePlaceholder || say('e.g. JV-08-14');
  // Put into the form for a correction only. Being required, it would otherwise keep a new entry
  // from being completed.
  const reason = html`<label class="f">${inMarkup('Reason for correction *')}<input name="reason" required maxlength="1000" autocomplete="off" dir="auto" placeholder="${say('What was wrong with the original, in one line')}"></label>`;
  // The field names and `data-` attributes are what `ready`, `preview`, `request` and
  // `showBalance` look for; renaming one here means renaming it there.
  return html`<div class="grid2">
      <label class="f">${inMarkup('Date')}<input type="date" name="date" required value="${date || fiscalToday()}"></label>
      <label class="f">${inMarkup('Reference')}<input name="reference" maxlength="120" autocomplete="off" dir="auto" placeholder="${hint}" value="${reference}"></label>
    </div>
    <label class="f">${inMarkup('Narration')}<input name="memo" maxlength="2000" autocomplete="off" dir="auto" placeholder="${say('e.g. Opening capital introduced')}" value="${memo}"></label>
    ${safeHtml(isCorrection ? reason : '')}
    <div class="entry-balance">
      <b role="status" data-balance></b> <span class="num" dir="ltr" data-difference data-no-i18n></span>
      <progress max="100" aria-hidden="true"></progress>
    </div>
    <div data-lines></div>
    <button type="button" class="btn" data-add>${inMarkup('Add line')}</button>`;
}

function showBalance(form: HTMLFormElement, { isReady, label, difference, share }: Weighed): void {
  const state = part(form, '[data-balance]');
  // A screen reader says it again whenever it is written.
  if (state.textContent !== say(label)) tell(state, label);
  // The dash stands for a difference that can't be told yet. The tick needs a ready entry: equal
  // sides with a customer still missing show Δ beside a zero.
  const size = difference === undefined ? '—' : `${isReady ? '✓' : 'Δ'} ${fmt.amount(difference)}`;
  part(form, '[data-difference]').textContent = size;
  // Debits of 100 against credits of 80 fill the bar to 80. `weigh` rounds down, so it is full
  // only when the sides are equal.
  part<HTMLProgressElement>(form, 'progress').value = share;
}
