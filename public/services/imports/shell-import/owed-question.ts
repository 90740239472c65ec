import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, type Phrase } from '../../../core/phrases.ts';
import { type CsvRow, csvTable } from '../../files/shell-csv.ts';
import { markedAmount } from '../owed-sides.ts';

/**
 * Asks who owes whom where a list doesn't tell: some programs write a debt with a minus, others what was paid ahead. Where both
 * Dr and Cr stand behind the amounts, they tell.
 */
export function owedQuestion(kind: string, rows: readonly (readonly string[])[]): string {
  if (kind !== 'customers' && kind !== 'suppliers') return '';
  const usual = kind === 'customers' ? 'debit' : 'credit';
  const balances = csvTable(rows).rows.flatMap((row) => {
    const { amount: written, side } = markedAmount(row.figure('opening_balance'));
    const amount = written.replace(/\s*\/[-=]$/, '');
    const isUsual = side ? side === usual : !/^\(|[-–−]/.test(amount);
    return /[1-9]/.test(amount) ? [{ row, amount: amount.replace(/[-–−()]/g, ''), side, isUsual }] : [];
  });
  const unusual = balances.find(({ isUsual }) => !isUsual);
  const other = balances.find(({ isUsual }) => isUsual);
  const isTold = ['debit', 'credit'].every((one) => balances.some(({ side }) => side === one));
  if (!unusual || isTold) return '';
  const choice = (isOther: boolean) => {
    const said = [unusual, ...(other ? [other] : [])].map(({ row, amount, isUsual }) => {
      const isOwedToUs = (kind === 'customers') === (isUsual !== isOther);
      return html`<span>${inMarkup(whoOwes(row, amount, isOwedToUs))}</span>`;
    });
    return html`<p><label class="check">
      <input type="radio" name="owed" value="${isOther ? 'other' : 'usual'}" required>
      <span>${safeHtml(said.join('<br>'))}</span>
    </label></p>`;
  };
  return html`<fieldset>
    <legend>${inMarkup('Who owes whom in this list?')}</legend>
    ${safeHtml(choice(!other))} ${safeHtml(choice(Boolean(other)))}
  </fieldset>`;
}

const whoOwes = (row: CsvRow, amount: string, isOwedToUs: boolean): Phrase => [
  isOwedToUs ? '{name} owes you {amount}' : 'You owe {name} {amount}',
  { name: row.cell('name', 'narration'), amount },
];
