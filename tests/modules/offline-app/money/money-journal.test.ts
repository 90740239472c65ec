// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installSheets } from '../../../../public/modules/offline-app/frame/sheets.ts';
import { installMoneyJournal } from '../../../../public/modules/offline-app/money/money-journal.ts';
import { installCreateRights } from '../../../../public/modules/offline-app/session/create-rights.ts';
import { openShell } from '../shell.ts';

/**
 * Checks the sheet that asks for an amount and two accounts and then opens the journal voucher
 * with both lines filled in. openJournal sets up a shell for a given role, with spies in place of
 * the voucher form, and its review method types into the sheet, presses Continue and returns the
 * error shown. The tests follow an entry through to the voucher lines, then check which accounts
 * are offered and who is turned away.
 */
const money = vi.hoisted(() => [
  { id: 'a1', code: '1000', name: 'Cash in Hand', moneyKind: 'cash', isUsual: true },
  { id: 'a3', code: '1011', name: 'Meezan', moneyKind: 'bank', isUsual: true },
]);
vi.mock('../../../../public/services/ledger/cash-sources.ts', () => ({ cashSources: () => money }));

afterEach(() => void vi.unstubAllGlobals());

/**
 * Only plain digits are read here, so "1,000" and "" give null while "0" gives 0n. The sheet must
 * refuse both results.
 */
const jvMinor = (text: string) => (/^\d+$/.test(text) ? BigInt(text) : null);

function openJournal(role = 'owner') {
  // This runs before each shell and not after each test, because the last test opens two shells.
  Reflect.deleteProperty(globalThis, 'DodevaVhellDismissal');
  vi.stubGlobal('ZarlenTenantSession', { context: () => ({ role }) });
  // The fill callback runs at once, as if the form had just opened, so the lines reach
  // fillJournalVoucher within the same click.
  const openForm = vi.fn((_kind: string, _record?: object, fill?: () => void) => fill?.());
  const fillJournalVoucher = vi.fn();
  const shell = openShell('', [
    installCreateRights,
    installSheets,
    installMoneyJournal,
    () => ({ openForm, fillJournalVoucher, jvMinor }),
  ]);
  const field = (id: string) => shell.$<HTMLInputElement>(`#moneyJournal${id}`);
  return {
    shell,
    openForm,
    fillJournalVoucher,
    review(amount: string, accounts: { cash?: string; other?: string } = {}) {
      const [typed, cash, other] = [field('Amount'), field('Cash'), field('Other')];
      if (typed) typed.value = amount;
      if (cash && accounts.cash) cash.value = accounts.cash;
      if (other && accounts.other) other.value = accounts.other;
      field('Continue')?.click();
      return field('Error')?.textContent;
    },
  };
}

test.each([
  ['contribution', 'Owner contribution', true],
  ['withdrawal', 'Owner withdrawal', false],
])('%s opens the journal with both sides of the entry', (kind, title, isMoneyIn) => {
  const { shell, review, openForm, fillJournalVoucher } = openJournal();
  shell.openMoneyJournal(kind);
  expect(shell.$('#moneyJournalSheet.on')).not.toBeNull();
  for (const amount of ['0', '1,000', '']) expect(review(amount)).toContain('an amount above zero');
  expect(openForm).not.toHaveBeenCalled();

  // The code of the capital account is taken from the shell's own chart, so the test doesn't
  // depend on its number.
  const capital = shell.D.accounts.find(({ s }) => s === 'Capital')?.c;
  review('5000', { cash: '1000', ...(capital && { other: capital }) });
  // A contribution debits cash and credits capital; a withdrawal does the reverse.
  const [debit, credit] = isMoneyIn ? ['1000', capital] : [capital, '1000'];
  expect(openForm.mock.calls.map(([form]) => form)).toEqual(['jv']);
  expect(fillJournalVoucher).toHaveBeenCalledWith(
    [
      { ac: debit, dr: '5000', cr: '', pt: '' },
      { ac: credit, dr: '', cr: '5000', pt: '' },
    ],
    title,
  );
});

test('the sheet offers only accounts that fit, to those who may use it', () => {
  const { shell } = openJournal();
  // The server gives a new bank account no group of the chart.
  shell.D.accounts.push({ c: '1011', n: 'Meezan', k: 'asset', s: '', b: 0 });
  shell.openMoneyJournal('asset');
  const sources = [...shell.$$<HTMLOptionElement>('#moneyJournalCash option')].map(({ value }) => value);
  // 1011 is offered in spite of its empty group, so the group alone cannot be what decides.
  expect(sources).toEqual(['1000', '1011']);
  const offered = [...shell.$$<HTMLOptionElement>('#moneyJournalOther option')].map(
    ({ value }) => shell.acctOf(value)?.s,
  );
  // The set must hold exactly this one group, so an empty list of accounts would fail too.
  expect(new Set(offered)).toEqual(new Set(['Fixed Asset']));

  shell.closeSheets();
  // Without a capital account a withdrawal has no second side, and the person is told what to add.
  shell.D.accounts = shell.D.accounts.filter(({ s }) => s !== 'Capital');
  shell.openMoneyJournal('withdrawal');
  expect(shell.$('#toast')?.textContent).toBe('Add the required cash and equity accounts to your chart first');
  const accountant = openJournal('accountant');
  accountant.shell.openMoneyJournal('income');
  expect(accountant.shell.$('#toast')?.textContent).toBe('Your role cannot create this entry');
  // The role is checked before the sheet opens, so nothing can be typed that would be refused
  // later.
  expect(accountant.shell.$('#moneyJournalSheet.on')).toBeNull();
});
