import type { PageTargets } from '../shared/events.ts';
import { shellLocked } from './document-delivery.ts';
import { issueDocument } from './papers/issue-document.ts';
import { isComplete, printDisplayedStatement } from './papers/print-statement.ts';
import { reviewedDocumentIdentity } from './papers/reviewed-letterhead.ts';
import { authorizeReportAction, reportSources } from './report-document-access.ts';

export { reviewedDocumentIdentity };

export interface ReportPrint {
  /** The figures that are shown; nothing while they are still read. */
  ready: unknown;
  isCurrent?: () => boolean;
  getSettings: () => Promise<unknown>;
  offline?: boolean;
  root?: PageTargets;
  /** The server reads behind the report, or the name under which they are known. */
  reportPaths?: readonly string[];
  reportSource?: string;
  print?: () => void;
}

/** Prints a report as it is shown, under the letterhead of the business as it is now. */
export async function printReviewedReport(view: HTMLElement, options: ReportPrint): Promise<void> {
  const { ready, isCurrent = () => true, getSettings, offline = false, root, reportSource, print } = options;
  const isShown = () => view.isConnected && isCurrent() && !shellLocked();
  const verify = () => {
    if (!ready || !isShown()) throw new Error('The report has changed; review it again before printing.');
    return true;
  };
  verify();
  if (!isComplete(view)) throw new Error('Wait for a complete statement before printing.');
  const paths = options.reportPaths ?? (reportSource ? reportSources(reportSource) : []);

  await issueDocument({
    as: 'print',
    async authorize(actions) {
      if (paths.length === 0) return verify;
      const access = { isCurrent: isShown, offline, ...(root && { root }) };
      const check = await authorizeReportAction(paths, actions, access);
      return () => {
        verify();
        check();
      };
    },
    prepare: () => reviewedDocumentIdentity({ isCurrent: verify, getSettings, offline }),
    issue: ({ identity, note }) =>
      printDisplayedStatement(view, { ready, identity, identityNote: note, ...(print && { print }) }),
  });
}
