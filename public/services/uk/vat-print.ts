import { element } from '../../core/element.ts';
import { fmt } from '../../core/fmt.ts';
import { pageMoney } from '../../shared/money.ts';
import { bindReviewedDocumentActions, reviewedDocumentActions } from '../merchant-document-actions.ts';
import type { UKVATWorking } from './vat-answers.ts';
import type { VatView } from './vat-view.ts';

export interface ShownWorking {
  readonly period: { readonly from: string; readonly to: string };
  readonly digest: string;
  /** Reads it anew. */
  latest(): Promise<UKVATWorking>;
  /** What each box holds, by its name in the working. */
  readonly boxes: readonly { readonly name: string; readonly number: number; readonly label: string }[];
  /** How far it has come: it may have been reviewed since it was drawn. */
  stateOf(working: UKVATWorking): string;
}

export const CHANGED = 'The working has changed since it was prepared. Prepare it again and review the new figures.';

/** The buttons that print the nine boxes or keep them as a PDF, for whoever types them into the return. */
export function workingPapers(view: VatView, { period, digest, latest, boxes, stateOf }: ShownWorking): HTMLElement {
  const host = element('div', {});
  host.innerHTML = reviewedDocumentActions('Print VAT working');
  bindReviewedDocumentActions(host, {
    isCurrent: view.active,
    getSettings: () => view.get('/settings'),
    getSource: latest,
    getContent(working) {
      const { working_digest, boxes_minor: minor, direction } = working;
      if (working_digest !== digest) throw new Error(CHANGED);
      const amountOf = (name: string) => pageMoney().format(String(minor[name]), 'GBP', period.to);
      return {
        kind: 'report',
        title: 'Nine-box VAT working',
        currency: 'GBP',
        notes: stateOf(working),
        party: [view.profile().registration.identifier, `${fmt.date(period.from)} – ${fmt.date(period.to)}`]
          .filter(Boolean)
          .join(' · '),
        date: period.to,
        columns: ['Box', 'What it holds', 'Amount'],
        columnWidths: [40, 363, 120],
        rows: boxes.map(({ name, number, label }) => [
          String(number),
          name === 'box5' ? `${label} ${direction ?? ''}` : label,
          amountOf(name),
        ]),
        amountColumns: [2],
        totals: [],
      };
    },
  });
  return host;
}
