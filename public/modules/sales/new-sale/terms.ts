import { part as partOf } from '../../../core/part.ts';
import { saleTaxPercent } from '../../../services/pos-cart-values.ts';
import { taxLocationOn } from '../../../services/tax-review-policy.ts';
import type { OpenTicket, TaxRules } from '../../pos/ticket.ts';

/** How the sale is taxed, and its notes: what an invoice has beyond a sale at the till. */
export interface SaleTerms {
  read(): Pick<OpenTicket, 'treatment' | 'percent' | 'notes'>;
  /** With `isStated`, somebody has named the rate: then it is compared with the rules, and not replaced by theirs. */
  show(ticket: OpenTicket, isStated: boolean): void;
  /** Takes the classification and the rate from the rules of the day, where nobody has chosen them. */
  followRules(rules: TaxRules | undefined, day: string): void;
  clear(): void;
}

const TAXED: readonly string[] = ['auto', 'standard'];
/** What the registration of the day decides, as long as nobody has chosen. */
const FOLLOWING: readonly string[] = ['auto', 'not_registered'];

export function bindTerms(root: HTMLElement): SaleTerms {
  const treatment = partOf<HTMLSelectElement>(root, '#saleTreatment');
  const percent = partOf<HTMLInputElement>(root, '#saleTax');
  const notes = partOf<HTMLTextAreaElement>(root, '#saleNotes');
  const isChosen = { treatment: false, percent: false };
  percent.addEventListener('input', () => {
    isChosen.percent = true;
  });
  treatment.addEventListener('input', () => {
    isChosen.treatment = true;
    isChosen.percent = false;
  });

  return {
    read: () => ({ treatment: treatment.value, percent: percent.value.trim(), notes: notes.value.trim() }),
    show(ticket, isStated) {
      if (ticket.treatment) treatment.value = ticket.treatment;
      isChosen.treatment = !FOLLOWING.includes(treatment.value);
      if (isStated && ticket.percent !== undefined) {
        percent.value = ticket.percent;
        isChosen.percent = true;
      }
      notes.value = ticket.notes;
    },
    followRules(rules, day) {
      if (!rules) return;
      if (!isChosen.treatment) {
        const registration = taxLocationOn(rules.locations, day)?.registration_status;
        treatment.value = registration === 'not_registered' ? 'not_registered' : 'auto';
      }
      if (!isChosen.percent) percent.value = TAXED.includes(treatment.value) ? standardRate(rules, day) : '0';
    },
    clear() {
      notes.value = '';
    },
  };
}

/** Empty where the day has no rate of its own: the refusal tells what is missing. */
function standardRate({ rates }: TaxRules, day: string): string {
  try {
    return saleTaxPercent(rates, day);
  } catch {
    return '';
  }
}
