/*
 * Shows one journal entry in a dialog: its date and memo, the goods traded, the accounts it moved
 * and, when online, a button to the document behind it. Everything is read from the device book
 * first, and only then is the dialog built and opened. For an entry that takes another back, the
 * source and the goods are those of the other entry, while date, memo, lines and totals remain its
 * own. A failure on the way is told in a toast.
 */
import { element } from '../../../core/element.ts';
import { sayNote } from '../../../core/entry-note.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText, say } from '../../../core/phrases.ts';
import type { Trade } from '../../../local/canonical-reads.ts';
import { type OwnedDialog, openOwnedDialog } from '../../../services/dialogs/owned-dialog.ts';
import { accountTitle } from '../../../services/ledger/account-name.ts';
import { DOCUMENTS_OF_ENTRIES } from '../../../services/search-destination.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';

/** One entry of the journal with the goods that were sold or bought, the accounts that it moved, and the way to the document that posted it. */
export interface EntryDialogFunctions {
  /** What has the attribute `data-entry` with the id of an entry opens it, too. */
  openEntry(entryId: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends EntryDialogFunctions {}
}

export function installEntryDialog(shell: Shell): EntryDialogFunctions {
  // An account line has its amount on one side; the other side is left blank and not written as
  // zero.
  const orNone = (minor: number) => (minor === 0 ? '' : shell.dailyMinorDisplay(minor));
  // Makes one cell for each text, so the number of arguments has to match the columns of the
  // table: two beside the item's name, two beside the account.
  const figures = (...texts: string[]) =>
    safeHtml(texts.map((text) => html`<td class="num" dir="ltr" data-no-i18n>${text}</td>`).join(''));

  /** What every customer asks about an old amount. */
  function goodsMarkup(goods: Trade['lines']): string {
    const rows = goods.map(
      ({ name, quantity, amountMinor }) =>
        html`<tr><td>${ownText(name)}</td>${figures(documentMoney.quantityText(quantity), shell.dailyMinorDisplay(amountMinor))}</tr>`,
    );
    return html`<table class="table" data-goods>
      <thead><tr><th>${inMarkup('Item')}</th><th class="num">${inMarkup('Qty')}</th><th class="num">${inMarkup('Amount')}</th></tr></thead>
      <tbody>${safeHtml(rows.join(''))}</tbody>
    </table>`;
  }

  function show(entryId: string): void {
    const reader = shell.bookRecords();
    const entry = reader.journalEntry(entryId);
    const lines = reader.journalLines(entryId);
    // An entry without lines is treated like a missing one. The error ends up in the toast of
    // openEntry, before a dialog exists.
    if (!entry || lines.length === 0) throw new Error('This entry is no longer in the book.');
    const { date, memo, debitMinor, creditMinor } = entry;
    // What takes a document back leads to that document.
    const taken = entry.sourceType === 'reversal' ? reader.journalEntry(String(entry.sourceId)) : undefined;
    // The sourceId of a reversal is the id of the entry that it takes back. If B reverses A, both
    // fields come from A, and the button leads to the document of A. Only one step is followed,
    // and where A isn't found the fields of B itself serve.
    const { sourceType, sourceId } = taken ?? entry;
    // Asked by the document's id, not the entry's. The receipt number found there goes before the
    // entry's own reference.
    const { receipt, lines: goods } = reader.tradeOf(String(sourceId));
    const reference = receipt ?? String(entry.reference ?? '');
    const rows = lines.map(
      ({ accountCode: code, accountName: name, partyName, memo: note, debitMinor: debit, creditMinor: credit }) => {
        // Party and note each get a small line below the account; an empty one leaves no blank
        // line.
        const details = [partyName, note].flatMap((text) =>
          text ? [html`<br><small>${ownText(String(text))}</small>`] : [],
        );
        return html`<tr><td>${ownText(accountTitle({ code, name }))}${safeHtml(details.join(''))}</td>${figures(orNone(debit), orNone(credit))}</tr>`;
      },
    );
    // The screens of documents are the server's.
    const kind = shell.S.online ? DOCUMENTS_OF_ENTRIES[String(sourceType)] : undefined;
    // A manual entry has no other document behind it: it is opened by its own id further down, and
    // the button offers to correct it. Offline, or for a source that the table doesn't list, kind
    // is undefined and there is no button.
    const isManual = kind === 'journals';
    // What was brought in has words for a number.
    const name = (sourceType === 'opening_balance' ? inMarkup : ownText)(reference);

    const dialog = element('dialog', {
      class: 'overlay__panel overlay__panel--small',
      'aria-labelledby': 'entryTitle',
    });
    // The heading carries the id that aria-labelledby names, so the dialog is announced by its
    // reference, or as a journal entry when it has none.
    dialog.innerHTML = html`<div class="dialog">
      <h2 id="entryTitle">${reference ? name : inMarkup('Journal entry')}</h2>
      <p>${shell.dailyDate(date)} ${memo ? ownText(sayNote(memo)) : ''}</p>
      ${safeHtml(goods.length > 0 ? goodsMarkup(goods) : '')}
      <table class="table">
        <thead><tr><th>${inMarkup('Account')}</th><th class="num">${inMarkup('Debit')}</th><th class="num">${inMarkup('Credit')}</th></tr></thead>
        <tbody>${safeHtml(rows.join(''))}
          <tr class="total"><td>${inMarkup('Total')}</td>${figures(orNone(debitMinor), orNone(creditMinor))}</tr></tbody>
      </table>
      <div class="dialog__actions">
        ${safeHtml(kind ? html`<button type="button" class="btn" data-source>${inMarkup(isManual ? 'Correct entry' : 'View document')}</button>` : '')}
        <button type="button" class="btn btn--primary" data-done>${inMarkup('Close')}</button>
      </div>
    </div>`;

    // Read before the dialog opens, since opening moves the focus and the element that was used
    // would no longer be known. The body stands in when nothing fitting has the focus.
    const { activeElement } = document;
    const view: OwnedDialog = openOwnedDialog(shell.platform.page, dialog, {
      owner: businessOwner(),
      invoker: activeElement instanceof HTMLElement ? activeElement : document.body,
    });
    shell.$('[data-done]', dialog)?.addEventListener('click', view.close);
    // The dialog closes first, so the record doesn't open beneath it. Without a kind the button
    // isn't in the markup and no listener is added.
    shell.$('[data-source]', dialog)?.addEventListener('click', () => {
      view.close();
      const id = String(isManual ? entryId : sourceId);
      if (kind) void shell.openRecord({ kind, id, label: reference, source: 'online' });
    });
  }

  return {
    openEntry(entryId) {
      try {
        // A click handler can call this without catching anything: errors from reading or drawing
        // become a message with the reason.
        show(entryId);
      } catch (error) {
        shell.toast(['The entry could not be read: {reason}', { reason: say(reasonOf(error)) }]);
      }
    },
  };
}
