/*
 * Draws the register of fixed assets, the four figures that go with it, and a note where register
 * and ledger disagree. `drawRegister` writes the table and gives back either the totals or, as a
 * string, the reason why there are none; `renderAssets` tells the two apart by type and words the
 * figures and the note accordingly. The ledger is read apart from this, and a ledger that can't be
 * read leaves the table as it is. Between two drawings only `seen` is kept.
 */
import { AccountCode } from '../../../../packages/accounting-core/chart.ts';
import { element } from '../../../core/element.ts';
import { writeRows } from '../../../core/long-list.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup, ownText, say, tell } from '../../../core/phrases.ts';
import { type AssetTotal, assetSchedule, assetTotals, ownedAssets } from '../../../services/reports/registers.ts';
import { amountsIn } from '../../../services/reports/report.ts';
import type { ReportRow } from '../../../shared/drawn-report.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { FixedAsset } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { figureCells } from '../figure-cells.ts';

/** What the business owns, and what all of it comes to. */
export interface AssetPageFunctions {
  renderAssets(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends AssetPageFunctions {}
}

const COLUMNS = 8;
/** The register says what there is; what was paid for it is posted apart. */
const UNPOSTED = 'What you paid for it is entered separately.';
const AMOUNTS = ['Cost', 'Acc. Dep'];

export function installAssetPage(shell: Shell): AssetPageFunctions {
  const { $, D, S } = shell;
  /** Each that was added here stands out once. */
  const seen = new WeakSet<FixedAsset>();

  /** Undefined while the books can't say it. */
  function inLedger(): { cost: bigint; written: bigint } | undefined {
    if (!shell.canonicalFiguresReady()) return undefined;
    try {
      // Depreciation is turned round so that what was written off is positive, as in the register:
      // with a cost of 100000 and -30000 on the account, `written` is 30000 and the ledger's worth
      // 70000.
      return {
        cost: shell.accountNaturalMinor(AccountCode.FixedAssets),
        written: -shell.accountNaturalMinor(AccountCode.AccumulatedDepreciation),
      };
    } catch {
      return undefined;
    }
  }

  // A row's cells are code, name and kind, then the figures, and the method last. `others` is a
  // new array, so taking the method off it leaves the report's row whole.
  function assetMarkup({ c: [code, name, kind, ...others] }: ReportRow, asset: FixedAsset): string {
    const method = others.pop();
    // Drawing the page while another is shown must not use up the one time that an asset stands
    // out.
    const isNew = asset.fresh && !seen.has(asset) && shell.shownPage() === 'assets';
    if (isNew) seen.add(asset);
    return html`<tr class="${isNew ? 'new' : ''}"><td>${code}</td>
      <td class="named"><b>${ownText(String(name))}</b></td><td>${inMarkup(String(kind))}</td><td class="muted">${shell.dailyDate(asset.dt)}</td>
      ${figureCells(others, AMOUNTS)}<td><small>${inMarkup(String(method))}</small></td></tr>`;
  }

  // The last cell is dropped, since a total has no method. The label spans the four columns before
  // the figures.
  function totalMarkup({ c: [, label, , ...others] }: ReportRow): string {
    return html`<tr class="total"><td colspan="4" class="named">${label}</td>${figureCells(others.slice(0, -1), AMOUNTS)}<td></td></tr>`;
  }

  /** Gives what the register comes to, or why nobody can say. */
  function drawRegister(): readonly AssetTotal[] | string {
    const body = $('#faTable tbody');
    const assets = ownedAssets(D.assets);
    // An empty register is no failure: it gives totals like any other, and the figures don't read
    // 'Unavailable'.
    if (assets.length === 0) {
      writeRows(body, [shell.noRows(COLUMNS, say('No fixed assets yet.'))], String);
      return assetTotals([], S.cur);
    }
    try {
      // Totals and rows are both worked out before the table is touched, so if either fails, the
      // reason stands there alone.
      const totals = assetTotals(assets, S.cur);
      const rows = assetSchedule(assets, S.cur);
      // Relies on the schedule keeping the order of the assets and putting its totals after them.
      // With 3 assets, rows 0 to 2 find theirs, and row 3 finds none and is drawn as a total.
      writeRows(
        body,
        rows.map((row, at) => ({ row, asset: assets[at] })),
        ({ row, asset }) => (asset ? assetMarkup(row, asset) : totalMarkup(row)),
        { textOf: ({ row }) => row.c.join(' ') },
      );
      return totals;
    } catch (error) {
      const reason = reasonOf(error, 'Unavailable');
      writeRows(body, [shell.noRows(COLUMNS, say(reason))], String);
      return reason;
    }
  }

  function noteBelow(): HTMLElement | null {
    const known = $('#faLedgerNote');
    if (known) return known;
    const note = element('p', { id: 'faLedgerNote', class: 'note', role: 'status' });
    $('#faTable')?.closest('.card')?.append(note);
    return note;
  }

  return {
    renderAssets() {
      const totals = drawRegister();
      const isKnown = typeof totals !== 'string';
      // True also for no totals at all, as `every` is on an empty list.
      const isHome = isKnown && totals.every(({ currency }) => currency === S.cur);
      /** Nothing is converted: each currency has its own sum. */
      const sumOf = (amount: (total: AssetTotal) => bigint) =>
        isKnown
          ? totals
              .map((total) => (isHome ? '' : `${total.currency} `) + amountsIn(total.currency).plain(amount(total)))
              .join(' · ')
          : say('Unavailable');
      // The net figure is subtracted within each currency before the sums are joined into text.
      // The count doesn't depend on the totals and is shown even when they fail.
      const figures = {
        faCost: sumOf(({ cost }) => cost),
        faAcc: sumOf(({ written }) => written),
        faNbv: sumOf(({ cost, written }) => cost - written),
        faCount: String(ownedAssets(D.assets).length),
      };
      for (const [id, figure] of Object.entries(figures)) {
        const place = $(`#${id}`);
        if (place) place.textContent = figure;
      }

      const note = noteBelow();
      const ledger = inLedger();
      const worth = isHome ? totals.reduce((sum, { cost, written }) => sum + cost - written, 0n) : undefined;
      // In minor units: a register worth 70000 against a ledger worth 60000 leaves 10000 to tell.
      // If another currency is among the totals, or the ledger can't be read, there is nothing to
      // compare; the gap is then 0 and the note stays empty.
      const gap = worth !== undefined && ledger ? worth - (ledger.cost - ledger.written) : 0n;
      if (!isKnown) tell(note, totals);
      else if (gap === 0n) note?.replaceChildren();
      else tell(note, 'The register differs from the ledger by', `${amountsIn(S.cur).plain(gap)}.`, UNPOSTED);
      if (note) note.hidden = !note.textContent;
    },
  };
}
