import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say, tell } from '../../../core/phrases.ts';
import {
  type Choice,
  dateField,
  fieldForm,
  fieldId,
  labelled,
  markupField,
  picker,
  textField,
} from '../../../services/forms/shell-form-runtime.ts';
import { accountName } from '../../../services/ledger/account-name.ts';
import {
  jvBlankLine,
  jvBuildLines,
  jvControlKind,
  jvTotals,
  type PartyKind,
  type VoucherGround,
  type VoucherLine,
} from '../../../services/ledger/shell-journal-voucher.ts';
import type { JournalPoster } from '../../../services/ledger/shell-reviewed-journal.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import type { SpokenEntry } from '../../../shared/voice-entry.ts';
import type { Shell } from '../context.ts';
import { spokenFields } from './spoken-entry.ts';

/** The journal entry of any number of lines, and its rules for whoever posts a journal entry in another way. */
export interface JournalVoucherFunctions {
  /** Minor units of a typed amount, without sign or commas; null when it is none. Nothing is rounded. */
  jvMinor(text: string): bigint | null;
  /** The lines for the poster, or why the entry can't be posted. */
  jvBuildLines(lines: readonly VoucherLine[]): ReturnType<typeof jvBuildLines>;
  /** Puts these lines and this narration into the journal voucher that is open, in place of what it holds. */
  fillJournalVoucher(lines: readonly VoucherLine[], narration: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends JournalVoucherFunctions {}
}

const AMOUNT = /^(?:0|[1-9]\d*)(?:\.\d+)?$/;
const EXAMPLE = 'e.g. Paid Ahmed 1000 from petty cash for entertainment';

const COLUMNS = { account: 'ac', debit: 'dr', credit: 'cr', party: 'pt' } as const satisfies Record<
  string,
  keyof VoucherLine
>;
type Column = keyof typeof COLUMNS;
const controlId = (column: Column, at: number) => `jv-${column}-${at}`;

export function installJournalVoucher(shell: Shell): JournalVoucherFunctions {
  const { $, D, FORMS_STATE: FORMS } = shell;
  let JV_DRAFT: VoucherLine[] = [];
  let post: JournalPoster | undefined;
  /** The accounts as the person sees them. A download may give a code to another one meanwhile. */
  let offered: ReadonlyMap<string, string> = new Map();

  function jvMinor(text: string): bigint | null {
    const typed = text.trim();
    const minor = AMOUNT.test(typed) ? shell.exactMoneyText(typed) : null;
    return typeof minor === 'bigint' ? minor : null;
  }

  const partiesOf = (kind: PartyKind) => (kind === 'customer' ? D.customers : D.suppliers);

  const figureOf = (minor: bigint) => documentMoney.amount(shell.majorOf(minor));

  const ground: VoucherGround = {
    acctOf: shell.acctOf,
    readAmount: jvMinor,
    partyByCode: (kind, code) => shell.partyByCode(partiesOf(kind), code) ?? undefined,
    majorOf: figureOf,
  };

  // The rows

  const controlOf = (column: Column, at: number) => $<HTMLInputElement>(`#${controlId(column, at)}`);

  /** Belongs before every change of the lines, so that no drawing loses what was typed. */
  function readRows(): void {
    JV_DRAFT = JV_DRAFT.map((_, at) => ({
      ac: controlOf('account', at)?.value ?? '',
      dr: controlOf('debit', at)?.value ?? '',
      cr: controlOf('credit', at)?.value ?? '',
      pt: controlOf('party', at)?.value ?? '',
    }));
  }

  function drawRows(): void {
    const rows = $('#jvLines');
    if (!rows) return;
    const focused = document.activeElement?.id;
    const accounts = shell.uniqueAccounts().map((head): Choice => [head.c, `${head.c} — ${accountName(head)}`]);
    offered = new Map(shell.uniqueAccounts().map(({ c, n }) => [c, n]));
    rows.innerHTML = JV_DRAFT.map((line, at) => rowMarkup(line, at, accounts)).join('');
    JV_DRAFT.forEach((line, at) => {
      for (const [column, field] of Object.entries(COLUMNS)) {
        const control = controlOf(column as Column, at);
        if (control) control.value = line[field];
      }
    });
    if (focused?.startsWith('jv-')) $(`#${focused}`)?.focus();
    drawMeter();
  }

  function rowMarkup(line: VoucherLine, at: number, accounts: readonly Choice[]): string {
    const controls = [
      picker(controlId('account', at), 'Account', 'Select account…', accounts),
      amountMarkup('debit', at, 'Debit'),
      amountMarkup('credit', at, 'Credit'),
      html`<div class="jv-party">${safeHtml(partyMarkup(line, at))}</div>`,
      JV_DRAFT.length > 2
        ? html`<button type="button" class="link" data-remove="${at}">${inMarkup('Remove line')}</button>`
        : '',
    ];
    const name = say(['Line {number}', { number: at + 1 }]);
    return html`<div class="jv-line" role="group" aria-label="${name}">${safeHtml(controls.join(''))}</div>`;
  }

  /** Only the account of customers or suppliers asks whose balance moves. */
  function partyMarkup({ ac }: VoucherLine, at: number): string {
    const kind = jvControlKind(shell.acctOf(ac));
    if (!kind) return '';
    const list = partiesOf(kind);
    const known = list.filter(isOnServer).map((party): Choice => [party.c, shell.partyLabel(list, party)]);
    if (known.length > 0) {
      return picker(controlId('party', at), kind === 'customer' ? 'Customer' : 'Supplier', `Select ${kind}…`, known);
    }
    const sentence = `No synced ${kind} to name yet. Upload your ${kind}s first — a control account line has to say whose balance it moves.`;
    return html`<p class="hint">${inMarkup(sentence)}</p>`;
  }

  function drawMeter(): void {
    const meter = $('#jvMeter');
    if (!meter) return;
    try {
      meter.innerHTML = meterMarkup();
    } catch {
      tell(meter, 'Exact currency amounts are unavailable');
    }
  }

  function meterMarkup(): string {
    const { debit, credit, isUnreadable } = jvTotals(JV_DRAFT, ground);
    if (isUnreadable) return html`<b>${inMarkup('Check the amounts')}</b><span>${inMarkup('not a figure')}</span>`;
    const figure = (label: string, minor: bigint) =>
      html`<span>${inMarkup(label)} <b class="num">${figureOf(minor)}</b></span>`;
    const verdict =
      debit === credit && debit > 0n
        ? html`<span class="badge badge--ok">${inMarkup('Balanced')}</span>`
        : figure('Difference', debit > credit ? debit - credit : credit - debit);
    return figure('Debits', debit) + figure('Credits', credit) + verdict;
  }

  function bindRows(): void {
    const rows = $('#jvLines');
    rows?.addEventListener('input', ({ target }) => {
      if (!(target instanceof HTMLInputElement)) return;
      readRows();
      drawMeter();
    });
    rows?.addEventListener('change', ({ target }) => {
      const at = JV_DRAFT.findIndex((_, line) => target === controlOf('account', line));
      readRows();
      const line = JV_DRAFT[at];
      if (!line) return;
      line.pt = '';
      // Whoever still types in the search above the account stays there.
      const party = $(`#jvLines > :nth-child(${at + 1}) > .jv-party`);
      if (party) party.innerHTML = partyMarkup(line, at);
      drawMeter();
    });
    rows?.addEventListener('click', ({ target }) => {
      const remove = target instanceof Element ? target.closest<HTMLElement>('[data-remove]') : null;
      if (!remove) return;
      shell.tap();
      readRows();
      const at = Number(remove.dataset.remove);
      JV_DRAFT.splice(at, 1);
      drawRows();
      controlOf('account', Math.min(at, JV_DRAFT.length - 1))?.focus();
    });
    $('#jvAdd')?.addEventListener('click', () => {
      shell.tap();
      readRows();
      JV_DRAFT.push(jvBlankLine());
      drawRows();
      controlOf('account', JV_DRAFT.length - 1)?.focus();
    });
  }

  // The form

  function fillFromEntry({ amount, debit, credit, narration }: SpokenEntry): readonly Phrase[] {
    JV_DRAFT = [
      { ...jvBlankLine(), ac: debit?.code ?? '', dr: amount ?? '' },
      { ...jvBlankLine(), ac: credit?.code ?? '', cr: amount ?? '' },
    ];
    drawRows();
    if (narration) writeNarration(narration);
    return [];
  }

  function writeNarration(text: string): void {
    const field = $<HTMLInputElement>(`#${fieldId('memo')}`);
    if (field) field.value = text;
  }

  FORMS.jv = fieldForm(shell, {
    t: 'New Journal Entry',
    s: 'Split the entry across as many accounts as it needs. Debits must equal credits.',
    fields() {
      JV_DRAFT = [jvBlankLine(), jvBlankLine()];
      return {
        ...spokenFields('Say the entry', EXAMPLE, 'Fill the entry from these words'),
        date: dateField('Date'),
        memo: textField('Narration', { example: 'e.g. Rent accrual for August' }),
        lines: markupField(html`<div class="jv-lines" id="jvLines"></div>
          <button type="button" class="btn" id="jvAdd">${inMarkup('+ Add line')}</button>
          <p class="jv-meter" id="jvMeter"></p>`),
      };
    },
    live() {
      post = shell.reviewedShellJournal();
      drawRows();
      bindRows();
      shell.bindSpokenEntry({
        accounts: shell.uniqueAccounts,
        fill: fillFromEntry,
        ready: 'Check the lines below, then tap Save.',
      });
    },
    async save({ date, memo }) {
      readRows();
      const moved = JV_DRAFT.find(({ ac }) => ac && shell.acctOf(ac)?.n !== offered.get(ac));
      if (moved) {
        const name = offered.get(moved.ac) ?? moved.ac;
        moved.ac = '';
        drawRows();
        shell.toast(['"{name}" has changed in the chart of accounts. Choose the account again.', { name }]);
        return false;
      }
      const built = jvBuildLines(JV_DRAFT, ground);
      if ('error' in built) {
        shell.toast(built.error);
        return false;
      }
      // The books are kept in English, whatever the screen speaks.
      const spec = { lines: built.lines, memo: memo || 'Manual entry', entryDate: date };
      return post ? post(spec) : false;
    },
  });

  return {
    jvMinor,
    jvBuildLines: (lines) => jvBuildLines(lines, ground),
    fillJournalVoucher(lines, narration) {
      JV_DRAFT = lines.map((line) => ({ ...line }));
      drawRows();
      writeNarration(narration);
    },
  };
}

function amountMarkup(column: 'debit' | 'credit', at: number, label: string): string {
  const id = controlId(column, at);
  const attributes = safeHtml('inputmode="decimal" autocomplete="off" dir="ltr" placeholder="0"');
  return labelled(id, label, html`<input id="${id}" ${attributes}>`);
}
