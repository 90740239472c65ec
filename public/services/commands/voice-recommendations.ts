/*
 * Turns typed or spoken words into a proposed journal entry, using the accounts, parties and open
 * documents of the book on this device, and draws the proposal as markup. `render` calls `read`,
 * which checks the session, loads a bounded directory and lets `recommendEntry` build the entry. A
 * receipt or payment with a known party then goes through `settle`, which takes the party's side
 * out again unless the balance bears it out. Whatever stops the reading is thrown as a worded
 * error, and `render` shows that text in place of the entry. No state is kept between calls: the
 * session and the lock are checked anew at each reading.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { usualHere } from '../../../packages/database/posting/usual-account.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import { readEntry } from '../../shared/instructions/read-entry.ts';
import { recommendEntry } from '../../shared/instructions/recommendation.ts';
import { publish } from '../../shared/publish.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { fullBookAllowed } from '../../shared/roles.ts';
import type {
  NamedParty,
  PartyDocument,
  ProposedAccount,
  VoiceDirectory,
  VoiceRecommendation,
  VoiceRecommendations,
} from '../../shared/voice-services.ts';
import { wholeBook } from '../book/whole-book.ts';
import { accountNameMarkup } from '../ledger/account-name.ts';
import { type OpenDocument, openDocumentNumbered, openDocuments } from '../parties/shell-party-payment-documents.ts';
import { documentMoney } from '../values/shell-document-money.ts';

/** What an instruction would do to the book on this device, while it is typed or spoken. */
export const installVoiceRecommendations = () =>
  publish('ZarlenVoiceRecommendations', { build: recommendEntry, read, render, sources });

// The book

/** The most names that are read. More are searched. */
const MOST = 2_000;

/** Cash and bank, and what hangs below them. */
const MONEY: Readonly<Record<string, WayToPay>> = { [AccountCode.Cash]: 'cash', [AccountCode.Bank]: 'bank' };

/**
 * Hands out the book only if the signed-in tenant and user are the ones it was opened for and it
 * isn't locked. The queries below filter by the tenant of the book, not of the session, so this
 * comparison is what ties the two together.
 */
function openBook(): LocalBook {
  const identity = globalThis.ZarlenTenantSession?.context();
  const book = globalThis.__ZARLEN_V6_LOCAL__;
  // With neither a session nor a book, both sides are undefined and count as equal. That is why
  // the next line tests `identity` and `book` on their own as well.
  const isOwn = identity?.tenantId === book?.identity.tenantId && identity?.userId === book?.identity.userId;
  if (!identity || !book || !isOwn || globalThis.ZarlenBookLock?.locked()) {
    throw new Error(say('Open and unlock the current business book before matching accounts.'));
  }
  if (!fullBookAllowed(identity.role)) throw new Error(say('With your role this needs the internet.'));
  // Called for what it throws; its result isn't used. It comes last, when the book is known to
  // belong to this person.
  book.assertUsable();
  return book;
}

/**
 * Reads the active accounts in the order of their codes and marks those that hold money, so that
 * `sources` can filter by that mark and `recommendEntry` gets it in the directory.
 */
function accountsOf(book: LocalBook): ProposedAccount[] {
  const sql = `SELECT id, code, name, type, parent_id, active, is_control FROM accounts
    WHERE tenant_id = ? AND active = 1 ORDER BY code LIMIT ?`;
  const rows = bounded(book, sql, [], 'There are too many accounts to suggest one. Search for it in the form.');
  // Where no usual account is found the entry is undefined. It then matches no account, because
  // the ids are compared as text.
  const usual = [usualHere(book, 'cash')?.id, usualHere(book, 'bank')?.id];
  // Maps ids to codes so that a parent can be recognised by its code. Only active accounts are in
  // it, so an account below an inactive parent finds no code there.
  const codes = new Map(rows.map(({ id, code }) => [id, String(code)]));
  return rows.map(({ id, code, name, type, parent_id, is_control }) => {
    // An account counts as money by its own code or by that of its direct parent. A till directly
    // below cash gets 'cash' from the second lookup, but an account two levels down gets nothing.
    // Then `money` is false, and the 'bank' in `moneyKind` is a mere filler that says nothing
    // about the account.
    const kind = MONEY[String(code)] ?? MONEY[codes.get(parent_id ?? null) ?? ''];
    return {
      id: String(id),
      code: String(code),
      name: String(name),
      type: String(type),
      active: true,
      isControl: Number(is_control) === 1,
      money: kind !== undefined,
      moneyKind: kind ?? 'bank',
      isUsual: usual.includes(String(id)),
    };
  });
}

/**
 * Offers the parties that aren't archived and that are kept in the functional currency, which is
 * also the currency `read` puts into the directory. A party type other than 'supplier' is taken as
 * a customer.
 */
function partiesOf(book: LocalBook): NamedParty[] {
  const sql = `SELECT id, display_name, party_type FROM parties
    WHERE tenant_id = ? AND archived_at IS NULL AND currency = ? ORDER BY display_name LIMIT ?`;
  const { functionalCurrency } = book.identity;
  const tooMany = 'There are too many names to suggest one. Search for it in the form.';
  return bounded(book, sql, [functionalCurrency], tooMany).map(({ id, display_name, party_type }) => ({
    id: String(id),
    name: String(display_name),
    type: party_type === 'supplier' ? 'supplier' : 'customer',
  }));
}

/**
 * Runs a query whose first placeholder is the tenant and whose last is the limit, with `values`
 * between them in order. A new query has to keep that order, or the values land in the wrong
 * conditions.
 */
function bounded(book: LocalBook, sql: string, values: string[], tooMany: string): SqlRow[] {
  // One row more than allowed is asked for, to tell a full list from a cut one: 2,000 rows pass,
  // and a 2,001st raises the error. A list cut in silence could lack the very name that was said,
  // and another might be matched instead.
  const rows = book.raw().all(sql, [book.identity.tenantId, ...values, MOST + 1]);
  if (rows.length > MOST) throw new Error(say(tooMany));
  return rows;
}

/**
 * Lists the accounts that money can come from or go to, leaving out control accounts. The errors
 * of `openBook` aren't caught here as they are in `render`, so the caller has to expect them.
 */
const sources: VoiceRecommendations['sources'] = () =>
  accountsOf(openBook()).filter(({ money, isControl }) => money && !isControl);

// Reading

function read(words: string): VoiceRecommendation {
  const book = openBook();
  const directory: VoiceDirectory = {
    accounts: accountsOf(book),
    parties: partiesOf(book),
    currency: book.identity.functionalCurrency,
    parse: readEntry,
  };
  // The first pass takes the words as they were said. Its party is needed before a document can be
  // looked up, since documents are searched by party.
  const first = recommendEntry(words, directory);
  // The other kinds have no balance of a party to settle, so they are finished here.
  if (first.kind !== 'receipt' && first.kind !== 'payment') return first;
  // Without a party no balance can be asked for, so the account on that side would be unproven. It
  // is taken out and the entry is marked for clarification.
  if (!first.party) return { ...withoutParty(first), clarificationRequired: true };

  const { id, type } = first.party;
  // `matchAll` works on a copy of the expression, so the shared global `REFERENCE` carries no
  // position over from one reading to the next.
  const references = [...words.matchAll(REFERENCE)];
  const [reference] = references;
  // A document is looked up only if exactly one is mentioned. With "invoice 12 and bill 14"
  // `named` stays null, and `settle` then refuses the entry rather than picking one of them.
  const named = reference?.[1] && references.length === 1 ? openDocumentNumbered(id, type, reference[1]) : null;
  // The number of the document is no second amount.
  const built = named && reference ? { ...recommendEntry(without(words, reference), directory), text: words } : first;
  // The party's open documents go along even when none was named, so that they can be listed.
  // `selectedDocument` is null then, and `settle` measures the amount against the whole balance.
  const recommendation = {
    ...built,
    documents: openDocuments(id, type).map(tellDocument),
    selectedDocument: named && tellDocument(named),
  };
  // The last argument is true when the words mention a document but no single open one was found.
  // Without any mention it is false, and the missing document is no problem.
  return settle(recommendation, id, references.length > 0 && !named);
}

/**
 * Takes the number after "invoice" or "bill", with or without "no.". "Invoice no. INV-12/3" gives
 * "INV-12/3". The number needs a digit, so "bill for rent" names no document.
 */
const REFERENCE = /\b(?:invoice|bill)\s+(?:no\.?\s*)?([a-z/-]*\d[a-z\d/-]*)/gi;

/**
 * Cuts the number out by its position and not by its text, so that an equal amount elsewhere
 * stays. In "received 500 for invoice 500" the match starts at 17 and the number 8 further on, so
 * characters 25 to 27 go and the first 500 remains as the amount.
 */
function without(words: string, { 0: match, 1: number = '', index }: RegExpExecArray): string {
  const start = index + match.lastIndexOf(number);
  return words.slice(0, start) + words.slice(start + number.length);
}

/**
 * The amount due travels as text in minor units. `settle` turns it back with `BigInt`, which
 * throws on anything but a whole number.
 */
const tellDocument = ({ id, number, date, dueMinor }: OpenDocument): PartyDocument => ({
  id,
  number,
  date,
  due_minor: String(dueMinor),
});

/**
 * The party stands on the credit side of a receipt and on the debit side of a payment. Whatever
 * isn't a receipt is treated as a payment, so this is to be called with those two kinds only.
 */
const withoutParty = (entry: VoiceRecommendation): VoiceRecommendation =>
  entry.kind === 'receipt' ? { ...entry, credit: null } : { ...entry, debit: null };

/** The party's side stands only where the book proves what is owed. */
function settle(entry: VoiceRecommendation, partyId: string, isUnknown: boolean): VoiceRecommendation {
  const isReceipt = entry.kind === 'receipt';
  const side = isReceipt ? entry.credit : entry.debit;
  const outstanding = outstandingOf(partyId, isReceipt);
  // A balance that can't be read leaves `outstandingMinor` as it was, so that unknown isn't
  // mistaken for zero.
  const told = outstanding === null ? entry : { ...entry, outstandingMinor: String(outstanding) };
  // A refusal keeps what was understood but drops the party's account, so that no complete entry
  // is left to take over. The problem is added to those already found, and it is also worded as
  // the blocking reason.
  const refuse = (problem: string): VoiceRecommendation => ({
    ...withoutParty(told),
    settlementVerified: false,
    clarificationRequired: true,
    requiresOnline: true,
    blockingReason: say(problem),
    problems: [...told.problems, problem],
  });

  // What customers owe has to sit on a control account of type asset, and what is owed to
  // suppliers on one of type liability. Any other account is refused before the balance is even
  // looked at.
  if (!side?.isControl || side.type.toLowerCase() !== (isReceipt ? 'asset' : 'liability')) {
    return refuse(
      isReceipt
        ? 'This device lacks the account for what customers owe. Connect and sync.'
        : 'This device lacks the account for what you owe. Connect and sync.',
    );
  }
  // What is open on each document isn't known either.
  if (outstanding === null) return { ...refuse(NO_BALANCE), documents: [] };
  // The order decides which reason is given. A document that was named but not found is told
  // before the balance is judged, since it is the more exact hint.
  if (isUnknown) return refuse(NO_DOCUMENT);
  // A balance below zero means the other side is ahead, for example a customer who has paid 200 in
  // advance. Then there is nothing to settle either.
  if (outstanding <= 0n) return refuse(NOTHING_OWED);
  // Without an amount there is nothing to compare. The party's side stays, but
  // `settlementVerified` isn't set.
  if (!entry.amount) return told;
  // A named document sets the limit; otherwise the whole balance does.
  const due = BigInt(entry.selectedDocument?.due_minor ?? outstanding);
  const amount = globalThis.Money?.toMinorExact(entry.amount, entry.currency);
  // The amount must fit both the document and the balance, since other postings can bring the
  // balance below what one document shows. With 30000 due on the document and a balance of 80000,
  // 50000 is too much and exactly 30000 passes. An amount that couldn't be converted counts as too
  // much, so that it is never taken as verified.
  const isTooMuch = amount === undefined || amount > due || amount > outstanding;
  return isTooMuch ? refuse(TOO_MUCH) : { ...told, settlementVerified: true };
}

const NO_BALANCE = 'It isn’t known here what is owed. Connect and look it up.';
const NO_DOCUMENT = 'This bill isn’t there, is paid, or there are several. Connect and choose the right one.';
const NOTHING_OWED = 'Nothing seems to be owed. Choose in the next step whether this is paid ahead, or income.';
const TOO_MUCH = 'This is more than is owed. Choose the bills, and enter the rest as paid ahead.';

/** What the party owes, or is owed. Null when the book can't tell. */
function outstandingOf(partyId: string, isReceipt: boolean): bigint | null {
  try {
    const book = globalThis.__ZarlenCanonicalRead;
    const balance = documentMoney.whole(book && wholeBook(book).partyBalance(partyId));
    // The balance is positive when the party owes the business. For a payment the sign is turned:
    // a balance of -70000 means that 70000 is owed to the supplier.
    return isReceipt ? balance : -balance;
  } catch {
    // Any failure to read becomes null and not zero. Zero would make `settle` say that nothing is
    // owed, while null makes it say that this isn't known here.
    return null;
  }
}

// Drawing

function render(area: HTMLElement, words: string): VoiceRecommendation | null {
  // The old proposal and its kind go first, so that blank words or a failed reading leave nothing
  // of the previous entry on the screen.
  area.replaceChildren();
  delete area.dataset.kind;
  if (!words.trim()) return null;
  const heading = html`<h3>${inMarkup('How it would stand in your books')}</h3>`;
  try {
    const entry = read(words);
    area.dataset.kind = entry.kind;
    area.innerHTML = heading + entryMarkup(entry);
    return entry;
  } catch (error) {
    // The heading is markup already and is passed through `safeHtml`; the text of the error goes
    // in as a plain value.
    area.innerHTML = html`${safeHtml(heading)}<p>${reasonOf(error, String(error))}</p>`;
    return null;
  }
}

const KINDS: Readonly<Record<VoiceRecommendation['kind'], string>> = {
  sale: 'Sale',
  purchase: 'Purchase',
  transfer: 'Transfer',
  expense: 'Expense',
  income: 'Income',
  receipt: 'Receipt',
  payment: 'Payment',
};

function entryMarkup(entry: VoiceRecommendation): string {
  const { kind, currency, amount, party, provisional, clarificationRequired, narration, problems, documents } = entry;
  // A provisional entry comes before one that needs clarification, and both hide the amount even
  // if one was heard, because the figures aren't settled yet.
  const shown: Phrase = provisional
    ? 'Pending item review'
    : clarificationRequired
      ? 'Pending clarification'
      : amount
        ? documentMoney.amount(amount)
        : '—';
  const heads = ['Account Code', 'Account Name', 'Debit', 'Credit'].map((head) => html`<th>${inMarkup(head)}</th>`);
  const notes: Phrase[] = [...problems, ...documents.map((document) => openDocument(document, currency))];
  const summary = [
    inMarkup(KINDS[kind]),
    ownText(currency),
    amount ? ownText(documentMoney.amount(amount)) : inMarkup('Amount needs review'),
    ...(party ? [ownText(party.name)] : []),
  ];
  return html`<p>${joined(
    summary.map(({ markup }) => markup),
    ' · ',
  )}</p>
    <div class="table-wrap"><table class="table">
      <thead><tr>${joined(heads)}</tr></thead>
      <tbody>${joined([lineMarkup(entry, 'debit', shown), lineMarkup(entry, 'credit', shown)])}</tbody>
    </table></div>
    <p>${inMarkup(noteOf(entry, shown))}</p>
    <p>${inMarkup('Narration:')} ${ownText(narration)}</p>
    ${joined([...notes, ...(party ? [ONLY_LOCAL] : [])].map((note) => html`<p>${inMarkup(note)}</p>`))}`;
}

/**
 * Takes pieces that are markup already and escapes nothing itself, so plain text has to go through
 * `html`, `inMarkup` or `ownText` first.
 */
const joined = (markup: readonly string[], between = '') => safeHtml(markup.join(between));

const ONLY_LOCAL = 'Only bills that are on this device, at most 50. Choose in the payment form which ones it pays.';

function noteOf({ provisional, clarificationRequired }: VoiceRecommendation, shown: Phrase): Phrase {
  if (provisional) return 'Only a guess: the amounts follow from the goods and the tax.';
  if (clarificationRequired) return 'Account selection needs clarification. No complete journal is proposed.';
  // An entry has a single amount, so the same text serves as the total of both sides.
  const amount = say(shown);
  const note = 'Proposed totals: Debit {debit} · Credit {credit}. Final validation happens in the editable form.';
  return [note, { debit: amount, credit: amount }];
}

function lineMarkup(entry: VoiceRecommendation, side: 'debit' | 'credit', shown: Phrase): string {
  const account = entry[side];
  // The party's name is put only beside the receivable or payable account, not beside the cash or
  // bank account of the same entry.
  const isParty =
    entry.party && (account?.code === AccountCode.AccountsReceivable || account?.code === AccountCode.AccountsPayable);
  // Where no account was found, the role of that side is shown in place of the name, so that the
  // person sees what is still to be chosen.
  const name = account ? accountNameMarkup(account.code, account.name) : inMarkup(entry[`${side}Role`]);
  const owner = isParty ? safeHtml(html` — ${ownText(entry.party?.name ?? '')}`) : '';
  // The cells are in the order of a debit line: amount, then dash. A credit line turns them round,
  // so that the amount stands under Credit.
  const cells = [html`<td>${inMarkup(shown)}</td>`, '<td>—</td>'];
  return html`<tr>
    <td>${account ? ownText(account.code) : inMarkup('Unresolved')}</td><td>${name}${owner}</td>
    ${joined(side === 'debit' ? cells : cells.reverse())}
  </tr>`;
}

function openDocument({ number, date, due_minor }: PartyDocument, currency: string): Phrase {
  // Without the money helper the bare minor units are shown, so a due of 150000 appears as just
  // that number.
  const due = globalThis.Money?.format(due_minor, currency) ?? due_minor;
  return ['Open {number} · {date} · {currency} {due}', { number, date, currency, due }];
}
