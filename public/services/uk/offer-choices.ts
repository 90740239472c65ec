import { element } from '../../core/element.ts';
import type { UKChoices } from './fields.ts';

/** Replaces what can be chosen. The value is chosen where it is offered, else the first one. */
export function offerChoices(select: HTMLSelectElement, choices: UKChoices, value = ''): void {
  select.replaceChildren(...choices.map(([key, text]) => element('option', { value: key }, text)));
  select.value = value;
  if (select.selectedIndex < 0) select.selectedIndex = 0;
}
