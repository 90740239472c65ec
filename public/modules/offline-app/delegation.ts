import { chooseInterface } from '../../services/frame/shell-workspace/interface-choice.ts';
import type { SearchKind } from '../../services/search/header-search-records.ts';
import type { InterfaceModeName } from '../../shared/interface-mode.ts';
import type { ShellSettings } from '../../shared/shell-records.ts';
import type { Shell } from './context.ts';

declare module '../../shared/shell-records.ts' {
  interface ShellSettings {
    /** The invoice for which the return form opens: "u:" and its server id, or its number. */
    returnInv?: string;
  }
}

/** The screens to which the forms of these documents lead. Where one is missing, its work is begun at once. */
const ENTERED_ON: Readonly<Record<string, string>> = { inv: 'salesnew', bill: 'billsserver' };

/** What a click on the data attributes of the shell's markup does. */
export function installDelegation(shell: Shell): Record<string, never> {
  const { S, callIfThere, tap } = shell;

  /** Gives true when the search for further attributes goes on. */
  type Act = (element: HTMLElement, value: string, event: Event) => unknown;

  /**
   * The first attribute that is found acts: a button that edits a record lies inside the row that opens its ledger, and one that
   * opens an account's ledger inside the row that edits the account.
   */
  const ACTS: readonly (readonly [attribute: string, act: Act])[] = [
    ['data-close', closeSheet],
    ['data-retry-book', retryBook],
    ['data-sheet', openForm],
    ['data-toggle', (_, name) => callIfThere('turnSetting', name)],
    ['data-coa', (_, filter) => filterChart(filter)],
    ['data-return', startReturn],
    ['data-reverse-doc', reverseDocument],
    ['data-edit', editRecord],
    ['data-led', (_, key) => ticked('openLedger', key)],
    ['data-acc', (_, code) => ticked('openAccountHead', code)],
    ['data-document', openDocument],
    ['data-entry', (_, id) => ticked('openEntry', id)],
    ['data-rep', (_, key) => ticked('renderReport', key)],
    ['data-quick', openForm],
    ['data-go', (_, page) => openPage(page)],
    ['data-interface-choice', (_, mode) => chooseInterface(mode as InterfaceModeName)],
  ];

  document.addEventListener('click', (event) => {
    const { target } = event;
    if (!(target instanceof Element)) return;
    for (const [attribute, act] of ACTS) {
      const element = target.closest<HTMLElement>(`[${attribute}]`);
      if (element && act(element, element.getAttribute(attribute) ?? '', event) !== true) return;
    }
  });

  function ticked(name: 'openAccountHead' | 'openLedger' | 'openEntry' | 'renderReport', value: string): void {
    tap();
    callIfThere(name, value);
  }

  function closeSheet(element: HTMLElement): boolean {
    const sheet = element.closest<HTMLElement>('.sheetwrap');
    if (!sheet || element.closest('.overlay')) return true;
    if (globalThis.ZarlenDismissal) globalThis.ZarlenDismissal.dismiss(sheet);
    else globalThis.DodevaVhellDismissal?.close(sheet);
    return true;
  }

  async function retryBook(): Promise<void> {
    await globalThis.__zarlenBootCanonicalDatabase?.();
    callIfThere('redrawPage', 'reports');
  }

  function openForm(control: HTMLElement, kind: string): void {
    tap();
    const screen = ENTERED_ON[kind];
    if (!screen) {
      callIfThere('openFormFrom', control, kind);
      return;
    }
    shell.closeSheets();
    if (kind === 'inv' && S.biz === 'retail' && shell.mayOpen('pos')) shell.go('pos');
    else if (!callIfThere('openInstead', screen)) callIfThere('openForm', kind);
  }

  function filterChart(filter: string): void {
    tap();
    S.coaFilter = filter as ShellSettings['coaFilter'];
    callIfThere('renderCOA');
  }

  async function startReturn(element: HTMLElement, number: string, event: Event): Promise<void> {
    tap();
    stop(event);
    if (callIfThere('areDocumentsComing') && !(await shell.documentsForTap())) return;
    const { returnUid } = element.dataset;
    const invoice = returnUid ? shell.invByUid(returnUid) : shell.invByNo(number);
    if (!invoice) {
      shell.toast('That invoice is no longer here');
      return;
    }
    S.returnInv = invoice.uid ? `u:${invoice.uid}` : invoice.no;
    shell.closeSheets();
    callIfThere('openForm', 'return');
  }

  function reverseDocument(element: HTMLElement, document: string, event: Event): void {
    tap();
    stop(event);
    const [type = '', id = ''] = document.split('/');
    callIfThere('reverseDocument', type, id, element);
  }

  /** The value is the kind of document and its id: "sales/0190…". */
  function openDocument(element: HTMLElement, document: string): void {
    tap();
    const [kind, id = ''] = document.split('/');
    const label = element.textContent.trim();
    void shell.openRecord({ kind: kind as SearchKind, id, label, source: 'online' });
  }

  function editRecord(element: HTMLElement, kind: string, event: Event): void {
    tap();
    stop(event);
    callIfThere('openEditor', kind, element.dataset.code ?? '');
  }

  function openPage(page: string): void {
    if (!S.authed && !S.offlineSession) return;
    tap();
    shell.goByTap(page);
  }

  return {};
}

function stop(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}
