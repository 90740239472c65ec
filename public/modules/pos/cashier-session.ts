import type { Dialog } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html } from '../../core.ts';
import { enabledModules } from '../../services/session/enabled-modules.ts';
import { fieldsOf, isIdentityText } from '../../services/values/answer-reading.ts';

/** Only the orders of a restaurant are paid into a cashier session. A plain sale needs none. */
export const usesCashierSessions = (): boolean => enabledModules()?.includes('restaurant') ?? false;

/** Opens or closes the time in which the person takes money at the till. */
export async function openCashierSession(dialog: Dialog, changed: () => unknown = () => {}): Promise<void> {
  const { id, session_no: number, opened_at: since } = fieldsOf(await dialog.get('/cashier-sessions/current'));
  const isOpen = isIdentityText(id);
  const about = isOpen
    ? inMarkup(['{number} is open since {time}.', { number: String(number), time: fmt.moment(String(since)) }])
    : inMarkup('No cashier session is open. Payments of restaurant orders go into the one that you open.');
  openRecordDialog(dialog, {
    isNew: !isOpen,
    title: 'Cashier session',
    fields: html`<p>${about}</p>`,
    submit: isOpen ? 'Close cashier session' : 'Open cashier session',
    bodyOf: () => ({}),
    save: (body) => dialog.post(isOpen ? `/cashier-sessions/${id}/close` : '/cashier-sessions', body),
    saved: isOpen ? 'Cashier session closed' : 'Cashier session opened',
    changed,
  });
}
