/*
 * Carries a list from a spreadsheet into the book, and hands out a template to fill in beforehand.
 * A press on an import button notes its kind and opens the one file picker that all kinds share.
 * The picker's change event then leads through reading, parsing and review to the import itself.
 * The import functions come from globals, reached through forwarders that share the same few
 * helpers. Each time a tenant becomes active, the import controls are put where that user can
 * reach them.
 */
import { listText } from '../../../services/files/list-text.ts';
import { parseCSV } from '../../../services/files/shell-csv.ts';
import { LEDGER_NAMES } from '../../../services/imports/shell-chart-shaped-file.ts';
import { CANCELLED } from '../../../services/imports/shell-import/ask.ts';
import { importKind, rowsOfKind, TEMPLATES } from '../../../services/imports/shell-import/kinds.ts';
import type { ImportCSV } from '../../../services/imports/shell-import.ts';
import { applyPartyEdit } from '../../../services/parties/shell-party-edit.ts';
import { listen } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { normName } from '../lookups.ts';

/** Lists from a spreadsheet: templates to fill, and their import. */
export interface ImportFunctions {
  importCSV: ImportCSV;
  parseCSV(text: string): string[][];
  downloadTemplate(kind: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends ImportFunctions {}
}

export function installImports(shell: Shell): ImportFunctions {
  const { $, $$, D, platform, root, tap, toast } = shell;
  const picker = $<HTMLInputElement>('#csvFile');
  /** The list whose button was pressed last. */
  let pendingImport: string | null = null;

  const own = {
    LEDGER_NAMES,
    normName,
    parseCSV,
    root,
    editParty(party: Party, { name, ...more }: { name: string } & Partial<Party>, list: 'customers' | 'suppliers') {
      // Read at each call, so an edit uses whatever the shell holds by then, not what it held at
      // installation.
      const { editRecord } = shell;
      applyPartyEdit({ $, D, toast, normName, editRecord }, party, { name, opening: undefined }, list, more);
    },
  };

  const chartShapedFile = shellForwarder(() => globalThis.DodevaVhellChartShapedFile, shell, own);
  const partyShapedFile = shellForwarder(() => globalThis.DodevaVhellPartyShapedFile, shell, own);
  const openingBalanceLine = shellForwarder(() => globalThis.DodevaVhellOpeningBalanceLine, shell, own);
  // The forwarders build on one another: the line goes into the openings, and the openings into
  // the import, so their order here matters.
  const openings = { ...own, openingBalanceLine };
  const importOpeningBalances = shellForwarder(() => globalThis.DodevaVhellImportOpeningBalances, shell, openings);
  const importCSV = shellForwarder(() => globalThis.DodevaVhellImport, shell, {
    ...own,
    chartShapedFile,
    partyShapedFile,
    importOpeningBalances,
  });

  function downloadTemplate(kind: string): void {
    // An inherited name such as "constructor" would otherwise pass for a template. An unknown kind
    // saves nothing.
    const template = Object.hasOwn(TEMPLATES, kind) ? TEMPLATES[kind] : undefined;
    if (!template) return;
    void shell.saveFile(template.file, shell.toCSV(template.columns, template.examples), 'text/csv;charset=utf-8');
  }

  async function importFile(kind: string, file: File): Promise<void> {
    const bytes = await file.arrayBuffer().catch(() => null);
    if (!bytes) return toast('Could not read that file');
    let text: string;
    let rows: string[][];
    try {
      text = await listText(bytes);
      // The rows serve the review only; the import gets the whole text. An error in decoding,
      // parsing or picking rows ends here, before anything is imported.
      rows = rowsOfKind(kind, parseCSV(text));
    } catch (error) {
      return toast(reasonOf(error, ''), 8_000);
    }
    // With one row or none there is nothing to review, and the empty object still counts as
    // consent. A review without a result cancels the import.
    const review = rows.length > 1 ? await globalThis.DodevaVhellImport?.review(kind, file.name, rows) : {};
    if (!review) return toast(CANCELLED);
    // New names stand in the documents of all years, too, and what comes back is taken in behind them.
    if ((await shell.callIfThere('documentsForTap')) === false) return;
    // Only a plain false stops the import above; an undefined result lets it go on.
    toast('Checking and importing…');
    await importCSV(kind, text, review);
  }

  for (const button of $$('[data-tpl]')) {
    button.addEventListener('click', () => {
      tap();
      downloadTemplate(button.dataset.tpl ?? '');
    });
  }
  for (const button of $$('[data-imp]')) {
    button.addEventListener('click', () => {
      tap();
      pendingImport = button.dataset.imp ?? null;
      picker?.click();
    });
  }
  picker?.addEventListener('change', () => {
    const [file] = picker.files ?? [];
    const kind = pendingImport;
    // Cleared before the import begins, so each choice of a file needs its own button press.
    pendingImport = null;
    if (file && kind) void importFile(kind, file);
    // The same file may be chosen again.
    picker.value = '';
  });

  // Taken once, while all still stand together. Later calls move these same elements, and their
  // click listeners go with them.
  const [fresh, ...lists] = $('#startFresh')?.parentElement?.children ?? [];

  /** Accountants bring lists along, too, but have no settings of the business: theirs stand on Sync & Backup. */
  function placeLists(): void {
    if (shell.mayOpen('settings')) {
      fresh?.after(...lists);
      return;
    }
    $('#impAll')
      ?.closest('.set-b')
      ?.append(...lists);
    for (const button of $$('[data-tpl], [data-imp]')) {
      // A template button has no import kind of its own, so its template's kind stands in.
      const { tpl = '', imp = tpl } = button.dataset;
      // Whoever may not make one of them may not import them either.
      const single = importKind(imp)?.path.replace('/import', '').replace('/tax-', '/tax/');
      // For example, "/tax-x/import" becomes "/tax/x".
      if (single) button.dataset.posts = single;
    }
  }
  listen(platform.page, 'zarlen:tenant-active', placeLists);

  return { importCSV, parseCSV, downloadTemplate };
}
