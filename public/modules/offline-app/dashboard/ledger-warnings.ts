/*
 * Compares the server's ledger summary with itself and with the figures of this device, and writes
 * the disagreements as notes. ledgerWarnings gathers them: first what the summary says against
 * itself, then, if there are device figures, one comparison for each row of COMPARED.
 * warningsMarkup afterwards merges warnings of the same group into one note. The order of
 * gathering matters, because the first warning of a group gives the note its heading.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say } from '../../../core/phrases.ts';
import { type LedgerSummary, ledgerSummary } from '../../../services/ledger-summary-contract.ts';

/** What this device's book says that was earned and spent in all; exact text. The cost of sales is no part of the expenses. */
export interface DeviceFigures {
  readonly revenue: string;
  readonly cogs: string;
  readonly gross: string;
  readonly expenses: string;
}

/** Two books disagree, or one of them with itself. Warnings of one cause share a group, and are shown as one. */
export interface LedgerWarning {
  readonly group: 'documents' | 'balance' | 'toupload' | 'todownload';
  readonly level: 'warn' | 'bad';
  readonly head: string;
  readonly text: Phrase;
}

/**
 * Each row holds the name for the reader, the key in the device's figures and the key in the
 * summary. The literal types let the compiler check both keys.
 */
const COMPARED = [
  ['revenue', 'revenue', 'revenue'],
  ['gross profit', 'gross', 'gross_profit'],
  ['expenses', 'expenses', 'expenses'],
] as const;

export function ledgerWarnings(summary: LedgerSummary, device: DeviceFigures | undefined): LedgerWarning[] {
  const { currency, reconciliation } = summary;
  const format = (text: string) => ledgerSummary.format(text, currency);
  const warnings: LedgerWarning[] = [];
  // Tests for false itself, so a summary that leaves the field out raises no warning.
  if (reconciliation.available === false) {
    const text = reconciliation.reason || 'The server could not compare the documents with the ledger.';
    warnings.push({ group: 'documents', level: 'warn', head: 'Document comparison is unavailable.', text });
  }
  if (!summary.balanced) {
    const text: Phrase = [
      'Debits and credits differ by {drift}. This is a fault of Zarlen, not yours: please tell who looks after it.',
      { drift: format(summary.drift) },
    ];
    warnings.push({ group: 'balance', level: 'bad', head: 'The ledger does not balance.', text });
  }
  // Every differing figure gives a warning of its own with the same heading, and they end up as
  // paragraphs of a single note.
  for (const { figure, ledger, documents, difference } of reconciliation.differences) {
    const amounts = { ledger: format(ledger), documents: format(documents), difference: format(difference) };
    const text: Phrase = [
      '{figure}: {ledger} in the books, {documents} on bills, {difference} apart. That happens when something was entered in the journal instead of as a sale, bill or expense.',
      { figure: say(figure), ...amounts },
    ];
    const head = 'Some figures have no bills behind them.';
    warnings.push({ group: 'documents', level: 'warn', head, text });
  }
  return [...warnings, ...(device ? COMPARED.flatMap((figure) => compare(figure, device, summary)) : [])];
}

/** The direction decides what helps: a device that is ahead has something to send, a ledger that is ahead has more to give. */
function compare(
  [figure, own, posted]: (typeof COMPARED)[number],
  device: DeviceFigures,
  summary: LedgerSummary,
): LedgerWarning[] {
  const { currency } = summary;
  const name = say(figure);
  let here: bigint;
  let there: bigint;
  // Amounts arrive as text, and one that can't be parsed must not stop the other comparisons. The
  // warning then shows both texts as they came, since they can't be formatted.
  try {
    here = ledgerSummary.minor(device[own], currency);
    there = ledgerSummary.minor(summary[posted], currency);
  } catch {
    const head = `The ${figure} figure could not be compared with the ledger.`;
    const text: Phrase = [
      '{name}: this device {device}, the ledger {ledger}.',
      { name, device: String(device[own]), ledger: String(summary[posted]) },
    ];
    return [{ group: 'todownload', level: 'warn', head, text }];
  }
  // Whole minor units are compared exactly, so a difference of a single unit is already reported.
  if (here === there) return [];
  const format = (minor: bigint) => ledgerSummary.formatMinor(minor, currency);
  // With 12000 here and 11500 there, the device is ahead by 500 and the advice is to upload. The
  // other way round the difference is still shown as 500, and the advice is to wait for the
  // download.
  const isAhead = here > there;
  const text: Phrase = [
    '{name}: this device {device}, the ledger {ledger} (a difference of {difference}).',
    { name, device: format(here), ledger: format(there), difference: format(isAhead ? here - there : there - here) },
  ];
  const head = isAhead
    ? 'This device is ahead of the ledger — upload to bring it level.'
    : 'The ledger is ahead of this device — the next download brings it level.';
  return [{ group: isAhead ? 'toupload' : 'todownload', level: 'warn', head, text }];
}

/** One entry a cause, in the order in which they were found. */
export function warningsMarkup(warnings: readonly LedgerWarning[]): string[] {
  // A Map keeps the order in which its keys were first set, and so the order of the notes.
  const groups = new Map<string, LedgerWarning[]>();
  for (const warning of warnings) groups.set(warning.group, [...(groups.get(warning.group) ?? []), warning]);
  return [...groups.values()].map((group) => {
    const head = inMarkup(group[0]?.head ?? '');
    const lines = safeHtml(group.map(({ text }) => html`<p>${inMarkup(text)}</p>`).join(''));
    // One bad warning turns the whole group into an open alert; otherwise the texts stay folded
    // beneath the heading.
    return group.some(({ level }) => level === 'bad')
      ? html`<div class="note ledbad" role="alert"><b>${head}</b>${lines}</div>`
      : html`<details class="note ledger-warning"><summary>${head} <span class="link">${inMarkup('Details')}</span></summary>${lines}</details>`;
  });
}
