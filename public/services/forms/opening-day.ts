import { fieldsOf } from '../answers/answer-reading.ts';
import { getFromServer } from '../api.ts';
import { financialDate } from '../financial-summary.ts';

/** Goes on with the day from which somebody enters openings today: a shop that is taken over has many. A day that was chosen stays. */
export async function proposeOpeningDay(field: HTMLInputElement): Promise<void> {
  const before = field.value;
  const { day } = fieldsOf(await getFromServer('/opening-balances/day').catch(() => ({})));
  // The fields of a form that was sent already say what was sent.
  const isLeft = field.value === before && !field.matches(':disabled');
  if (isLeft && typeof day === 'string' && financialDate(day)) field.value = day;
}
