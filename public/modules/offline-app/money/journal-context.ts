import { element } from '../../../core/element.ts';
import { type Phrase, say, tell } from '../../../core/phrases.ts';
import { commandReviewTransport } from '../../../services/api.ts';
import type { JournalPacket, JournalPoster, PostingState } from '../../../services/ledger/shell-reviewed-journal.ts';
import type { Shell } from '../context.ts';
import { askForEarlier } from '../forms/earlier-entry.ts';
import { PERIOD_IS_CLOSED } from '../forms/local-documents.ts';
import { checkCurrencyOn, exactMoney, inDeviceBook, type OpenForm, postHere } from './local-journal.ts';
import { offerUnfinishedEntry } from './unfinished-journal.ts';

/** Lends the shell to the poster of journal entries, and offers what an earlier posting left open on this device. */
export interface JournalContextFunctions {
  /** The poster of the form that opens now. It writes its progress below the fields. */
  reviewedShellJournal(): JournalPoster;
}

declare module '../context.ts' {
  interface ShellFunctions extends JournalContextFunctions {}
}

const STATUS: Partial<Record<PostingState, string>> = {
  refused: 'The server refused this entry. Correct the fields and review the new terms before saving.',
  approval: 'This entry is awaiting manager approval. Review its status before creating another request.',
};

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
    void offerUnfinishedEntry(shell, form);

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
        checkCurrencyOn(shell, day);
        return exactMoney().format(minor, currency);
      },
      beforeSending: () => shell.callIfThere('dropEntryDraft'),
      refresh: shell.takeNews,
      notify: (message) => shell.toast(message),
      async postLocal(spec) {
        await askForEarlier(shell, '/journal');
        return postHere(shell, form, spec);
      },
      mayBeHere: async () => (await globalThis.ZarlenLocalJournalRecovery?.pendingLocalJournal()) !== undefined,
      onState(state, packet) {
        if (!status.isConnected) return;
        tell(status, ...statusOf(state, packet));
        // It stands below all fields, and without it the form would look unsent.
        if (state === 'uncertain' || state === 'approval') status.scrollIntoView({ block: 'nearest' });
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
      for (const line of spec.lines ?? []) inDeviceBook(shell, line);
      const isMeant = await globalThis.ZarlenFutureDate?.confirmOwn(entryDate, shell.isoToday());
      return isMeant !== false && post(spec);
    };
  }

  return { reviewedShellJournal };
}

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
