import { part as partOf } from '../../../core/part.ts';
import type { Phrase } from '../../../core/phrases.ts';
import { fiscalToday } from '../../../services/fiscal-date.ts';
import { saleTaxPercent } from '../../../services/pos-cart-values.ts';
import { isUntaxed, taxLocationOn } from '../../../services/tax-review-policy.ts';
import type { OpenTicket, TaxRules } from '../../pos/ticket.ts';

/** How the sale is taxed, and its notes: what an invoice has beyond a sale at the till. */
export interface SaleTerms {
  read(): Pick<OpenTicket, 'treatment' | 'percent' | 'notes'>;
  /** With `isStated`, somebody has named the rate: then it is compared with the rules, and not replaced by theirs. */
  show(ticket: OpenTicket, isStated: boolean): void;
  /** Takes the classification and the rate from the rules of the day, where nobody has chosen them. */
  followRules(rules: TaxRules | undefined, day: string): void;
  clear(): void;
  /** Goes by the rules again, whatever was chosen. */
  forget(): void;
  /** What these invoices have that others don't: it stays from one to the next, and may be out of sight. */
  unusual(rules: TaxRules | undefined, day: string): Phrase[];
}

const TAXED: readonly string[] = ['auto', 'standard'];
/** What the registration of the day decides, as long as nobody has chosen. */
const FOLLOWING: readonly string[] = ['auto', 'not_registered'];

const SHORT: Readonly<Partial<Record<string, string>>> = {
  auto: 'Use saved product tax classes',
  standard: 'Taxable / standard',
  zero: 'Zero-rated',
  exempt: 'Exempt',
  outside_scope: 'Outside scope',
  not_registered: 'No tax charged',
};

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

  const rateOf = (rules: TaxRules, day: string) => (TAXED.includes(treatment.value) ? standardRate(rules, day) : '0');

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
        treatment.value = usualTreatment(rules, day);
      }
      if (!isChosen.percent) percent.value = rateOf(rules, day);
    },
    clear() {
      notes.value = '';
    },
    forget() {
      treatment.value = 'auto';
      Object.assign(isChosen, { treatment: false, percent: false });
    },
    unusual(rules, day) {
      const told: Phrase[] = [];
      if (day && day !== fiscalToday()) told.push(['Invoice date: {date}', { date: day }]);
      const isOther = isChosen.treatment && treatment.value !== (rules ? usualTreatment(rules, day) : 'auto');
      if (isOther) told.push(SHORT[treatment.value] ?? treatment.value);
      const isOtherRate = isChosen.percent && rules && Number(percent.value) !== Number(rateOf(rules, day));
      if (isOtherRate) told.push(['Tax {percent}%', { percent: percent.value }]);
      return told;
    },
  };
}

function usualTreatment({ locations }: TaxRules, day: string): string {
  return isUntaxed(taxLocationOn(locations, day)) ? 'not_registered' : 'auto';
}

/** Empty where the day has no rate of its own: the refusal tells what is missing. */
function standardRate({ rates }: TaxRules, day: string): string {
  try {
    return saleTaxPercent(rates, day);
  } catch {
    return '';
  }
}
