// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { renderSharedReferenceFailure } from '../../public/services/sale-reference-status.ts';

const offline = { message: 'No <b>connection</b>.', status: 0, code: 'DEVICE_OFFLINE' };
/**
 * A null error makes the slot ready; an error object makes it failed even without a code, as with
 * Damaged below.
 */
const slot = (name: string, error: { message: string; code?: string } | null) => ({
  name,
  status: error ? ('error' as const) : ('ready' as const),
  error,
});

function openPanel() {
  document.body.innerHTML = `<div id="panel"><p data-sale-reference="customers"></p><p data-sale-reference="rates"></p>
    <p data-sale-reference="services"></p><button id="refreshSaleReferences"></button></div>`;
  const panel = document.getElementById('panel') as HTMLElement;
  const recovery = { retry: vi.fn(), reconnect: vi.fn() };
  const show = (...errors: Parameters<typeof slot>[1][]) => {
    // Errors belong to the slots by position, so show(offline, offline) leaves services ready with
    // a null error.
    const slots = ['customers', 'rates', 'services'].map((name, at) => slot(name, errors[at] ?? null));
    renderSharedReferenceFailure(panel, slots, { customers: 'customers', rates: 'tax rules' }, recovery);
  };
  const hidden = () =>
    [...panel.querySelectorAll<HTMLElement>('p[data-sale-reference], #refreshSaleReferences')].map(
      (note) => note.hidden,
    );
  return { panel, recovery, show, hidden };
}

test('reads that failed alike show one message and one way out', () => {
  const { panel, recovery, show, hidden } = openPanel();
  show(offline, offline, { message: 'Damaged' });
  // The tags are expected as literal characters, which shows that a message is put in as text and
  // not parsed as HTML.
  expect(panel.querySelector('[role=alert]')?.textContent).toBe('No <b>connection</b>. Your invoice is kept.');
  expect([...panel.querySelectorAll('li')].map((item) => item.textContent)).toEqual(['customers', 'tax rules']);
  // In document order: customers and rates give way to the shared alert, services keeps its own
  // note because its error differs, and the refresh button gives way to the alert's button.
  expect(hidden()).toEqual([true, true, false, true]);

  const button = panel.querySelector('button');
  button?.click();
  expect([button?.textContent, recovery.retry.mock.calls]).toEqual([
    'Load the lists again',
    [[['customers', 'rates']]],
  ]);
  show(offline, offline, { message: 'Damaged' });
  // An unchanged failure has to leave the same element in place, since a new button would lose the
  // focus.
  expect(panel.querySelector('button')).toBe(button);

  button?.focus();
  const signedOut = { message: 'Sign in again.', code: 'AUTH_REQUIRED' };
  show(signedOut, signedOut, signedOut);
  // The old button had the focus when its action changed, so the focus has to be on the reconnect
  // button afterwards.
  expect(document.activeElement?.textContent).toBe('Reconnect and sign in');
  panel.querySelector('button')?.click();
  expect(recovery.reconnect).toHaveBeenCalledOnce();
});

test('a lone failure keeps its own message', () => {
  const { panel, show, hidden } = openPanel();
  show(offline, offline);
  // The same code with another message is no longer a shared failure, so the alert of the first
  // call is emptied and the notes come back.
  show(offline, { ...offline, message: 'Other' });
  expect(hidden()).toEqual([false, false, false, false]);
  expect(panel.querySelector('[data-shared-reference-error]')?.textContent).toBe('');
});
