import { say } from '../../../core/phrases.ts';
import type { LocalEntry } from '../../../services/ledger/local-journal-recovery.ts';
import type { JournalSpec, JournalSpecLine } from '../../../services/offline/post-to-engine.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { accountMeant } from '../../../shared/own-codes.ts';
import type { Shell } from '../context.ts';

/** The form that an entry is posted from. */
export interface OpenForm {
  readonly body: HTMLElement;
  readonly status: HTMLElement;
  /** The form is still the one on screen, for the same business and person. */
  isOwned(): boolean;
}

/** The accounts come with the first download. */
const NO_CHART = 'This device has not downloaded your accounts yet. Reconnect, then post this entry.';

/** Posts a journal entry into the device book. */
export async function postHere(shell: Shell, form: OpenForm, spec: JournalSpec & { id: string }): Promise<boolean> {
  checkCurrencyOn(shell, spec.entryDate);
  const lines = spec.lines?.map((line) => inDeviceBook(shell, line));
  const saved = await submitHere(shell, form, { ...spec, ...(lines && { lines }) }, shell.S.cur);
  if (saved && form.isOwned()) tellSaved(shell, 'Posted locally');
  return saved;
}

/** Stores an entry in the device book, or the one that waits there when it has the same terms. */
export async function submitHere(shell: Shell, form: OpenForm, entry: LocalEntry, currency: string): Promise<boolean> {
  await authorize();
  if (!form.isOwned()) return false;
  const recovery = globalThis.ZarlenLocalJournalRecovery;
  if (!recovery) throw new Error(say('A part of the application did not load. Reload the page.'));
  return recovery.submitLocalJournal(entry, {
    current: form.isOwned,
    currency,
    post: (spec) => shell.writeThroughJournal(spec),
    flush: async () => (await globalThis.ZarlenDB?.db?.flush()) === true,
  });
}

async function authorize(): Promise<void> {
  const sales = globalThis.__ZarlenOfflineSales;
  if (!sales) throw new Error(say('A part of the application did not load. Reload the page.'));
  await sales.authorizeView();
}

export function tellSaved(shell: Shell, message: string): void {
  shell.queue();
  shell.toast(say(message) + shell.savedHere('pending sync'));
}

/** The line with the account's id in the device book. That one may be ahead of the shell's, or behind it. */
export function inDeviceBook(shell: Shell, line: JournalSpecLine): JournalSpecLine {
  const book = globalThis.__ZARLEN_V6_LOCAL__;
  const accounts = book
    ?.raw()
    .all("SELECT id, code, name FROM accounts WHERE tenant_id = ? AND sync_state <> 'deleted'", [
      book.identity.tenantId,
    ]);
  const head = shell.acctOf(line.accountCode);
  const account = accounts && accountMeant(accounts, line.accountCode, head, line.accountId);
  if (accounts && !account) {
    if (globalThis.ZarlenDB?.db?.cursor() === 0) throw new Error(say(NO_CHART));
    const name = head?.n ?? line.accountCode;
    throw new Error(say(['{account} has not uploaded yet — sync first, then post this entry', { account: name }]));
  }
  return account ? { ...line, accountId: String(account.id) } : line;
}

export const exactMoney = () => {
  if (globalThis.Money) return globalThis.Money;
  throw new Error(say('Exact currency amounts are unavailable'));
};

/** Fails for a day on which the currency had other decimals. */
export const checkCurrencyOn = ({ S }: Shell, dt: string | undefined) =>
  documentMoney.date({ dt }, exactMoney(), S.cur);
