import { minorMoney } from '../../components/operations/amounts.ts';
import type { Dialog } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { factList } from '../../components/record-view.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isIdentityText } from '../../services/answers/answer-reading.ts';
import { enabledModules } from '../../services/session/enabled-modules.ts';

/** Only the orders of a restaurant are paid into a cashier session. A plain sale needs none. */
export const usesCashierSessions = (): boolean => enabledModules()?.includes('restaurant') ?? false;

/** Opens or closes the time in which the person takes money at the till. */
export async function openCashierSession(dialog: Dialog, changed: () => unknown = () => {}): Promise<void> {
  const session = fieldsOf(await dialog.get('/cashier-sessions/current'));
  const { id, session_no: number, opened_at: since } = session;
  const isOpen = isIdentityText(id);
  const about = isOpen
    ? inMarkup(['{number} is open since {time}.', { number: String(number), time: fmt.moment(String(since)) }])
    : inMarkup('No cashier session is open. Payments of restaurant orders go into the one that you open.');
  openRecordDialog(dialog, {
    isNew: !isOpen,
    title: 'Cashier session',
    fields: html`<p>${about}</p>${safeHtml(isOpen ? takingsOf(session) : '')}`,
    submit: isOpen ? 'Close cashier session' : 'Open cashier session',
    bodyOf: () => (isOpen ? { cash_minor: session.cash_minor } : {}),
    save: (body) => dialog.post(isOpen ? `/cashier-sessions/${id}/close` : '/cashier-sessions', body),
    saved: isOpen ? 'Cashier session closed' : 'Cashier session opened',
    changed,
  });
}

/** What the cash of a session is counted against at night. A server of an earlier release doesn't tell it. */
function takingsOf({ cash_minor: cash, bank_minor: bank, currency }: Fields): string {
  if (cash === undefined) return '';
  const money = (minor: unknown) => minorMoney(minor, String(currency));
  return html`${safeHtml(
    factList([
      ['Orders paid in cash', money(cash)],
      ['Orders paid by bank', money(bank)],
    ]),
  )}
    <p class="note">${inMarkup('The drawer holds this cash besides what lay in it before and what plain sales brought.')}</p>`;
}
