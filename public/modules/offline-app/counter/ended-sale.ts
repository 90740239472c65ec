import type { Shell } from '../context.ts';
import { showOnDashboard } from '../frame/dashboard-note.ts';

const NOTE = 'saleEnded';
const SHOWN_MS = 10_000;
const TEXT = 'The last sale was saved before this page closed. The search at the top finds it.';

/** Tells who comes back that the sale of the last visit is in the books: its end was never seen. */
export function sayEnded(shell: Shell): void {
  shell.toast(TEXT, SHOWN_MS);
  const run = () => {
    shell.go('invoices');
    hideEnded(shell);
  };
  showOnDashboard(shell, { id: NOTE, text: TEXT, action: { label: 'Sales Invoices', run } });
}

export const hideEnded = ({ $ }: Pick<Shell, '$'>): void => $(`#${NOTE}`)?.remove();
