/*
 * Recognises sentences in which an owner takes money out of the business or puts money in, and
 * turns them into a journal entry of two lines. readOwner hands the text to ownerMoney, which
 * tries whole-sentence shapes built from the string fragments here and gives back direction,
 * amount and method. isForFamily stands apart from this path: it looks for a hint anywhere in the
 * text and makes no entry. The shapes are case-sensitive and written for lower-case text.
 */
import { blankCommand, blankCommandLine, type Command } from './command.ts';
import type { Sentence } from './sentence.ts';
import { alone } from './words.ts';

/** The account for what the owner takes, as most charts call it. */
export const DRAWINGS = 'drawings';

/**
 * The group name may occur once in a pattern, so a shape can hold this fragment a single time; a
 * second one would make RegExp throw.
 */
const MONEY = String.raw`(?:rs )?(?<amount>\d[\d,]*(?:\.\d+)?)(?: (?:rs|rupay|rupees))?`;
/**
 * Brings its own leading spaces and may match nothing, so shapes put it straight after the amount
 * without a space.
 */
const SOURCE =
  '(?: (?:in |by |from |out |of |the |my |our |shop |counter )*(?:cash|bank|till|galla|galle|naqd|shop|dukaa?n))?(?: (?:se|mein))?';
/**
 * Ends in a space of its own, so "took 5000 for home" and "i took 5000 for home" fit the same
 * shape.
 */
const OWNER = '(?:(?:i|we|the owner|owner|malik ne|mein) )?';
const OWN_USE =
  '(?:for (?:my |our |the )?(?:home|house|household|family|personal(?: use| expenses?)?|myself|own use)|as drawings?|ghar keliye|zaati (?:kharch|istemal)(?: keliye)?|apne liye)';
const HOME = '(?:home|house|household|flat|family)';
const HOME_COST = `(?:expenses?|rent|electric(?:ity)?|gas|water|internet|grocer(?:y|ies)|food|ration|kharch[ae]?)(?: bills?)?`;
/** Costs of the owner's household, which are no expenses of the business. */
const PRIVATE = `(?:${[
  String.raw`(?:(?:apn[aei]|mer[aei]|ha?mar[aei]|اپنے|میرے|ہمارے) )?(?:ghar|bachon|bacha?y|bache|beti|bete|biwi|ammi|abbu|walid|walida) (?:ka|ki|ke)(?: (?!bech|bik|mil[aei]|aa?y[aei]|sold|received)[^\d\s]+){1,4}`,
  "(?:(?:the )?(?:kids'?|children'?s?|my (?:son|daughter)'?s?) )?school fees?",
  `(?:(?:the|my|our|own) )*${HOME} ${HOME_COST}`,
  `(?:(?:the|my|our) )*${HOME_COST} (?:of|for|at) (?:(?:the|my|our|own) )*${HOME}`,
].join('|')})`;
/** Words that say that something may be for the owner's family. */
const FAMILY = alone(
  `(?:my|our) (?:own )?(?:son|daughter|wife|husband|mother|father|mum|mom|dad|kids?|child(?:ren)?|family|parents?|wedding|grocer(?:y|ies)|${HOME})(?:['’]?s)?|(?:for|at|of) (?:the )?${HOME}(?= (?:${HOME_COST}|rs|to|from|by|in|on|cash|bank|ko|se|diy[ae]|\\d\\S*)(?:$|[\\s,])|,|$)|personal|myself|my own (?:card|money|pocket|account)|zaati|(?:ghar|biwi|bachon|ammi|abbu) (?:ka|ki|ke|ko|keliye|par|mein)`,
);
/**
 * A hint at the very start is found at 0, hence the comparison with 0 instead of a test for truth.
 */
export const isForFamily = (text: string): boolean => text.search(FAMILY) >= 0;
const BUSINESS = '(?:(?:in|into|to|mein) )*(?:the |my |our )?(?:business|shop|company|dukaa?n|karobar)(?: mein)?';
const PUT_IN = '(?:dal[ae]y?|daal[ae]y?|lagay[ae]|lagaa?ya)';
/**
 * The word "capital" is required here. Without it, "deposited 5000" doesn't say whose money it
 * was.
 */
const AS_CAPITAL =
  '(?: (?:cash|in|of|as|my|own))* capital(?: (?:in|into|to|by|the|my|our|cash|bank|till|account|business|shop|company))*';

/**
 * Anchored at both ends, so one unexpected word makes a shape fail. A new shape with alternatives
 * at its top level needs a group around them, or the anchors would hold for the outer ones alone.
 */
const SHAPES: readonly (readonly [isTaken: boolean, shape: RegExp])[] = [
  [true, `${OWNER}(?:took|taken|take|withdrew|withdraw|drew) ${MONEY}${SOURCE} ${OWN_USE}`],
  [true, `${OWNER}${OWN_USE}${SOURCE} ${MONEY}${SOURCE} (?:liy[ae]|nikal[ae]y?|nikalway[ae]|diy[ae])`],
  [true, `(?:paid|spent) ${MONEY}${SOURCE} (?:for|on) ${PRIVATE}${SOURCE}`],
  [true, `(?:paid )?${PRIVATE} ${MONEY}${SOURCE}(?: (?:diy[ae]|di|paid|liy[ae]|nikal[ae]y?|kharch|kiy[ae]|lag[ae]))*`],
  [
    true,
    `(?:(?:cash|bank|galla|galle|dukaa?n) (?:se|mein) )?${MONEY} ghar (?:bhej[ae]|diy[ae]|liy[ae]|uthaya|(?:ka )?kharcha?)`,
  ],
  [true, `ghar (?:uthaya|bhej[ae]) ${MONEY}`],
  [true, `(?:owner(?:'s)? )?drawings?(?: of)? ${MONEY}${SOURCE}`],
  [true, `(?:the )?owner (?:took|withdrew|drew) ${MONEY}${SOURCE}`],
  [false, `${OWNER}(?:invested|introduced) ${MONEY}${SOURCE}(?: (?:as )?capital)?(?: ${BUSINESS})?`],
  [false, `${OWNER}put ${MONEY}(?: of)? my own money in(?: ?to)?(?: ${BUSINESS})?`],
  [false, `${OWNER}put(?: in)? ${MONEY}${SOURCE} ${BUSINESS}(?:'s)?(?: bank)?(?: account)?`],
  [false, `${OWNER}${BUSINESS} ${MONEY}${SOURCE} ${PUT_IN}`],
  [false, `${OWNER}${MONEY}${SOURCE} ${BUSINESS} ${PUT_IN}`],
  [false, `${OWNER}(?:put|brought|added|injected|contributed|deposited)(?: in)? ${MONEY}${AS_CAPITAL}`],
  [false, `(?:the )?owner (?:gave|paid)(?: in)? ${MONEY}${AS_CAPITAL}`],
  [false, `(?:the )?owner (?:put|brought|gave)(?: in)? ${MONEY}${SOURCE}(?: in| ${BUSINESS})?`],
  [false, `(?:owner(?:'s)? )?capital (?:introduced |invested )?(?:of )?${MONEY}${SOURCE}`],
].map(([isTaken, shape]) => [isTaken as boolean, new RegExp(`^${shape}(?: hain)*$`)]);

export interface OwnerMoney {
  /** True for money out of the business, false for money into it. */
  readonly isTaken: boolean;
  /**
   * Stays text, without commas and with its decimals as written: "5,000.50" becomes "5000.50",
   * with no rounding.
   */
  readonly amount: string;
  readonly method: 'bank' | 'cash';
}

/** Money that the owner takes for the family, or brings into the business: neither a cost nor somebody's payment. */
export function ownerMoney(text: string): OwnerMoney | null {
  for (const [isTaken, shape] of SHAPES) {
    const { amount } = shape.exec(text)?.groups ?? {};
    // "Bank" counts wherever it stands, also as the place the money goes to: "put 5000 in business
    // bank" gives bank. Without the word it is cash.
    if (amount) return { isTaken, amount: amount.replaceAll(',', ''), method: /\bbank\b/.test(text) ? 'bank' : 'cash' };
  }
  return null;
}

export function readOwner({ text }: Sentence): Command | null {
  const found = ownerMoney(text);
  if (!found) return null;
  const { isTaken, amount: total, method } = found;
  const money = { ...blankCommandLine(), account_name: method };
  const owner = { ...blankCommandLine(), account_name: isTaken ? DRAWINGS : 'capital' };
  // Money taken debits drawings and credits cash or bank; money brought in debits cash or bank and
  // credits capital. "Took 5000 from bank for home" becomes drawings 5000 against bank 5000.
  const [debit, credit] = isTaken ? [owner, money] : [money, owner];
  // Both lines get the same total, which keeps the entry balanced.
  const lines = [
    { ...debit, debit: total },
    { ...credit, credit: total },
  ];
  return { ...blankCommand('journal.create'), total, lines };
}
