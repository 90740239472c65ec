// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { closePages, openPages } from './pages.ts';

afterEach(closePages);

test('the attribute decides what a click does, not how deep the button lies', () => {
  const openEditor = vi.fn();
  const openLedger = vi.fn();
  const { shell, click } = openPages({ more: [() => ({ openEditor, openLedger })] });
  // The button lies inside a paragraph that has an action of its own. A click on it must stop at
  // the nearest attribute and open the editor alone, while a click on the bare i has to climb to
  // data-led.
  const row = '<p data-led="deb:C1"><i></i><button data-edit="customer" data-code="C1">Edit</button></p>';
  shell.$('#p-customers')?.insertAdjacentHTML('beforeend', row);
  click('[data-edit]');
  click('[data-led] i');
  expect([openEditor.mock.calls, openLedger.mock.calls]).toEqual([[['customer', 'C1']], [['deb:C1']]]);
});

// Retail is taken to the pos page and gets no form; manufacturing stays on the dashboard and gets
// the invoice form.
test.each([
  ['retail', 'pos', []],
  ['manufacturing', 'dashboard', [['inv']]],
] as const)('a new sales invoice in a %s business', (biz, page, forms) => {
  const openForm = vi.fn();
  const { shell, click, shown } = openPages({ more: [() => ({ openForm })] });
  shell.S.biz = biz;
  click('[data-quick="inv"]');
  expect([shown(), openForm.mock.calls]).toEqual([page, forms]);
});

test('the menu leads nowhere before somebody has signed in', () => {
  const { shell, click, shown } = openPages();
  shell.S.authed = false;
  click('#side [data-go="bills"]');
  expect(shown()).toBe('dashboard');
});

test('a return finds its invoice by the server’s id, and says when it is gone', () => {
  const openForm = vi.fn();
  const { shell, click, said } = openPages({ more: [() => ({ openForm })] });
  const { D, S } = shell;
  // Both invoices carry the number INV-1, so the number can't tell which one is meant. The uid on
  // the button picks u2, and the choice is kept with u: before it.
  for (const uid of ['u1', 'u2']) D.invoices.push({ no: 'INV-1', uid } as (typeof D.invoices)[number]);
  const buttons = `<button id="a" data-return="INV-1" data-return-uid="u2"></button><button id="b" data-return="X"></button>`;
  shell.$('#p-invoices')?.insertAdjacentHTML('beforeend', buttons);
  click('#a');
  expect([S.returnInv, openForm.mock.calls]).toEqual(['u:u2', [['return']]]);
  click('#b');
  expect(said()).toBe('That invoice is no longer here');
});

test('the business shows what its type uses, and leaves a page that is gone', () => {
  const { shell, click, shown } = openPages();
  const { S } = shell;
  S.biz = 'manufacturing';
  shell.apply();
  const hidden = () => shell.$$('#side [data-need].hide').map(({ dataset }) => dataset.need);
  expect(hidden()).toEqual(['pos']);
  // The page has to be open before its switch goes off, or there would be nothing to leave. The
  // shell then lands on settings.
  shell.go('gdn');
  click('[data-toggle="gdn"]');
  expect([shown(), hidden()]).toEqual(['settings', ['pos', 'gdn']]);
  expect(shell.$('[data-toggle="gdn"]')?.getAttribute('aria-checked')).toBe('false');

  S.biz = 'service';
  shell.apply();
  expect([hidden(), shell.$('#grpInv')?.className]).toEqual([['pos', 'stock', 'recv', 'gdn', 'wip'], 'hide']);
  shell.applyModuleVisibility(['pos', 'inventory']);
  expect(hidden()).toEqual(['gdn', 'wip']);
});

test('who changes the type of business gets its screens, on all devices', async () => {
  const saved: unknown[] = [];
  // The modules are enabled once a setting has been saved, not before. So pos can turn true only
  // if the shell asks for this list again after the save; the earlier answer would leave it false.
  const get = async () => [
    { id: 'inventory', enabled: saved.length > 0 },
    { id: 'pos', enabled: saved.length > 0 },
  ];
  const { shell, platform, click } = openPages({ get });
  const saveSettings = async (values: unknown) => saved.push(values) > 0;
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => true, get, saveSettings });
  Object.assign(shell.S, { biz: 'service', online: true });
  shell.applyModuleVisibility([]);
  expect(shell.merchantHasModule('pos')).toBe(false);
  click('#bizSvc');
  click('#bizRetail');
  await platform.settle();
  expect([saved.at(-1), shell.merchantHasModule('pos')]).toEqual([{ business_type: 'retail' }, true]);

  // Offline the choice isn't sent, so the last saved value is still retail. It isn't lost either:
  // sendBusinessType delivers it when the device is online again, and bizUnsent is false
  // afterwards.
  shell.S.online = false;
  click('#bizMfg');
  expect(saved.at(-1)).toEqual({ business_type: 'retail' });
  shell.S.online = true;
  shell.sendBusinessType();
  await platform.settle();
  expect([saved.at(-1), shell.S.bizUnsent]).toEqual([{ business_type: 'manufacturing' }, false]);
});

test('whether records upload by themselves is this device’s choice and outlives the page', () => {
  const autoUpload = vi.fn();
  const { shell, platform, click } = openPages({ more: [() => ({ autoUpload })] });
  click('[data-toggle="autoUp"]');
  // Off is stored as a word, while on leaves no entry at all, which is why the second click ends
  // in null.
  expect([shell.S.autoUp, platform.storage.local.read('dodevav.autoUpload')]).toEqual([false, 'off']);
  expect(shell.$$('[data-toggle="autoUp"]').map((control) => control.getAttribute('aria-checked'))).toEqual([
    'false',
    'false',
  ]);
  // Turning the switch off must start nothing; the one upload expected below comes from turning it
  // on again.
  expect(autoUpload).not.toHaveBeenCalled();
  click('[data-toggle="autoUp"]');
  expect(platform.storage.local.read('dodevav.autoUpload')).toBeNull();
  expect(autoUpload).toHaveBeenCalledTimes(1);
});
