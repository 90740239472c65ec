/*
 * Draws the journal in one of two forms: a table, or a list of cards while the TABLET query
 * matches. `renderJournal` asks the book for the ids of its entries alone and hands places in that
 * list to `draw`, which fills one form and empties the other. The entries follow in groups as
 * their places are asked for. Taps on the cards change `shown` or `opened` and then have the page
 * redrawn, so what is on the screen follows from those two and the book.
 */
import { sum } from '../../../../packages/shared/decimal.ts';
import { lateList } from '../../../../packages/shared/late-list.ts';
import { element } from '../../../core/element.ts';
import { sayNote } from '../../../core/entry-note.ts';
import { inPieces, writeRows } from '../../../core/long-list.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../../../core/phrases.ts';
import { TABLET } from '../../../core/widths.ts';
import type { JournalEntry } from '../../../local/canonical-reads.ts';
import { accountTitle } from '../../../services/ledger/account-name.ts';
import { whole } from '../../../services/reports/book-accounts.ts';
import { openingOr } from '../../../shared/device-book.ts';
import type { Shell } from '../context.ts';
import { noneOrToCome } from '../sync/download-note.ts';

/** Every entry of the device book, the latest first. On a phone each opens to the accounts that it moved. */
export interface JournalPageFunctions {
  renderJournal(): void;
  /** Draws these entries as the list of a phone. */
  renderMobileJournals(entries: readonly JournalEntry[]): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends JournalPageFunctions {}
}

const UNAVAILABLE = 'Journal unavailable; open the current book to review entries.';
const UNREADABLE = 'Account lines could not be read. Close and reopen to retry; no figures are shown.';
const EMPTY = 'No journal entries yet.';
const NONE = '—';
/** So many more on a phone each time. */
const MORE = 25;
/** One question for each would take several times as long. */
const READ_TOGETHER = 25;

/** By what the server and this device call what posted an entry. */
const SOURCES: Readonly<Record<string, string>> = {
  sale: 'Sale',
  purchase: 'Purchase',
  expense: 'Expense',
  payment: 'Payment',
  return: 'Return',
  refund: 'Refund',
  reversal: 'Reversal',
  opening_balance: 'Opening balance',
  stock_adjustment: 'Stock adjustment',
  stock_transfer: 'Stock transfer',
};

/**
 * A source that `SOURCES` doesn't name, or none at all, reads 'Journal entry', so there is always
 * something to say where a memo is missing.
 */
const sourceOf = ({ sourceType }: JournalEntry) => SOURCES[String(sourceType)] ?? 'Journal entry';

/** What somebody wrote about it, or else what it was. */
const aboutMarkup = (entry: JournalEntry) => (entry.memo ? ownText(sayNote(entry.memo)) : inMarkup(sourceOf(entry)));

export function installJournalPage(shell: Shell): JournalPageFunctions {
  const { $, S } = shell;
  // Grows by 25 with each press and isn't set back by a redraw, so a change in the book leaves the
  // list as long as somebody made it. Of 60 entries 25 are shown, then 50, then all, as 75 is more
  // than there are.
  let shown = MORE;
  /** By what posted them: the server's entry takes the place of this device's own. */
  const opened = new Set<string>();
  // Where there is no `matchMedia`, this stays undefined and `draw` takes the table.
  const narrow = globalThis.matchMedia?.(TABLET);
  // Crossing the width needs a redraw, not just a switch of what is hidden: the form that wasn't
  // in use has been left empty.
  narrow?.addEventListener('change', () => shell.redrawPage('journal'));

  // An amount that can't be read spoils its own cell and not the whole list.
  function amount(minor: unknown): string {
    try {
      return shell.dailyMinorDisplay(whole(minor));
    } catch {
      return say('Unavailable');
    }
  }

  // What a search looks through. A memo goes in twice, as it was written and as `sayNote` puts it,
  // so either wording finds the entry.
  const textOf = (entry: JournalEntry) => {
    const { date, reference, memo } = entry;
    return `${reference ?? ''} ${memo ? `${memo} ${sayNote(memo)}` : say(sourceOf(entry))} ${date}`;
  };

  function rowMarkup(entry: JournalEntry): string {
    const { entryId, date, reference, debitMinor, creditMinor } = entry;
    return html`<tr>
      <td><button type="button" class="link" data-entry="${entryId}"><b>${ownText(sayNote(reference) || NONE)}</b></button>
        <br><small>${shell.dailyDate(date)}</small></td>
      <td>${aboutMarkup(entry)}</td>
      <td class="num" dir="ltr" data-no-i18n>${amount(debitMinor)}</td>
      <td class="num" dir="ltr" data-no-i18n>${amount(creditMinor)}</td>
    </tr>`;
  }

  // On a phone

  const keyOf = ({ sourceType, sourceId, entryId }: JournalEntry) =>
    sourceType && sourceId ? `${sourceType}:${sourceId}` : String(entryId);

  // The account lines are read only for an open card; a closed one costs no question to the book.
  // The amount on the button is the debit side alone.
  function itemMarkup(entry: JournalEntry): string {
    const { date, reference, debitMinor } = entry;
    const isOpen = opened.has(keyOf(entry));
    return html`<div class="mobile-journal">
      <button type="button" data-journal="${keyOf(entry)}" aria-expanded="${isOpen}">
        <span><b>${reference ? ownText(sayNote(reference)) : inMarkup('Journal entry')}</b>
          <small>${aboutMarkup(entry)}</small>
          <small>${shell.dailyDate(date)}</small></span>
        <b class="num">${amount(debitMinor)}</b>
      </button>
      ${safeHtml(isOpen ? html`<div class="mobile-journal-lines">${safeHtml(linesMarkup(String(entry.entryId)))}</div>` : '')}
    </div>`;
  }

  // The markup is put together in full before it is returned. A failure at any line or total
  // therefore leaves the notice alone, never some of the lines with their figures.
  function linesMarkup(entryId: string): string {
    try {
      const lines = shell.bookRecords().journalLines(entryId);
      // No lines count as a failure. Two sums of nothing would be equal, and the entry would be
      // called balanced.
      if (lines.length === 0) throw new Error('Journal account lines are unavailable.');
      const rows = lines.map(({ accountCode: code, accountName: name, partyName, memo, debitMinor, creditMinor }) => {
        const details = [partyName, memo].map((text) =>
          text ? html`<br><small>${ownText(String(text))}</small>` : '',
        );
        // One side is shown for each line: a debit of 0 with a credit of 1500 reads Credit 1500,
        // and any other debit is shown as Debit.
        const [side, minor] = debitMinor === 0 ? (['Credit', creditMinor] as const) : (['Debit', debitMinor] as const);
        return html`<div><span><b>${ownText(accountTitle({ code, name }))}</b>${safeHtml(details.join(''))}</span>
          <span class="nowrap">${inMarkup(side)} <bdi class="num">${shell.dailyMinorDisplay(minor)}</bdi></span></div>`;
      });
      // Added up from the lines above, not taken from the entry's own totals, so the verdict below
      // is about what the person sees.
      const debit = sum(lines.map(({ debitMinor }) => whole(debitMinor)));
      const credit = sum(lines.map(({ creditMinor }) => whole(creditMinor)));
      const total = (label: string, minor: bigint) =>
        html`<div><span>${inMarkup(label)}</span> <bdi class="num">${S.cur} ${shell.dailyMinorDisplay(minor)}</bdi></div>`;
      const end = debit === credit ? 'Balanced' : 'Unbalanced — review this entry';
      const open = html`<button type="button" class="link" data-entry="${entryId}">${inMarkup('Open')}</button>`;
      // A plain template, as its pieces are markup already; that is why the wording is taken out
      // by `.markup`.
      return `${rows.join('')}${total('Total debit', debit)}${total('Total credit', credit)}<div>${inMarkup(end).markup}${open}</div>`;
    } catch {
      return html`<p role="alert">${inMarkup(UNREADABLE)}</p>`;
    }
  }

  // Made on the first call and found by its id afterwards, so the listener is attached once. It
  // sits on the list, not on the buttons, because the cards are written anew. Without the table's
  // card there is nowhere to put it, and the result is null.
  function phoneList(): HTMLElement | null {
    const known = $('#mobileJournals');
    const card = $('#jvTable')?.closest('.card');
    if (known || !card) return known;
    const list = element('div', { id: 'mobileJournals', class: 'mobile-journals' });
    list.addEventListener('click', ({ target }) => {
      const button = target instanceof Element ? target.closest<HTMLElement>('button') : null;
      const { journal: key } = button?.dataset ?? {};
      // A button without a key is either the one for more entries or a link that changes nothing
      // here. With a key it is a switch: `delete` says whether the card was open, and if it
      // wasn't, the key is added.
      if (key === undefined) {
        if (button && 'more' in button.dataset) shown += MORE;
      } else if (!opened.delete(key)) opened.add(key);
      shell.redrawPage('journal');
    });
    card.append(list);
    return list;
  }

  /** Entries, and markup of what else stands among them. */
  type Cards = readonly (JournalEntry | string)[];

  // Cuts the places before it asks for entries, so what lies beyond `shown` isn't read for the
  // cards. An entry that can't be found is left out. The button follows as a string while places
  // remain.
  function phoneCards(places: readonly number[], entryAt: (place: number) => JournalEntry | undefined): Cards {
    const entries = places.slice(0, shown).flatMap((place) => entryAt(place) ?? []);
    const more = html`<button type="button" class="btn" data-more>${inMarkup('Show more entries')}</button>`;
    return places.length > shown ? [...entries, more] : entries;
  }

  const writeCards = (cards: Cards) =>
    writeRows(phoneList(), cards, (card) => (typeof card === 'string' ? card : itemMarkup(card)), {
      ...inPieces(cards.length),
      isSearched: true,
    });

  /** The table, or in its place the list of a phone. What isn't seen is left empty: it would take a phone as long again. */
  function draw(drawRows: (body: HTMLElement | null) => void, cards: () => Cards): void {
    const isList = narrow?.matches === true;
    const [table, list] = [$('#jvTable'), phoneList()];
    if (table) table.hidden = isList;
    if (list) list.hidden = !isList;
    const body = $('#jvTable tbody');
    if (isList) writeRows(body, [], String);
    else drawRows(body);
    // `cards` is called for the list alone; the table would otherwise pay for reading entries that
    // nobody sees.
    writeCards(isList ? cards() : []);
  }

  const drawNone = (reason: string) =>
    draw(
      (body) => writeRows(body, [shell.noRows(4, say(reason))], String),
      () => [html`<p class="hint">${inMarkup(reason)}</p>`],
    );

  return {
    renderJournal() {
      if (!shell.canonicalFiguresReady()) {
        drawNone(openingOr(UNAVAILABLE));
        tell($('#jvSub'), openingOr(UNAVAILABLE));
        return;
      }
      const ids = shell.bookRecords().journalEntryIds();
      const counted: Phrase = [ids.length === 1 ? '{count} entry' : '{count} entries', { count: ids.length }];
      // A reason takes the place of the count in the line above, but the entries are still drawn.
      const reason = shell.whyNoFigures();
      tell($('#jvSub'), ...(reason ? [reason] : [counted, ...shell.updatingNote()]));
      if (ids.length === 0) {
        drawNone(noneOrToCome(shell, EMPTY));
        return;
      }
      // They are read when they come into sight, and all of them once somebody searches.
      const known = new Map<string | undefined, JournalEntry>();
      // Asking for place 30 reads 30 to 54 in one go, and the next 24 places are then answered
      // from `known`. Places past the end fall away. The map lasts for one rendering, so a redraw
      // reads the book afresh.
      const entryAt = (place: number) => {
        const id = ids.at(place);
        if (!known.has(id)) {
          const next = Array.from({ length: READ_TOGETHER }, (_, at) => ids.at(place + at) ?? []).flat();
          for (const entry of shell.bookRecords().journalEntries(next)) known.set(String(entry.entryId), entry);
        }
        return known.get(id);
      };
      let texts: ReadonlyMap<unknown, string> | undefined;
      const textAt = (place: number) => {
        // The first text asked for reads all entries at once; later ones come from this map.
        texts ??= new Map(
          shell
            .bookRecords()
            .journalEntries()
            .map((entry) => [entry.entryId, textOf(entry)]),
        );
        return texts.get(ids.at(place)) ?? '';
      };
      // An entry that the book doesn't give still gets a row, a hidden one, so that rows and
      // places keep step.
      const row = (place: number) => {
        const entry = entryAt(place);
        return entry ? rowMarkup(entry) : '<tr hidden></tr>';
      };
      const places = lateList(ids.length, (place) => place);
      draw(
        (body) => writeRows(body, places, row, { textOf: textAt }),
        () => phoneCards(places, entryAt),
      );
    },

    // Takes the entries as given and asks the book for none but the lines of open cards. It
    // neither touches the table nor changes which form is hidden.
    renderMobileJournals(entries) {
      const cards = phoneCards([...entries.keys()], (place) => entries[place]);
      writeCards(cards);
    },
  };
}
