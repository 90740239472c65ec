import type { PageTargets } from '../../shared/events.ts';
import { documentLease } from '../document-delivery.ts';
import type { ReportPrint } from '../reviewed-report-print.ts';

type Printer = Pick<typeof import('../reviewed-report-print.ts'), 'printReviewedReport'>;

/** Prints what is shown, each view once at a time. What prints it loads with the first. */
export function createDocumentPrint(page: PageTargets, load: () => Promise<Printer>) {
  const printing = new WeakSet<HTMLElement>();
  return {
    /** False where that view is being printed already. */
    async print(view: HTMLElement, options: ReportPrint): Promise<boolean> {
      if (printing.has(view)) return false;
      printing.add(view);
      try {
        const lease = documentLease(page);
        const isCurrent = () => lease() && options.isCurrent?.() !== false;
        if (!isCurrent()) throw new Error('The document has changed; review it again before printing.');
        const { printReviewedReport } = await load();
        await printReviewedReport(view, { ...options, isCurrent, root: page });
        return true;
      } finally {
        printing.delete(view);
      }
    },
  };
}
