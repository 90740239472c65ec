/*
 * Reads sentences about closing periods, opening stock, schedules and prepaid costs, and passes
 * others on to the readers for opening balances, assets and budgets. The readers are tried in a
 * fixed order: null means "not mine", while a command or a question ends the search.
 * `readSchedule` has to come before `readRecognition`, which answers whatever begins with
 * "recognize", if only with a question.
 */
import { monthDays } from '../../../packages/shared/calendar-day.ts';
import { ENTRY_FREQUENCIES, type EntryFrequency } from '../recurrence.ts';
import { readAsset } from './asset-command.ts';
import { readBudget } from './budget-command.ts';
import { blankCommand, blankCommandLine } from './command.ts';
import { saidMonth } from './days.ts';
import { readOpening } from './opening-command.ts';
import type { Answer, Sentence } from './sentence.ts';
import { readTrade } from './trade-command.ts';
import { accountWords } from './word-order.ts';

/** Periods, opening balances, schedules and assets. */
export const readBookkeeping = (sentence: Sentence): Answer =>
  readPeriod(sentence) ??
  readOpeningStock(sentence) ??
  readSchedule(sentence) ??
  readRecognition(sentence) ??
  readOpening(sentence) ??
  readAsset(sentence) ??
  readBudget(sentence);

const MONTHS =
  'jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:tember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?';
/**
 * Matches the whole sentence, so further words make it fail. "Close fy 2025-26" skips "fy" and
 * captures "2025-26", while "close the books" captures an empty name, which becomes null.
 */
const PERIOD = new RegExp(
  String.raw`^(?:please )?(close|lock) (?:(?:the|books|fiscal|fy|period|month|year|of|for) ?)*((?:${MONTHS})?(?: ?\d{4}(?:-\d{2,4})?)?)(?: (?:period|month|books))?$`,
);

/** "Close november 2026" */
function readPeriod({ text }: Sentence): Answer {
  const [, action, name = ''] = PERIOD.exec(text) ?? [];
  if (!action) return null;
  return { ...blankCommand(`period.${action}`), administration: { period_name: name.trim() || null } };
}

/** "Opening stock 20 rice at 60" */
function readOpeningStock(sentence: Sentence): Answer {
  const { text } = sentence;
  const [all] = /^(?:please )?(?:(?:add|record|enter) )?(?:the )?opening stock(?: of| is|:)? ?/.exec(text) ?? [];
  if (all === undefined) return null;
  // The rest is read as if it were a purchase, to reuse the reading of goods, quantities and
  // prices: "opening stock 20 rice at 60" becomes "bought 20 rice at 60". Only the lines of the
  // result are kept. With nothing behind the opening words, the command has no lines.
  const bought = text === all.trim() ? null : readTrade({ ...sentence, text: `bought ${text.slice(all.length)}` });
  if (typeof bought === 'string') return bought;
  return { ...blankCommand('inventory.opening'), lines: bought?.lines ?? [], stock: { mode: 'opening' } };
}

/**
 * These words build the pattern `SCHEDULE` and also turn its match back into a frequency, so a
 * wording added here works in both places.
 */
const HOW_OFTEN: Readonly<Record<EntryFrequency, readonly string[]>> = {
  Weekly: ['weekly', 'every week'],
  Monthly: ['monthly', 'every month'],
  Quarterly: ['quarterly'],
  Yearly: ['yearly', 'every year'],
};
const SCHEDULE = new RegExp(
  '^(?:please )?(?:schedule|recogni[sz]e|spread) (?:rs\\.? )?(\\d[\\d,]*(?:\\.\\d+)?) (?:of )?(prepaid|loan|interest) ?(.*?)' +
    ` ?(${Object.values(HOW_OFTEN).flat().join('|')})? (?:for|over) (\\d+) (?:weeks?|months?|quarters?|years?|times)$`,
);
/** "Schedule loan interest 3000 monthly" */
const AMOUNT_BEHIND =
  /^((?:please )?(?:schedule|recogni[sz]e|spread) )((?:prepaid|loan|interest)[a-z ]*?) (?:of )?(?:rs )?(\d[\d,]*(?:\.\d+)?) /;
const ASK_EACH = 'Say how much it is each time, for example "recognize 1000 prepaid rent monthly for 12 months".';

/** "Recognize 1000 prepaid rent monthly for 12 months" */
function readSchedule({ text }: Sentence): Answer {
  // Puts the amount first where it stands behind the name. "Schedule loan interest 3000 monthly
  // for 12 months" becomes "schedule 3000 loan interest monthly for 12 months", which gives the
  // kind "loan", the name "interest" and 12 occurrences.
  const [, total, kind, name, how, occurrences] = SCHEDULE.exec(text.replace(AMOUNT_BEHIND, '$1$3 $2 ')) ?? [];
  if (!total) return null;
  // The amount may be for each time or for all of them together.
  if (!how) return ASK_EACH;
  // Only a prepaid schedule is an expense; loan and interest are liabilities. Without a name those
  // fall back to the account "interest", whereas a prepaid one leaves the account open.
  const isPrepaid = kind === 'prepaid';
  return {
    ...blankCommand(isPrepaid ? 'expense.schedule' : 'liability.schedule'),
    total: total.replaceAll(',', ''),
    lines: [{ ...blankCommandLine(), account_name: name || (isPrepaid ? null : 'interest') }, blankCommandLine()],
    recurrence: {
      frequency: ENTRY_FREQUENCIES.find((one) => HOW_OFTEN[one].includes(how)) ?? null,
      occurrences: occurrences ?? null,
    },
  };
}

const AHEAD = '(?:prepaid|prepayment|advance|peshgi|پیشگی)';
/**
 * Optional where a verb such as "recognize" opens the sentence, but required in the last pattern
 * of `RECOGNIZED`, which has no such verb to show what is meant.
 */
const NOW =
  '(?:as |in(?:to)? )?(?:an? |the )?(?:expenses?|cost|kharch[ae]?|خرچ)(?: mein)?(?: (?:dal\\S*|karo|kar|kiya|likh\\S*|hain|hu[ae]))*';
/**
 * `AMOUNT` and `ITEM` carry named groups, so each may appear only once in a pattern.
 */
const AMOUNT = '(?:rs )?(?<total>\\d[\\d,]*(?:\\.\\d+)?)(?: (?:rs|rupay))?';
const ITEM = '(?<item>[\\p{L} ]*?)';
const ASK_AHEAD = 'Say what was paid ahead, for example "recognize 1000 of prepaid rent".';
const RECOGNIZED = [
  `(?:recogni[sz]ed?|expensed?|release[d]?|book(?:ed)?|charged?|write off) ${AMOUNT} (?:(?:of|from|the) )*${AHEAD} ?${ITEM}(?: ${NOW})?`,
  `(?:recogni[sz]ed?|expensed?|release[d]?|book(?:ed)?|charged?|write off) (?:the )?${AHEAD} ?${ITEM} ${AMOUNT}(?: ${NOW})?`,
  `${AHEAD} ${ITEM} (?:mein se |mein |se |ka |ki |ke )?${AMOUNT}(?: (?:ka|ke|ki))? ${NOW}`,
].map((words) => new RegExp(`^(?:please )?${words}$`, 'u'));

/** "Recognize 1000 prepaid rent for november": what was paid ahead becomes a cost of that month. */
function readRecognition({ text, today }: Sentence): Answer {
  // The month must go first: `ITEM` accepts any letters and spaces, and would take "rent for
  // november" as the name of the account.
  const { text: undated, month } = saidMonth(text, today);
  const said = RECOGNIZED.map((words) => words.exec(undated)?.groups).find(Boolean);
  // Only "recognize" is clear enough for a question. Verbs such as "charge" or "book" have other
  // uses and give null.
  if (!said?.total) return /^(?:please )?recogni[sz]ed? /.test(text) ? ASK_AHEAD : null;
  // The cost is dated at the end of the month, but never later than today. On 10 November 2026,
  // "november" gives 2026-11-10 and "october" gives 2026-10-31.
  const end = monthDays(month)?.end ?? null;
  return {
    ...blankCommand('expense.recognize'),
    total: said.total.replaceAll(',', ''),
    date: end && end > today ? today : end,
    lines: [{ ...blankCommandLine(), account_name: accountWords(said.item?.trim() ?? '') || null }, blankCommandLine()],
  };
}
