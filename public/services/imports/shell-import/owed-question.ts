import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, type Phrase } from '../../../core/phrases.ts';
import type { Side } from '../../../shared/ledger-sides.ts';
import { type CsvRow, csvTable } from '../../files/shell-csv.ts';
import { markedAmount } from '../owed-sides.ts';
import { LISTS, type PartyList } from './parties.ts';

const PEOPLE = ['customers', 'suppliers'] as const satisfies readonly PartyList[];

/** Those people whose balances mean the other side than they seem to, by what the person said. */
export type OtherSides = readonly PartyList[];

interface Balance {
  readonly row: CsvRow;
  readonly amount: string;
  readonly side: Side | undefined;
}

/**
 * Asks who owes whom where a list doesn't tell: some programs write a debt with a minus, others what was paid ahead. Where both
 * Dr and Cr stand behind the amounts, they tell.
 */
export function owedQuestions(kind: string, rows: readonly (readonly string[])[]): string {
  const balances = csvTable(rows).rows.flatMap((row): Balance[] => {
    const { amount: written, side } = markedAmount(row.figure('opening_balance'));
    const amount = written.replace(/\s*\/[-=]$/, '');
    return /[1-9]/.test(amount) ? [{ row, amount, side }] : [];
  });
  const isTold = ['debit', 'credit'].every((one) => balances.some(({ side }) => side === one));
  if (isTold) return '';
  const questions = PEOPLE.map((list) => {
    // A list of opening balances has both.
    const isOf = ({ row }: Balance) =>
      kind === list || (kind === 'opening' && `${row.cell('type').toLowerCase()}s` === list);
    return owedQuestion(list, balances.filter(isOf));
  });
  return questions.join('');
}

export const otherSidesIn = (form: HTMLElement): OtherSides =>
  PEOPLE.filter((list) => form.querySelector(`[name="owed-${list}"][value="other"]:checked`));

function owedQuestion(list: PartyList, balances: readonly Balance[]): string {
  const isUsual = ({ amount, side }: Balance) => (side ? side === LISTS[list].usual : !/[-–−(]/.test(amount));
  const unusual = balances.find((each) => !isUsual(each));
  const other = balances.find(isUsual);
  if (!unusual) return '';
  const choice = (isOther: boolean) => {
    const said = [unusual, ...(other ? [other] : [])].map((each) => {
      const isOwedToUs = (list === 'customers') === (isUsual(each) !== isOther);
      return html`<span>${inMarkup(whoOwes(each, isOwedToUs))}</span>`;
    });
    return html`<label class="check">
      <input type="radio" name="owed-${list}" value="${isOther ? 'other' : 'usual'}" required>
      <span>${safeHtml(said.join('<br>'))}</span>
    </label>`;
  };
  return html`<fieldset class="dialog">
    <legend>${inMarkup('Who owes whom in this list?')}</legend>
    ${safeHtml(choice(!other))} ${safeHtml(choice(Boolean(other)))}
  </fieldset>`;
}

const whoOwes = ({ row, amount }: Balance, isOwedToUs: boolean): Phrase => [
  isOwedToUs ? '{name} owes you {amount}' : 'You owe {name} {amount}',
  { name: row.cell('name'), amount: amount.replace(/[-–−()]/g, '') },
];
