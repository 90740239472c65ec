/*
 * Turns spoken or typed words into a change of screen or into a draft for review.
 * parseAndExecuteCommand tries three readings in order: an expense or sale with an amount, the
 * name of a screen, and at last a general command for the accounting review. A draft comes back
 * with a review() function, and nothing is opened for it until the caller runs that. The dialog is
 * one such caller: it passes on its text, waits for the review and closes, or shows the reason why
 * it couldn't go on.
 */
import { anyPlace } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import { html, icons, safeHtml } from '../../core.ts';
import { documentLease } from '../../services/document-delivery.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { amountMinor, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { inWholeMoney, moneyWords, namesPart } from '../../shared/instructions/currency-words.ts';
import { pageMoney } from '../../shared/money.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { VoiceFinancialDraft } from '../../shared/voice-services.ts';
import { openAccountingCommandReview } from './command-review.ts';

/** A dictated expense or sale, in the currency of the book. */
export interface DictatedMoney extends Omit<VoiceFinancialDraft, 'transcript'> {
  readonly kind: 'expense' | 'sale';
  readonly method: 'cash' | 'card' | 'bank';
  /** As it was said. */
  readonly amount: string;
  /** Of an expense. */
  readonly description: string;
  /** The day for which the amount was read. */
  readonly asOf: string;
}

/**
 * With 'navigation' the address has changed already and there is nothing left to do. With 'draft'
 * the caller must still call review() and handle its failure.
 */
export type VoiceCommandResult =
  | { readonly success: false; readonly message: string }
  | { readonly success: true; readonly type: 'navigation' }
  | {
      readonly success: true;
      readonly type: 'draft';
      readonly draft: { readonly transcript: string } & Partial<DictatedMoney>;
      /** Fails with a sentence where the words can't be reviewed now. */
      review(): Promise<void>;
    };

/**
 * Expects lower case and a space after the kind. "record cash expense 50 for stationery" gives
 * 'cash' and 'expense', while a bare "record expense" doesn't match once it is trimmed, and is
 * treated as a general command.
 */
const MONEY = /^(?:record|add|new)\s+(?:(cash|card|bank)\s+)?(expense|sale)\s+/;
/**
 * Keys are in lower case, as the words are when they are looked up.
 */
const CURRENCIES: ReadonlyMap<string, string> = new Map([
  ...['dollars', 'usd', '$'].map((word) => [word, 'USD'] as const),
  ...['rupees', 'pkr'].map((word) => [word, 'PKR'] as const),
  ...['yen', 'jpy'].map((word) => [word, 'JPY'] as const),
  ...['kwd', 'isk', 'eur', 'gbp', 'cad', 'aud'].map((code) => [code, code.toUpperCase()] as const),
]);
const MOST_DIGITS = 64;

/** Null for words about something else. Fails with a sentence where an amount, a currency or what it was for doesn't fit. */
export function voiceFinancialCommand(text: string, currency: string, asOf: string): DictatedMoney | null {
  // Lower case comes first, since MONEY and the currency words are written that way.
  const said = inWholeMoney(text.trim().toLowerCase(), currency);
  // Without a match `begin` stays empty, which ends in null below. A method that wasn't said
  // counts as cash.
  const [begin = '', method = 'cash', kind] = said.match(MONEY) ?? [];
  // Splits what follows into sign, amount and the rest: "$20 for tea" gives '$', '20' and 'for
  // tea'. The s flag lets the rest run over line breaks, which typed text may have.
  const [, sign, amount = '', rest = ''] = said.slice(begin.length).match(/^(\$?)(\S*)\s*(.*)$/s) ?? [];
  if (!begin || !(sign || amount)) return null;

  const [word = ''] = rest.split(/\s/, 1);
  if (namesPart(`${amount} ${word}`)) throw new Error('Dictate an exact positive amount in the book currency');
  const isOwn = new RegExp(`^(?:${moneyWords(currency) || '$'})$`).test(word);
  // Collects each currency that was named, by the sign before the amount and by the word after it.
  // "$20 usd" names USD twice and passes; "$20 eur" names two and is refused.
  const labels = [...(sign ? ['USD'] : []), ...(isOwn ? [currency] : currencyOf(word, asOf))];
  if (new Set(labels).size > 1) throw new Error('The dictated currency labels disagree');
  // No label means the currency of the book. Another one is refused and not converted.
  const [label = currency] = labels;
  if (label !== currency) {
    throw new Error(`This book uses ${currency}; the dictated currency was ${label}`);
  }
  // The length is checked first, so an overlong amount isn't parsed at all. Zero and less are
  // refused too.
  if (amount.length > MOST_DIGITS || amountMinor(amount, currency, asOf) <= 0n) {
    throw new Error('Dictate an exact positive amount in the book currency');
  }
  // The sign accounts for one label, so one more means that the word after the amount was a
  // currency and must be cut from the description. "20 usd for tea" has one label and no sign, so
  // 'usd' goes and 'tea' remains. In "$20 for tea" the only label is the sign's, and no word is
  // cut before 'for'.
  const isNamed = labels.length > (sign ? 1 : 0);
  const description = (isNamed ? rest.slice(word.length) : rest).trim().replace(/^(?:for|on)(?:\s+|$)/, '');
  if (kind === 'expense' && !description) throw new Error('Give the expense a description');
  if (kind === 'sale' && description) throw new Error('Use a sale amount and currency without extra words');
  return { ...({ kind, method } as Pick<DictatedMoney, 'kind' | 'method'>), amount, description, currency, asOf };
}

/** The currency that a word names, if it names one. */
function currencyOf(word: string, asOf: string): readonly string[] {
  const known = CURRENCIES.get(word);
  if (known) return [known];
  // A word of three letters might be a currency code, and is tried as one. 'for' is left out
  // because it so often follows an amount. When the lookup throws, the word counts as part of the
  // description.
  if (!/^[a-z]{3}$/.test(word) || word === 'for') return [];
  const code = word.toUpperCase();
  try {
    pageMoney().currencyExponent(code, asOf);
    return [code];
  } catch {
    return [];
  }
}

/**
 * replace() with a string changes the first space only, which is enough for names of two words:
 * 'financial health' becomes '#/financial-health'. Names that don't match their address are listed
 * apart.
 */
const SCREENS: ReadonlyMap<string, string> = new Map([
  ...[
    'sales',
    'expenses',
    'purchases',
    'financial health',
    'ledger',
    'settings',
    'products',
    'customers',
    'suppliers',
  ].map((name) => [name, `#/${name.replace(' ', '-')}`] as const),
  ['dashboard', '#/'],
  ['trial balance', '#/ledger'],
]);

/** What a command asks for. A screen is opened at once; whatever could be recorded is reviewed first. */
export function parseAndExecuteCommand(command: string): VoiceCommandResult {
  const transcript = command.trim();
  const said = transcript.toLowerCase();
  if (!said) return { success: false, message: 'No speech recognized' };
  try {
    // The currency and the day are read only for words that begin like a money command. An error
    // in them ends here as a message and doesn't fall through to the other readings.
    const money = MONEY.test(said) ? voiceFinancialCommand(said, summaryCurrency() ?? '', fiscalToday()) : null;
    if (money) return { success: true, type: 'draft', ...moneyReview({ ...money, transcript }) };
  } catch (error) {
    return { success: false, message: reasonOf(error) };
  }
  // The whole remainder must be a known name: "open sales" opens a screen, but "open the sales"
  // goes on to the general review.
  const [, name = ''] = said.match(/^(?:go to|open|show|navigate to)\s+(.+)$/) ?? [];
  const screen = SCREENS.get(name);
  if (screen) {
    location.hash = screen;
    return { success: true, type: 'navigation' };
  }
  // Passes the transcript in its own capitals; lower case serves the matching alone.
  const review = async () => void (await openAccountingCommandReview(transcript));
  return { success: true, type: 'draft', draft: { transcript }, review };
}

function moneyReview(draft: DictatedMoney & { readonly transcript: string }) {
  // Taken when the words are parsed and tested when review() runs. If the owner or the lease has
  // ceased to hold in between, the draft is refused and not shown under another business.
  const [owner, lease] = [businessOwner(), documentLease()];
  return {
    draft,
    async review() {
      const business = globalThis.ZarlenTenantSession?.context()?.tenantId;
      if (!lease() || !owner.holds() || !isDocumentId(business)) {
        throw new Error('Sign in to the same business before reviewing this draft.');
      }
      const shell = globalThis.DodevaVhellVoiceDraft;
      if (!shell) throw new Error(NO_FORM);
      shell.review(draft);
    },
  };
}

const NO_FORM = 'Nothing is saved yet. Open the form to go on.';

/** A place to try what can be said or typed. It records nothing. */
export function showVoiceCommandsModal(): void {
  const dialog = anyPlace(undefined, businessOwner().holds).dialog();
  const { el, close } = dialog.open(sheetMarkup());
  const words = part<HTMLTextAreaElement>(el, '#legacyVoiceMessage');
  const status = part(el, '#legacyVoiceStatus');

  // Looked up at each use, as the global may be absent.
  const drafts = () => globalThis.ZarlenDismissal;

  // The review button marks the sheet clean before it knows the outcome. If the words stay here
  // after all, they are marked as unsaved again. The alert role is set before the text, so that
  // screen readers announce it.
  function warn(reason: Phrase): void {
    if (words.value) drafts()?.markDirty(el);
    status.setAttribute('role', 'alert');
    tell(status, reason);
  }

  part(el, '#legacyVoiceMic').addEventListener('click', () => {
    if (!dialog.active()) return;
    const speech = globalThis.ZarlenVoiceInput;
    if (!speech) return warn('Device speech is unavailable. Type the command instead.');
    speech.open(words, say('Command'), { title: 'Check what was heard', apply: 'Go on with this text' });
  });
  part(el, '#legacyVoiceReview').addEventListener('click', async () => {
    if (!dialog.active()) return;
    // The words go along: nobody is asked whether to leave them here.
    drafts()?.markClean(el);
    const result = parseAndExecuteCommand(words.value);
    if (!result.success) return warn(result.message);
    try {
      // The dialog may be closed while the review is awaited, hence the tests of active() before
      // it is closed or written to.
      if (result.type === 'draft') await result.review();
      if (dialog.active()) close();
    } catch (error) {
      if (dialog.active()) warn(reasonOf(error));
    }
  });
  words.focus();
}

const ABOUT = 'What you say becomes text, and nothing is saved by it. You can always type instead.';
const EXAMPLES = ['Record cash expense 50 for stationery', 'Record bank expense 500 for rent', 'Open sales'];
const NOT_YOURS = 'These are examples. Say it in your own words.';

/**
 * The ids are those that showVoiceCommandsModal looks up. The examples are kept from translation
 * because the patterns above understand English.
 */
const sheetMarkup = () => html`<div class="dialog">
  <div class="dialog__head">
    <h2>${inMarkup('Voice or typed commands')}</h2>
    <button type="button" class="icon-btn" data-close aria-label="Close">${safeHtml(icons.x)}</button>
  </div>
  <p class="muted">${inMarkup(ABOUT)}</p>
  <label class="f">${inMarkup('Your command')}
    <textarea id="legacyVoiceMessage" rows="4" maxlength="4000" dir="auto" data-no-voice></textarea></label>
  <details>
    <summary>${inMarkup('English examples')}</summary>
    <ul>${safeHtml(EXAMPLES.map((example) => html`<li dir="ltr" data-no-i18n>${example}</li>`).join(''))}</ul>
    <p class="muted">${inMarkup(NOT_YOURS)}</p>
  </details>
  <p id="legacyVoiceStatus" role="status"></p>
  <div class="dialog__actions">
    <button type="button" class="btn" id="legacyVoiceMic">${inMarkup('Use microphone')}</button>
    <button type="button" class="btn btn--primary" id="legacyVoiceReview">${inMarkup('Review command')}</button>
  </div>
</div>`;
