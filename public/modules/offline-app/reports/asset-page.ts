import { element } from '../../../core/element.ts';
import { writeRows } from '../../../core/long-list.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup, ownText, say, tell } from '../../../core/phrases.ts';
import { assetSchedule, assetTotals, ownedAssets } from '../../../services/reports/registers.ts';
import { amountsIn } from '../../../services/reports/report.ts';
import type { ReportRow } from '../../../shared/drawn-report.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { FixedAsset } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { figureCells } from '../figure-cells.ts';

/** What the business owns: the register, and above it what the books say of all of it. */
export interface AssetPageFunctions {
  renderAssets(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends AssetPageFunctions {}
}

const COST = '1500';
const WRITTEN_OFF = '1590';
const COLUMNS = 8;
const AMOUNTS = ['Cost', 'Acc. Dep'];

export function installAssetPage(shell: Shell): AssetPageFunctions {
  const { $, D, S } = shell;
  /** Each that was added here stands out once. */
  const seen = new WeakSet<FixedAsset>();

  /** Undefined while the books can't say it. */
  function inLedger(): { cost: bigint; written: bigint } | undefined {
    if (!shell.canonicalFiguresReady()) return undefined;
    try {
      return { cost: shell.accountNaturalMinor(COST), written: -shell.accountNaturalMinor(WRITTEN_OFF) };
    } catch {
      return undefined;
    }
  }

  function assetMarkup({ c: [code, name, kind, ...others] }: ReportRow, asset: FixedAsset): string {
    const method = others.pop();
    const isNew = asset.fresh && !seen.has(asset) && shell.shownPage() === 'assets';
    if (isNew) seen.add(asset);
    return html`<tr class="${isNew ? 'new' : ''}"><td>${code}</td>
      <td><b>${ownText(String(name))}</b></td><td>${inMarkup(String(kind))}</td><td class="muted">${shell.dailyDate(asset.dt)}</td>
      ${figureCells(others, AMOUNTS)}<td><small>${inMarkup(String(method))}</small></td></tr>`;
  }

  function totalMarkup({ c: [, label, , ...others] }: ReportRow): string {
    return html`<tr class="total"><td colspan="4">${label}</td>${figureCells(others.slice(0, -1), AMOUNTS)}<td></td></tr>`;
  }

  /** Gives what the register is worth after depreciation, or why that can't be compared with the ledger. */
  function drawRegister(): bigint | string {
    const body = $('#faTable tbody');
    const assets = ownedAssets(D.assets);
    if (assets.length === 0) {
      writeRows(body, [shell.noRows(COLUMNS, say('No fixed assets yet.'))], String);
      return 0n;
    }
    try {
      const totals = assetTotals(assets, S.cur);
      const rows = assetSchedule(assets, S.cur);
      writeRows(
        body,
        rows.map((row, at) => ({ row, asset: assets[at] })),
        ({ row, asset }) => (asset ? assetMarkup(row, asset) : totalMarkup(row)),
        { textOf: ({ row }) => row.c.join(' ') },
      );
      if (totals.some(({ currency }) => currency !== S.cur)) return 'Unavailable';
      return totals.reduce((sum, { cost, written }) => sum + cost - written, 0n);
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
      const worth = drawRegister();
      const ledger = inLedger();
      const { plain } = amountsIn(S.cur);
      const figures = {
        faCost: ledger && plain(ledger.cost),
        faAcc: ledger && plain(ledger.written),
        faNbv: ledger && plain(ledger.cost - ledger.written),
        faCount: String(ownedAssets(D.assets).length),
      };
      for (const [id, figure] of Object.entries(figures)) {
        const place = $(`#${id}`);
        if (place) place.textContent = figure ?? say('Unavailable');
      }

      const note = noteBelow();
      const gap = typeof worth === 'bigint' && ledger ? worth - (ledger.cost - ledger.written) : 0n;
      if (typeof worth === 'string') tell(note, worth);
      else if (gap === 0n) note?.replaceChildren();
      else {
        tell(note, 'The register differs from the ledger by', `${plain(gap)}.`, 'The cards show the ledger.');
      }
      if (note) note.hidden = !note.textContent;
    },
  };
}
