import type { Choice } from '../../components/choices.ts';
import { part } from '../../core/part.ts';
import { addCalendarDays } from '../../services/fiscal-date.ts';

interface DueFields {
  readonly party: string;
  readonly day: string;
  /** How long somebody has with whom nothing was agreed; without it, nothing is proposed then. */
  readonly usualDays?: number;
  /** The form comes back with what was entered before, as after a reload. */
  readonly isBegun: boolean;
}

/** Proposes when a new document is due, by what was agreed with whom it names. A date that somebody chose stays. */
export function proposeDueDate(
  form: HTMLElement,
  parties: readonly Choice[],
  { party, day, usualDays, isBegun }: DueFields,
): void {
  const field = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`);
  const [named, from, due] = [field(party), field(day), field('due_date')];

  function agreed(): string {
    const days = parties.find(({ id }) => id === named.value)?.payment_terms_days ?? usualDays;
    return days === undefined || days === null ? '' : addCalendarDays(from.value, Number(days));
  }

  const hasDay = () => /^[1-9]\d{3}-/.test(from.value);
  // What stands in a begun form was chosen, unless it is what would be proposed.
  let proposed = isBegun && hasDay() ? agreed() : due.value;

  function follow(): void {
    if (due.value !== proposed || !hasDay()) return;
    proposed = agreed();
    due.value = proposed;
  }

  named.addEventListener('change', follow);
  from.addEventListener('change', follow);
  if (!isBegun && named.value && !due.value) follow();
}
