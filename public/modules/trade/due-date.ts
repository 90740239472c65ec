import type { Choice } from '../../components/choices.ts';
import { part } from '../../core/part.ts';
import { addCalendarDays } from '../../services/fiscal-date.ts';

interface DueFields {
  readonly party: string;
  readonly day: string;
  /** How long somebody has with whom nothing was agreed; without it, nothing is proposed then. */
  readonly usualDays?: number;
}

/** Proposes when a new document is due, by what was agreed with whom it names. A date that somebody chose stays. */
export function proposeDueDate(
  form: HTMLElement,
  parties: readonly Choice[],
  { party, day, usualDays }: DueFields,
): void {
  const field = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`);
  const [named, from, due] = [field(party), field(day), field('due_date')];
  let proposed = due.value;

  function follow(): void {
    const agreed = parties.find(({ id }) => id === named.value)?.payment_terms_days ?? usualDays;
    if (due.value !== proposed || !/^[1-9]\d{3}-/.test(from.value)) return;
    proposed = agreed === undefined || agreed === null ? '' : addCalendarDays(from.value, Number(agreed));
    due.value = proposed;
  }

  named.addEventListener('change', follow);
  from.addEventListener('change', follow);
  if (named.value && !due.value) follow();
}
