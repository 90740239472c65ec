/*
 * Draws the registers of goods received and goods dispatched. Each render method turns documents
 * of the book into `Note` objects, so that one `draw` and one `rowMarkup` serve both tables
 * although their quantities and money fields differ. Figures are worked out only when a row is
 * made, and one that can't be read spoils just its own cell.
 */
import { writeRows } from '../../../core/long-list.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup, ownText, say } from '../../../core/phrases.ts';
import { isLive } from '../../../services/reports/device-documents.ts';
import { amountsIn } from '../../../services/reports/report.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { pageMoney } from '../../../shared/money.ts';
import type { BookDocument } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { figureCells } from '../figure-cells.ts';
import { noneOrToCome } from '../sync/download-note.ts';

/** The notes of goods that came in and went out. */
export interface StockRegisterFunctions {
  renderGRN(): void;
  renderGDN(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends StockRegisterFunctions {}
}

/**
 * Number, party, date, quantity, value and state; the row for an empty register spans them all.
 */
const COLUMNS = 6;

interface Note {
  readonly document: BookDocument;
  /**
   * A function, so that reading happens inside `orUnavailable` and an error is caught there.
   * `rowMarkup` calls it detached from its note, so it must not use `this`.
   */
  quantity(): bigint;
  /** The fields of what the goods came to. */
  readonly value: readonly [exact: string, older: string];
  /**
   * `rowMarkup` compares this with 'Reversed' to choose the look, so that word has to stay the
   * same in both places.
   */
  readonly state: string;
}

export function installStockRegisters(shell: Shell): StockRegisterFunctions {
  // `D` and `S` are held from installation on, while their lists and currency are read at each
  // draw. Changes inside them show up; another object put in place of `shell.D` would not.
  const { $, D, S } = shell;
  const { quantity, quantityText } = documentMoney;

  function rowMarkup({ document, quantity: read, value: [exact, older], state }: Note): string {
    // Each figure is tried separately: when the amount throws, the quantity still stands.
    const figures = [
      () => quantityText(read()),
      () => amountsIn(S.cur).plain(documentMoney.document(document, exact, older, pageMoney(), S.cur)),
    ].map(orUnavailable);
    const look = state === 'Reversed' ? 'pill p2' : 'pill p4';
    return html`<tr><td class="nowrap"><b>${ownText(document.no)}</b></td><td class="${(document.party ?? '—') === '—' ? 'nil' : 'named'}">${ownText(document.party ?? '')}</td>
      <td class="muted">${shell.dailyDate(document.dt)}</td>${figureCells(figures, ['Qty'])}
      <td><span class="${look}">${inMarkup(state)}</span></td></tr>`;
  }

  function draw(table: string, notes: readonly Note[], none: string): void {
    const body = $(`#${table} tbody`);
    if (notes.length === 0) writeRows(body, [shell.noRows(COLUMNS, say(noneOrToCome(shell, none)))], String);
    else writeRows(body, notes, rowMarkup, { textOf: ({ document: { no, party, dt } }) => `${no} ${party} ${dt}` });
  }

  return {
    renderGRN() {
      // Leaves before the bills are looked at, so a list still waiting for documents isn't drawn
      // as the full register.
      if (shell.awaitsDocuments('grn')) return draw('grnTable', [], 'Opening your books…');
      const notes = D.bills
        // Every purchase brings its goods in at once, whoever entered it; a bill has none.
        .filter(({ src, res }) => src === 'grn' || res === 'purchase')
        .map(
          (bill): Note => ({
            document: bill,
            quantity() {
              // Only a bill without a line list asks the book records. An empty list is summed
              // here and gives 0n.
              if (!bill.ln) return documentMoney.whole(shell.bookRecords().goodsReceived(bill.uid ?? ''));
              // The text form of a quantity goes before the number. Lines read as 2000n and 500n
              // give 2500n.
              return bill.ln.reduce((sum, { qText, q }) => sum + quantity(qText ?? q), 0n);
            },
            value: ['amtm', 'amt'],
            state: isLive(bill) ? 'Posted' : 'Reversed',
          }),
        );
      draw('grnTable', notes, 'No goods received notes yet.');
    },

    renderGDN() {
      // A book without dispatch notes counts as an empty list. For the state, reversal is tested
      // first, so a reversed paper note reads 'Reversed' and not 'Paperwork'.
      const notes = (D.gdns ?? []).map(
        (note): Note => ({
          document: note,
          quantity: () => quantity(note.qText ?? note.q),
          value: ['valm', 'val'],
          state: isLive(note) ? (note.paper ? 'Paperwork' : 'Stock out') : 'Reversed',
        }),
      );
      draw('gdnTable', notes, 'No goods dispatch notes yet.');
    },
  };
}

/**
 * Turns any error into a word for the cell, so the remaining rows are still drawn.
 */
function orUnavailable(figure: () => string): string {
  try {
    return figure();
  } catch {
    return say('Unavailable');
  }
}
