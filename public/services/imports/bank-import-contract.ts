import { isDigits, isSignedDigits } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import {
  type Fields,
  isCurrencyCode,
  isDigest,
  isFilledText,
  isList,
  isPresent,
  isText,
  must,
  refuse,
} from '../answers/answer-reading.ts';

// A bank statement is stored in two steps. A dry run shows what the server reads in it; then the very same request goes out
// again, bound to what the person saw, and the server refuses it when anything differs.

/** What the columns of a statement can be. */
export type BankColumn = 'date' | 'amount' | 'debit' | 'credit' | 'description' | 'reference' | 'transaction_id';

/** Whole minor units, exactly. */
type MinorUnits = string | number | bigint;
type Count = string | number;

/** What stands on the paper statement, as far as the person typed it. */
export interface StatementControls {
  expectedRows?: Count | null | undefined;
  expectedNet?: MinorUnits | null | undefined;
}

export interface ImportOptions extends StatementControls {
  bankAccountId: string;
  /** The bytes of the chosen file as Base64. Without one, the pasted text counts. */
  file?: string | null | undefined;
  text?: string | undefined;
  encoding?: string | undefined;
  dateFormat?: string | undefined;
  decimalSeparator?: string | undefined;
  /** The headings of the columns, where the server shall not find them by itself. */
  mapping?: Partial<Record<BankColumn, string>> | undefined;
  /** Left out where the person gave none: empty text is no balance. */
  openingMinor?: MinorUnits | undefined;
  closingMinor?: MinorUnits | undefined;
  dryRun: boolean;
}

/** The request as it is sent. */
export type ImportBody = Readonly<Record<string, unknown>>;

const COUNTS = ['source_row_count', 'valid_row_count', 'new_line_count', 'provider_repeat_count'] as const;
const NETS = ['source_net_minor', 'inflow_minor', 'outflow_minor', 'new_net_minor'] as const;
const LISTS = ['headers', 'errors', 'possible_duplicates', 'preview'] as const;

/** The figures that go back with the request, so that it stores what the person saw or nothing. */
export const PREVIEW_TOTALS = [...COUNTS, ...NETS] as const;

export type PreviewTotals = Readonly<
  Record<(typeof COUNTS)[number], Count> & Record<(typeof NETS)[number], MinorUnits>
>;

export type BankPreview = Fields &
  PreviewTotals &
  Readonly<Record<(typeof LISTS)[number], unknown[]>> & {
    readonly preview_token: string;
    readonly currency: string;
    readonly error_count: Count;
  };

/** A dry run that the person has seen. */
export interface KeptPreview {
  /** The request as sent, without its `dry_run`. */
  readonly body: ImportBody;
  readonly token: string;
  readonly totals: PreviewTotals;
}

export function importBody(options: ImportOptions): ImportBody {
  const { file, text = '', mapping = {}, openingMinor, closingMinor, dryRun } = options;
  const columns = Object.entries(mapping).filter(([, heading]) => heading);
  return {
    bank_account_id: options.bankAccountId,
    date_format: options.dateFormat || 'YYYY-MM-DD',
    decimal_separator: options.decimalSeparator || '.',
    dry_run: dryRun,
    ...(file ? { content_base64: file, encoding: options.encoding || 'utf-8' } : { content: text }),
    ...(columns.length > 0 && { mapping: Object.fromEntries(columns) }),
    ...(isPresent(openingMinor) && { opening_balance_minor: balanceText(openingMinor) }),
    ...(isPresent(closingMinor) && { closing_balance_minor: balanceText(closingMinor) }),
    ...(!dryRun && controlsOf(options)),
  };
}

/** The request of the dry run once more, now to be stored. Nothing of it is read from the form again. */
export function commitBody(previewed: KeptPreview | null | undefined, controls: StatementControls = {}): ImportBody {
  if (!previewed?.body || !isDigest(previewed.token)) refuse('Preview the statement before importing it.');
  const { body, token, totals } = previewed;
  return { ...body, dry_run: false, preview_token: token, preview_totals: { ...totals }, ...controlsOf(controls) };
}

/** The answer to a dry run, if the import can be bound to it. */
export function validateBankPreview(answer: unknown): BankPreview {
  if (!isRecord(answer)) refuse('The statement preview is unavailable');
  if (answer.dry_run !== true || !isDigest(answer.preview_token)) {
    refuse('The server did not return a usable preview');
  }
  must(isCurrencyCode, 'The statement currency is unavailable')(answer.currency);
  const [rows = 0, valid = 0, stored = 0] = [...COUNTS, 'error_count'].map((name) => wholeCount(answer[name]));
  for (const name of NETS) exactMinorText(answer[name]);
  for (const name of LISTS) must(isList, `The preview is missing ${name}`)(answer[name]);
  if (valid > rows || stored > valid) refuse('The preview row counts disagree');
  return answer as BankPreview;
}

/** True only when the server confirms that it stored what the dry run showed. Otherwise nobody knows. */
export function importSucceeded(answer: unknown, previewed: KeptPreview): boolean {
  if (!isRecord(answer) || answer.dry_run === true || !isFilledText(answer.statement_id)) return false;
  const { new_line_count, new_net_minor } = previewed.totals;
  const { line_count, stored_net_minor } = answer;
  return (
    Number.isSafeInteger(line_count) &&
    line_count === Number(new_line_count) &&
    isMinorUnits(stored_net_minor) &&
    isMinorUnits(new_net_minor) &&
    BigInt(stored_net_minor) === BigInt(new_net_minor)
  );
}

/** Whole minor units as text, for a request. */
export function exactMinorText(value: unknown): string {
  return String(must(isMinorUnits, 'Net movement requires exact whole minor units')(value));
}

const balanceText = (value: unknown) =>
  String(must(isMinorUnits, 'Write both balances with their decimals, such as 1234.56')(value));

const isMinorUnits = (value: unknown): value is MinorUnits =>
  isSignedDigits(value) || typeof value === 'bigint' || Number.isSafeInteger(value);

const controlsOf = ({ expectedRows, expectedNet }: StatementControls): ImportBody => ({
  ...(isTyped(expectedRows) && { expected_row_count: wholeCount(expectedRows) }),
  ...(isTyped(expectedNet) && { expected_net_minor: exactMinorText(expectedNet) }),
});

const isTyped = (value: unknown) => isPresent(value) && value !== '';

function wholeCount(value: unknown): number {
  if (!isText(value) && !Number.isSafeInteger(value)) refuse('Row count requires a whole number');
  const count = Number(value);
  if (isDigits(String(value)) && Number.isSafeInteger(count)) return count;
  return refuse('Row count requires a safe non-negative whole number');
}
