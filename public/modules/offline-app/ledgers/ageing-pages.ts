/*
 * Draws the aged debts of customers and of suppliers, and the dashboard's summary of the
 * customers. Both ways end in readAgeing, which turns bands by party id into rows and totals. The
 * ledger page takes its bands from shell.agedParties, which may give only the first parties and
 * draw the page again later; the summary walks through ageInSteps itself and waits between the
 * steps. Errors don't leave the two public methods: they become a status row in place of the
 * figures.
 */
import { AGEING_BANDS } from '../../../../packages/shared/ageing-bands.ts';
import { sum } from '../../../../packages/shared/decimal.ts';
import { writeRows } from '../../../core/long-list.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase } from '../../../core/phrases.ts';
import type { CanonicalReader } from '../../../local/canonical-reads.ts';
import { readyBook } from '../../../services/book/whole-book.ts';
import { percentage } from '../../../services/ledger-summary-contract.ts';
import { type Ageing, type AgeingRow, isListed, readAgeing } from '../../../services/parties/ageing.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { phoneText } from '../../../shared/search-text.ts';
import type { Shell } from '../context.ts';
import { aheadMarkup, knownByMarkup, namesakeMarkup } from '../daily/party-markup.ts';
import { figureCells } from '../figure-cells.ts';
import { type AgedParties, ageInSteps, type PartyKind } from './aged-parties.ts';

/** Who owes the business and whom it owes, and since when. */
export interface AgeingPageFunctions {
  /** Draws the page of the customers (`deb`) or of the suppliers. */
  renderLedger(kind: 'deb' | 'cred'): void;
  /** What the dashboard says of the customers, as rows. `rest` belongs between two questions to the book. */
  ageingSummary(rest: () => Promise<void>): Promise<string[]>;
}

/**
 * Merged into the shell's own interface, so that other sections can call these functions on the
 * shell with their types.
 */
declare module '../context.ts' {
  interface ShellFunctions extends AgeingPageFunctions {}
}

const SIDES = {
  deb: { list: 'customers', prefix: 'cu:' },
  cred: { list: 'suppliers', prefix: 'su:' },
} as const;
type Kind = PartyKind;

const NONE = '—';
/**
 * The name and five cells beside it. A status inside a party's row spans COLUMNS - 1, a row that
 * is only a status spans all six.
 */
const COLUMNS = 6;
/** With so many parties the list becomes long, however few of them are known yet. */
const MANY = 200;

export function installAgeingPages(shell: Shell): AgeingPageFunctions {
  const { $, D } = shell;
  const amount = (minor: bigint) => shell.dailyMinorDisplay(minor);

  function readyReader(): CanonicalReader {
    const reader = shell.canonicalRead();
    readyBook(reader);
    return reader;
  }

  // The list is taken once, before the first wait, so the customers who are filtered at the end
  // are the same list that was aged, even if D gets another one meanwhile.
  async function ageCustomers(rest: () => Promise<void>): Promise<Ageing> {
    const { customers } = D;
    let bands: AgedParties['bands'] = new Map();
    // Each step assigns the outer variable. The generator fills one map and yields it every time,
    // so after the last step it holds everybody; with no customers there is no step and the map
    // stays empty.
    for ({ bands } of ageInSteps(readyReader(), customers, { isCustomer: true, day: shell.isoToday() })) await rest();
    // What others have paid ahead makes no debt less.
    const owing = customers.filter(({ uid = '' }) => sum((bands.get(uid) ?? []).map(documentMoney.whole)) >= 0n);
    // A customer whose bands add up to less than zero is left out. With 500 owed in one band and
    // -800 in another the sum is -300, and neither figure reaches the totals of the summary.
    return readAgeing(owing, bands);
  }

  // Writes figures into the elements with these ids. An id that isn't on the page is passed over.
  function show(figures: Readonly<Record<string, string>>): void {
    for (const [id, figure] of Object.entries(figures)) {
      const place = $(`#${id}`);
      if (place) place.textContent = figure;
    }
  }

  // A party has figures only when its buckets are known and it isn't new. Otherwise one status
  // cell takes the place of them all, so that missing figures don't look like a debt of zero.
  function partyMarkup(kind: Kind, { party, buckets, total = 0n, isNew }: AgeingRow): string {
    const { list, prefix } = SIDES[kind];
    const key = prefix + party.c;
    const pill = shell.hasNamesake(D[list], party) ? namesakeMarkup(kind === 'cred') : '';
    // A band of 0n becomes a dash, but the total at the end is written as an amount even when it
    // is zero.
    const figures =
      buckets && !isNew
        ? figureCells([...buckets.map((minor) => (minor === 0n ? NONE : amount(minor))), amount(total)], AGES)
        : statusCell(isNew ? 'Pending sync: no balance yet' : 'Just added: counted once it is uploaded', COLUMNS - 1);
    return html`<tr data-led="${key}">
      <td class="named"><button type="button" class="link" data-led="${key}">${ownText(party.n)}</button> ${pill} ${total < 0n ? aheadMarkup(kind === 'cred') : ''}<br>${knownByMarkup(party)}</td>
      ${figures}</tr>`;
  }

  function drawSide(kind: Kind): void {
    const { parties, bands, isWhole } = shell.agedParties(kind);
    const { rows, totals, total, positiveCount, unavailable } = readAgeing(parties, bands);
    // A total needs every party: while the others are still being read, or one has no figures, all
    // totals show a dash and not a sum that is too small.
    const hasTotals = isWhole && unavailable === 0;
    const known = (minor: bigint) => (hasTotals ? amount(minor) : NONE);
    const end = [
      html`<tr class="total"><td class="named">${inMarkup('Total')}</td>${figureCells([...totals, total].map(known), AGES)}</tr>`,
      ...(unavailable > 0
        ? [statusRow(['Totals unavailable: {count} parties are pending sync.', { count: unavailable }], COLUMNS)]
        : []),
    ];
    // The list holds party rows and finished markup together. The total and the note are strings
    // already and are written as they are. The filter by isListed shortens only the list; the
    // totals were counted before it.
    writeRows<AgeingRow | string>(
      $(`#${kind}Table tbody`),
      [...rows.filter(isListed), ...end],
      (row) => (typeof row === 'string' ? row : partyMarkup(kind, row)),
      {
        // What a row is found by: name, phone and code. The closing rows give an empty text.
        textOf: (row) => (typeof row === 'string' ? '' : `${row.party.n} ${phoneText(row.party.p)} ${row.party.c}`),
        isLong: D[SIDES[kind].list].length >= MANY,
      },
    );
    // The figures above the table follow the same rule as the total row. totals[3] is the fourth
    // band, counted from zero.
    show({
      [`${kind}Total`]: known(total),
      [`${kind}90`]: known(totals[3] ?? 0n),
      [`${kind}Count`]: hasTotals ? String(positiveCount) : NONE,
    });
  }

  const summaryRow = (name: string, figures: readonly string[], kind = '') =>
    html`<tr class="${kind}"><td>${inMarkup(name)}</td>${figureCells(figures, [])}</tr>`;

  // One row for each band with its share of the total, then the total. With a total of zero the
  // last share is a dash, since there is nothing to be 100% of.
  function summaryRows({ totals, total, unavailable }: Ageing): string[] {
    if (unavailable > 0) return [statusRow('Aging totals unavailable while parties await sync.', 3)];
    return [
      ...totals.map((minor, band) =>
        summaryRow(AGEING_BANDS[band]?.title ?? '', [amount(minor), percentage(minor, total)]),
      ),
      summaryRow('Total', [amount(total), total === 0n ? NONE : '100.0%'], 'total'),
    ];
  }

  return {
    renderLedger(kind) {
      try {
        drawSide(kind);
      } catch (error) {
        // The table and the three figures are replaced together, or amounts of an earlier drawing
        // would stay beside the refusal.
        writeRows($(`#${kind}Table tbody`), [statusRow(refusal(error), COLUMNS)], (row) => row);
        show({ [`${kind}Total`]: NONE, [`${kind}90`]: NONE, [`${kind}Count`]: NONE });
      }
    },

    // A failure, also one of rest, resolves to a single status row, so the caller gets rows either
    // way.
    async ageingSummary(rest) {
      try {
        return summaryRows(await ageCustomers(rest));
      } catch (error) {
        return [statusRow(refusal(error), 3)];
      }
    },
  };
}

const refusal = (error: unknown): Phrase => reasonOf(error, 'It isn’t known how old the debts are');

/** The bands, by the headings that a phone has no room for. */
const AGES = AGEING_BANDS.map(({ short }) => short);

const statusCell = (phrase: Phrase, columns: number) =>
  safeHtml(html`<td colspan="${columns}" class="mt" role="status">${inMarkup(phrase)}</td>`);

const statusRow = (phrase: Phrase, columns: number) => html`<tr>${statusCell(phrase, columns)}</tr>`;
