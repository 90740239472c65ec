import { element } from '../../../core/element.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say, tell } from '../../../core/phrases.ts';
import { commandReviewTransport } from '../../../services/api/api.ts';
import type { LocalEntry, LocalJournalIntent } from '../../../services/ledger/local-journal-recovery.ts';
import type { JournalPacket, JournalPoster, PostingState } from '../../../services/ledger/shell-reviewed-journal.ts';
import type { JournalSpec, JournalSpecLine } from '../../../services/offline/write-through.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { accountMeant } from '../../../shared/own-codes.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import { PERIOD_IS_CLOSED } from '../forms/local-documents.ts';
import { isEntryInBook } from './unconfirmed-entries.ts';

/** Lends the shell to the poster of journal entries, and offers what an earlier posting left open on this device. */
export interface JournalContextFunctions {
  /** The poster of the form that opens now. It writes its progress below the fields. */
  reviewedShellJournal(): JournalPoster;
}

declare module '../context.ts' {
  interface ShellFunctions extends JournalContextFunctions {}
}

const STATUS: Partial<Record<PostingState, string>> = {
  confirmed: 'Entry accepted. Refreshing the book; do not submit it again.',
  refused: 'The server refused this entry. Correct the fields and review the new terms before saving.',
  approval: 'This entry is awaiting manager approval. Review its status before creating another request.',
};

/** The accounts come with the first download. */
const NO_CHART = 'This device has not downloaded your accounts yet. Reconnect, then post this entry.';

/** The form that the poster was made for. */
interface OpenForm {
  readonly body: HTMLElement;
  readonly status: HTMLElement;
  /** The form is still the one on screen, for the same business and person. */
  isOwned(): boolean;
}

export function installJournalContext(shell: Shell): JournalContextFunctions {
  const { $, S, platform } = shell;

  function reviewedShellJournal(): JournalPoster {
    const service = globalThis.DodevaVhellReviewedJournal;
    const body = $('#formBody');
    if (!service || !body) throw new Error(say('A part of the application did not load. Reload the page.'));
    const status = element('p', { class: 'hint', role: 'status', 'aria-live': 'polite' });
    body.append(status);
    const holds = shell.captureWriteView();
    const form: OpenForm = { body, status, isOwned: () => holds() && status.isConnected };
    const isOnline = () => S.online && platform.network.online();
    void offerPendingEntry(form);

    const post = service.create({
      owner: form.isOwned,
      fieldsStillCurrent: () => $('#formBody') === body && status.isConnected,
      online: isOnline,
      loadTransport: async () =>
        commandReviewTransport(null, {
          operation: 'journal.create',
          source: body.dataset.commandOrigin ?? 'typed',
        }),
      journalBody: (spec) => globalThis.__ZarlenWriteThrough?.journalBody(spec),
      acctOf: shell.acctOf,
      newUid: shell.newUid,
      currency: () => S.cur,
      formatMinor(minor, currency, day) {
        checkCurrencyOn(day);
        return money().format(minor, currency);
      },
      beforeSending: () => shell.callIfThere('dropEntryDraft'),
      refresh: () => shell.pullNow(),
      notify: (message) => shell.toast(message),
      postLocal: (spec) => postHere(form, spec),
      mayBeHere: async () => (await globalThis.ZarlenLocalJournalRecovery?.pendingLocalJournal()) !== undefined,
      onState(state, packet) {
        if (!status.isConnected) return;
        tell(status, ...statusOf(state, packet));
        // Nothing is left of what was sent, and everything of what was typed.
        if (state === 'refused') void shell.callIfThere('keepEntryDraft', true);
      },
    });
    return async (spec) => {
      if (isOnline()) {
        // The session may turn out to have ended before anything is sent.
        await shell.callIfThere('keepEntryDraft', true);
        return post(spec);
      }
      const { entryDate = shell.isoToday() } = spec;
      // The server would refuse it when it is uploaded, and by then it stands in the device's book.
      if (shell.closedPeriodFor(entryDate)) throw new Error(say(PERIOD_IS_CLOSED));
      // Refused here, the form may still be saved once the account is known.
      spec.lines?.forEach(inDeviceBook);
      const isMeant = await globalThis.ZarlenFutureDate?.confirmOwn(entryDate, shell.isoToday());
      return isMeant !== false && post(spec);
    };
  }

  const money = () => {
    if (globalThis.Money) return globalThis.Money;
    throw new Error(say('Exact currency amounts are unavailable'));
  };

  const checkCurrencyOn = (dt: string | undefined) => documentMoney.date({ dt }, money(), S.cur);

  async function authorize(): Promise<void> {
    const sales = globalThis.__ZarlenOfflineSales;
    if (!sales) throw new Error(say('A part of the application did not load. Reload the page.'));
    await sales.authorizeView();
  }

  async function submit(form: OpenForm, entry: LocalEntry, currency: string): Promise<boolean> {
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

  function saidSaved(message: string): void {
    shell.queue();
    shell.toast(say(message) + shell.savedHere('pending sync'));
  }

  /** The line with the account's id in the device book. That one may be ahead of the shell's, or behind it. */
  function inDeviceBook(line: JournalSpecLine): JournalSpecLine {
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

  async function postHere(form: OpenForm, spec: JournalSpec & { id: string }): Promise<boolean> {
    checkCurrencyOn(spec.entryDate);
    const lines = spec.lines?.map(inDeviceBook);
    const saved = await submit(form, { ...spec, ...(lines && { lines }) }, S.cur);
    if (saved && form.isOwned()) saidSaved('Posted locally');
    return saved;
  }

  // An earlier entry whose posting nobody confirmed

  async function offerPendingEntry(form: OpenForm): Promise<void> {
    try {
      const intent = await globalThis.ZarlenLocalJournalRecovery?.pendingLocalJournal();
      if (!intent || !form.isOwned()) return;
      // It stands in the way of others made here, so it is what people should see first.
      form.body.prepend(pendingPanel(form, intent));
    } catch (error) {
      tellFailure(form, error);
    }
  }

  function pendingPanel(form: OpenForm, { currency, spec }: LocalJournalIntent): HTMLElement {
    const { entryDate, reference, memo } = spec;
    const panel = element('section', { class: 'note' });
    const lines = Array.isArray(spec.lines) ? (spec.lines as JournalSpecLine[]) : [];
    const day = entryDate && shell.dailyDate(String(entryDate));
    const terms = [currency, day, reference, memo].filter(Boolean).join(' · ');
    panel.innerHTML = html`<b>${inMarkup('An earlier entry isn’t finished')}</b>
      <p data-no-i18n>${terms}</p>
      <ul>${safeHtml(lines.map((line) => lineMarkup(line, currency)).join(''))}</ul>
      <div class="answers">
        <button type="button" class="btn" data-pending="retry">${inMarkup('Save this entry now')}</button>
        <button type="button" class="btn" data-pending="discard">${inMarkup('Drop it, if it was never saved')}</button>
      </div>`;

    const serve = (name: string, work: () => Promise<void>) => {
      const button = $<HTMLButtonElement>(`[data-pending="${name}"]`, panel);
      button?.addEventListener('click', async () => {
        if (button.disabled || !form.isOwned()) return;
        button.disabled = true;
        try {
          await work();
        } catch (error) {
          tellFailure(form, error);
        } finally {
          button.disabled = false;
        }
      });
    };
    function showPosted(): void {
      void shell.remindOfEntries();
      shell.persist();
      shell.closeSheets();
      saidSaved('The earlier entry is saved');
    }
    serve('retry', async () => {
      // Its month may have been closed since it was entered.
      const isClosed = shell.closedPeriodFor(String(entryDate ?? shell.isoToday()));
      if (isClosed && !isEntryInBook('journal', spec.id)) throw new Error(say(PERIOD_IS_CLOSED));
      if ((await submit(form, spec, currency)) && form.isOwned()) showPosted();
    });
    serve('discard', async () => {
      await globalThis.ZarlenLocalJournalRecovery?.discardUnpostedLocalJournal({
        current: form.isOwned,
        exists: (id) => isEntryInBook('journal', id),
      });
      void shell.remindOfEntries();
      // It may have been stored since the panel was drawn.
      if (isEntryInBook('journal', spec.id)) showPosted();
      else panel.remove();
    });
    return panel;
  }

  function lineMarkup({ accountCode, debitMinor = 0, creditMinor = 0 }: JournalSpecLine, currency: string): string {
    const name = shell.acctOf(accountCode)?.n ?? say('Account unavailable');
    const [debit, credit] = [debitMinor, creditMinor].map((minor) => money().format(minor, currency));
    return html`<li><bdi>${accountCode} ${name}</bdi> · ${inMarkup('Debit')} <span class="num">${debit}</span>
      · ${inMarkup('Credit')} <span class="num">${credit}</span></li>`;
  }

  return { reviewedShellJournal };
}

const tellFailure = ({ status, isOwned }: OpenForm, error: unknown) => {
  if (isOwned()) tell(status, reasonOf(error, String(error)));
};

function statusOf(state: PostingState, packet: JournalPacket | undefined): Phrase[] {
  const sentence = STATUS[state];
  if (sentence) return [sentence];
  if (state !== 'uncertain') return [];
  const amount = packet?.lines.find(({ debit }) => Number(debit) !== 0)?.debit;
  return [
    [
      'It isn’t known whether this was saved: {date} · {amount} · {memo}. Check it under Pending submissions before you change it.',
      {
        date: packet?.entry_date ?? say('its date'),
        amount: amount ? `${packet?.currency} ${amount}` : say('its amount'),
        memo: packet?.memo ?? say('entry'),
      },
    ],
  ];
}
