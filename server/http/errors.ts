import type { FastifyReply, FastifyRequest } from 'fastify';
import { CodedError } from '../../packages/shared/coded-error.ts';
import { UnknownCurrencyError } from '../../packages/shared/currency.ts';
import type { Phrase } from '../../public/shared/fill-message.ts';
import { plainly } from '../../public/shared/reason-of.ts';
import { NO_TAX_RULE } from '../../public/shared/unchecked-rate.ts';
import { BEING_WRITTEN, faultyBook, isPutOff, Refusal, TOO_LARGE } from './refusal.ts';

/** Every failure leaves as `{error, code}`: a sentence and a word, never a stack trace or a statement. */
export function answerError(error: unknown, request: FastifyRequest, answer: FastifyReply): void {
  const refusal = refusalOf(error);
  const hasFailed = refusal.status >= 500 && !isPutOff(error);
  if (hasFailed) console.error(`${request.method} ${request.url.split('?')[0]} failed:`, error);
  const wait = refusal.details.retry_after;
  if (wait !== undefined) answer.header('retry-after', String(wait));
  answer.code(refusal.status).send({ ...refusal.details, error: refusal.message, code: refusal.code });
}

/** Doesn't say that nothing was saved: an earlier sending of the same may have been. The page knows that, and says it. */
const FULL = new Refusal(503, 'STORAGE_FULL', "The server's disk is full. Free some space there, then try again.");

const BOOK_FULL = new Refusal(
  503,
  'BOOK_FULL',
  'The books of this business have become as large as this server allows. You can still read them, export them and make a backup. Ask whoever runs the server for more room.',
);
const MEMORY_FULL = new Refusal(
  503,
  'MEMORY_FULL',
  'This needs more memory than the server has at this moment. Ask for less at once, or try again in a minute.',
);

const DAMAGED = faultyBook('BOOK_DAMAGED', 'is damaged');

/** Whether SQLite came upon something in a file that can't be right. */
export const isDamage = (error: unknown): boolean =>
  /^SQLITE_(CORRUPT|NOTADB)/.test(String((error as { code?: string }).code));

/** What the web framework, SQLite and the system say by code, in our words. */
const KNOWN: Readonly<Record<string, Refusal>> = {
  FST_ERR_CTP_BODY_TOO_LARGE: TOO_LARGE,
  FST_ERR_CTP_INVALID_MEDIA_TYPE: new Refusal(415, 'UNSUPPORTED_CONTENT', 'This server reads JSON only.'),
  SQLITE_BUSY: BEING_WRITTEN,
  SQLITE_FULL: FULL,
  BOOK_FULL,
  SQLITE_NOMEM: MEMORY_FULL,
  // From the system, for files other than SQLite's.
  ENOSPC: FULL,
  EDQUOT: FULL,
  SQLITE_CONSTRAINT_PRIMARYKEY: new Refusal(409, 'RECORD_EXISTS', 'This record is there already.'),
  SQLITE_CONSTRAINT_UNIQUE: new Refusal(409, 'RECORD_EXISTS', 'Another record has this code or number already.'),
};

/** Failures of the disk, after which nothing that was written in the same transaction can be relied on. */
const DISK_FAILURE = /^SQLITE_(IOERR|READONLY|CANTOPEN)/;

export const OTHER_TAX_RATE =
  'This is not the tax rate in force on that day. Correct it. The owner sets up another rate under Settings → Accounting & Taxes.';

export const NO_TAX_RULES =
  'No tax rules are set up for this date yet. The owner sets them up under Settings → Accounting & Taxes.';

/** The engine speaks to somebody at a device, who has to go online or to synchronize; here that has happened. */
const SAID_ONLINE: Readonly<Record<string, string>> = {
  OFFLINE_FX_UNSUPPORTED: 'The books of this business are kept in another currency.',
  OFFLINE_SERVICE_DATA_UNAVAILABLE: 'One of the services is not in the list of this business.',
  OFFLINE_SERVICE_REVENUE_UNAVAILABLE: 'Choose an income account in use for each service.',
  OFFLINE_TAX_CLASSIFICATION_UNSUPPORTED: 'Sales are not taxed under this code.',
  OFFLINE_TAX_REVIEW_REQUIRED: NO_TAX_RULES,
  TAX_RATE_MISMATCH: OTHER_TAX_RATE,
  TAX_RULE_MISMATCH: OTHER_TAX_RATE,
};

/** Somebody has given another code to an account to which the system posts by itself. */
const NO_ACCOUNT =
  'Account {code} is missing from the chart of accounts. Add it there, or give the account that had this code its code back.';

const SHORTAGE = /^Not enough stock of (.*): need ([\d.]+), this device shows (-?[\d.]+)$/s;

const MISSING_RULE = /unique reviewed (\S+) tax rule/;
const MISSING_ACCOUNT = /^Account (\S+) is not in the local chart/;

export function saidOnline({ code, message }: CodedError): Phrase {
  const [, taxCode] = MISSING_RULE.exec(message) ?? [];
  if (taxCode) return [NO_TAX_RULE, { code: taxCode }];
  const [, account] = MISSING_ACCOUNT.exec(message) ?? [];
  if (account) return [NO_ACCOUNT, { code: account }];
  const [, name, need, left] = SHORTAGE.exec(message) ?? [];
  if (!name) return SAID_ONLINE[code] ?? plainly(message);
  const counts = { need: String(Number(need)), left: String(Math.max(0, Number(left))) };
  return ['There is not enough of {name} at this location. Needed: {need}, left: {left}.', { name, ...counts }];
}

/** The refusal that a failure amounts to; with a status of 500 and more, the fault is the server's. */
export function refusalOf(error: unknown): Refusal {
  if (error instanceof Refusal) return error;
  if (error instanceof UnknownCurrencyError) {
    return new Refusal(422, 'CURRENCY_UNKNOWN', 'There is no such currency.');
  }
  if (error instanceof CodedError) return new Refusal(422, error.code, saidOnline(error));
  const { code, statusCode, message } = error as { code?: string; statusCode?: number; message: string };
  // A record stands where text or a number belongs, and has a member that keeps it from being read as either.
  if (error instanceof TypeError && message === 'Cannot convert object to primitive value') {
    return new Refusal(422, 'CONTENT_UNREADABLE', 'A value in this request cannot be read.');
  }
  // The triggers of the book state their refusal as a sentence for people.
  if (code === 'SQLITE_CONSTRAINT_TRIGGER') return new Refusal(422, 'BOOK_REFUSED', message);
  if (isDamage(error)) return DAMAGED;
  const known = code === undefined ? undefined : KNOWN[code];
  if (known) return known;
  if (code !== undefined && DISK_FAILURE.test(code)) {
    const sentence = "The server can't read or write its files. Check its disk and its data folder.";
    return new Refusal(503, 'STORAGE_FAILED', sentence);
  }
  if (code?.startsWith('SQLITE_CONSTRAINT')) {
    return new Refusal(422, 'RECORD_INCOMPLETE', 'This record lacks something that it needs.');
  }
  if (statusCode !== undefined && statusCode >= 400 && statusCode < 500) {
    return new Refusal(statusCode, 'UNREADABLE_REQUEST', 'The server could not read this request.');
  }
  return new Refusal(500, 'SERVER_ERROR', 'The server could not complete the request.');
}
