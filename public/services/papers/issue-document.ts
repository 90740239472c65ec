import type { DocumentAction } from '../report-document-access.ts';

/**
 * How a document leaves the screen:
 *
 * ```ts
 * await issueDocument({
 *   as: 'file',
 *   authorize: (actions) => authorizeReportAction(reportSources('tb'), actions, { isCurrent }),
 *   prepare: () => trialBalanceRows(shown),
 *   issue: (rows) => downloadCSV(name, rows),
 * });
 * ```
 *
 * How the papers look: `sale-print.ts` with `styles/sale-print.css` prints a sale, `sale-pdf.ts` draws its PDF, and
 * `thermal-receipt.ts` prints the receipt of the shell's till. `accounting-pdf.ts` draws all other papers with
 * the same blocks, and `print-statement.ts` prints them. What a report shows on the screen is printed as it stands there, by
 * `reviewed-report-print.ts`. The name and the logo above them all come from `letterhead.ts`. A paper's words are said in the
 * person's language while it is built, so that its print, its PDF and the screen agree.
 */
export interface DocumentIssue<Prepared, Result> {
  as: keyof typeof NEEDED;
  /** Asks for the rights, and gives the check that still everything holds. */
  authorize(actions: readonly DocumentAction[]): Promise<() => void>;
  /** Reads and renders. */
  prepare(): Prepared | Promise<Prepared>;
  /** Prints it, saves it or hands it on. */
  issue(prepared: Prepared): Result | Promise<Result>;
}

/** Whoever prints can also keep a PDF. */
const NEEDED = { print: ['print', 'export'], file: ['export'] } as const;

/**
 * Asks for the right, prepares the document and checks once more right before it goes: the figures, the person or the
 * rights may have changed meanwhile. Then it fails, and nothing has left.
 */
export async function issueDocument<Prepared, Result>({
  as,
  authorize,
  prepare,
  issue,
}: DocumentIssue<Prepared, Result>): Promise<Result> {
  const check = await authorize(NEEDED[as]);
  check();
  const prepared = await prepare();
  check();
  return issue(prepared);
}
