import { featureForPath, REPORT_DOCUMENT_ROUTES, REPORT_DOCUMENT_SOURCES } from '../shared/business-capabilities.ts';
import type { PageTargets } from '../shared/events.ts';
import { documentLease } from './document-delivery.ts';

/** What is done with a report. Whoever prints can also keep a PDF, so a print needs both. */
export type DocumentAction = 'print' | 'export';

export interface ReportAccessOptions {
  root?: PageTargets;
  /** The figures are still those that the person saw. */
  isCurrent?: () => boolean;
  offline?: boolean;
}

const NOT_CONFIGURED = 'This report has no configured document permission.';

/** The server reads from which a report is made. */
export function reportSources(name: string): readonly string[] {
  const sources = Object.hasOwn(REPORT_DOCUMENT_SOURCES, name) ? REPORT_DOCUMENT_SOURCES[name] : undefined;
  if (!sources) throw new Error(NOT_CONFIGURED);
  return sources;
}

/**
 * Asks whether this person may print or export what comes from these reads. Gives a check for the last moment before the
 * document leaves the screen.
 */
export async function authorizeReportAction(
  paths: readonly string[],
  actions: readonly DocumentAction[],
  { root, isCurrent = () => true, offline = false }: ReportAccessOptions = {},
): Promise<() => void> {
  const lease = documentLease(root);
  const access = globalThis.ZarlenBusinessAccess;
  const policy = access?.snapshot();

  function check(): void {
    const isSame = globalThis.ZarlenBusinessAccess === access && access?.snapshot() === policy;
    if (!lease() || !isCurrent() || !isSame) {
      throw new Error('The report or its permissions changed. Review it again.');
    }
  }

  check();
  const isKnown =
    paths.length > 0 && actions.length > 0 && paths.every((path) => REPORT_DOCUMENT_ROUTES.includes(path));
  if (!isKnown) throw new Error(NOT_CONFIGURED);
  if (!access) throw new Error('Business access configuration is unavailable. Reconnect before exporting.');
  const features = [...new Set(paths.map((path) => featureForPath(path) ?? ''))];
  await Promise.all(
    features.flatMap((feature) => actions.map((action) => access.authorize(feature, action, { offline }))),
  );
  check();
  return check;
}
