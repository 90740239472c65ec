/*
 * Previews an entry as markup: the words go to the parser published as ZarlenVoiceEntry, and its
 * answer becomes a title with a debit and a credit line. A chain of early returns comes first,
 * giving a single paragraph for blank words, an absent parser, overlong text, a failed reading,
 * missing items, or an entry without kind or amount. The list appears once both kind and amount
 * are known, followed by the problems found or a general reminder. The functions keep no state, so
 * the preview can be rebuilt from the words at any time.
 */
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { ENTER_GOODS } from '../../shared/instructions/read-entry.ts';
import { NEEDS_ITEMS } from '../../shared/instructions/recommendation.ts';
import type { SpokenAccount, SpokenEntry, SpokenSide } from '../../shared/voice-entry.ts';
import { accountNameMarkup } from '../ledger/account-name.ts';
import { documentMoney } from '../values/shell-document-money.ts';

/** What is known here about an instruction. */
interface Ground {
  /**
   * Called only when there are words to read, and inside the same try as the parser, so a throw
   * here also ends in the sentence about connecting.
   */
  accounts(): readonly SpokenAccount[];
  currency: string;
  isOnline: boolean;
}

type EntryKind = NonNullable<SpokenEntry['kind']>;

const TITLES: Readonly<Record<EntryKind, string>> = {
  receipt: 'Money received · {currency} {amount}',
  payment: 'Money paid · {currency} {amount}',
  transfer: 'Money moved · {currency} {amount}',
};

/** Longer texts are no sentence that is read while somebody types. */
const LONGEST = 1_000;

const ALL_HEADS = 'You choose the accounts in the next step. Speaking alone saves nothing.';

/** Shows how the words would be entered, as far as this device can tell. Nothing leaves it, and nothing is recorded. */
export function guessMarkup(words: string, { accounts, currency, isOnline }: Ground): string {
  const reader = globalThis.ZarlenVoiceEntry;
  if (!words) {
    return line('Type or record who, amount and the exact accounts. Roman Urdu is supported as typed text.');
  }
  // A text of 1,000 characters is still parsed; one of 1,001 gets the general line and costs no
  // reading.
  if (!reader || words.length > LONGEST) return line(ALL_HEADS);
  let entry: SpokenEntry;
  try {
    entry = reader.parse(words, accounts(), currency);
  } catch {
    const sentence = 'This device can’t suggest accounts. Connect and check. Nothing is saved yet.';
    return line(sentence);
  }
  const { kind, amount, problems } = entry;
  if (problems.includes(ENTER_GOODS)) return line(NEEDS_ITEMS);
  // False when there are no problems, so the `||` further down falls back to its default sentence.
  const clarification = problems.length > 0 && clarify(problems);
  if (!kind || !amount) {
    return line(clarification || 'Say how much, who paid whom, and what for.');
  }
  const figures = { currency, amount: documentMoney.amount(amount) };
  return html`<b>${inMarkup([TITLES[kind], figures])}</b>
    <dl>
      <dt>${inMarkup('Debit')}</dt><dd>${sideMarkup(entry, 'debit')}</dd>
      <dt>${inMarkup('Credit')}</dt><dd>${sideMarkup(entry, 'credit')}</dd>
    </dl>
    ${safeHtml(line(clarification || 'Check the names, the bills and the accounts before you save.'))}
    ${safeHtml(isOnline ? '' : line('You are offline. Connect to save it.'))}`;
}

const line = (phrase: Phrase) => html`<p>${inMarkup(phrase)}</p>`;

/**
 * Names at most the first two problems, each already put into words by `say`: three problems show
 * as two, joined by a dot.
 */
const clarify = (problems: readonly Phrase[]): Phrase => [
  'Needs clarification: {problems}',
  { problems: problems.slice(0, 2).map(say).join(' · ') },
];

/**
 * An account is shown only when it has both code and name. Without one, the payee decides: a
 * receipt with a payee shows a customer receivable on its credit side, a payment with a payee a
 * supplier payable on its debit side. The opposite sides, and transfers, fall through to the last
 * line.
 */
function sideMarkup(entry: SpokenEntry, side: 'debit' | 'credit') {
  const account: SpokenSide | null | undefined = entry[side];
  if (account?.code && account.name)
    return safeHtml(html`${accountNameMarkup(account.code, account.name)} (${account.code})`);
  if (entry.payee && entry.kind === 'receipt' && side === 'credit') {
    return inMarkup('Customer receivable · verify party and invoice in review');
  }
  if (entry.payee && entry.kind === 'payment' && side === 'debit') {
    return inMarkup('Supplier payable · verify party and bill in review');
  }
  return inMarkup(side === 'debit' ? 'Choose the account in the next step' : 'Choose the account in the next step');
}
