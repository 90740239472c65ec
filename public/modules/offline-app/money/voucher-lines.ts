/*
 * Edits the lines of a journal voucher, with `JV_DRAFT` as the copy of what the fields on the page
 * hold. Handlers read the fields into the draft, change it, and redraw all rows, one party field
 * or just the totals. Amounts stay text as typed until `jvTotals` works out both sides in minor
 * units. `clear` only sets the draft, so `start` has to follow once the form is on the page; it
 * draws the rows and binds the handlers.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, say, tell } from '../../../core/phrases.ts';
import { type Choice, labelled, picker } from '../../../services/forms/shell-form-runtime.ts';
import { accountName } from '../../../services/ledger/account-name.ts';
import {
  jvBlankLine,
  jvControlKind,
  jvTotals,
  type PartyKind,
  type VoucherGround,
  type VoucherLine,
} from '../../../services/ledger/shell-journal-voucher.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/** The lines of the journal voucher that is open, with what they come to. */
export interface VoucherLines {
  /** Two empty ones, for the form that opens next. */
  clear(): void;
  /** Shows the lines and follows what is typed. */
  start(): void;
  /** Takes these in place of all others. */
  replace(lines: readonly VoucherLine[]): void;
  /** As they stand in the fields now. */
  read(): readonly VoucherLine[];
  /** The first account whose code means another one since it was offered: its name then. The line has to choose again. */
  takeOutMoved(): string | undefined;
}

const COLUMNS = { account: 'ac', debit: 'dr', credit: 'cr', party: 'pt' } as const satisfies Record<
  string,
  keyof VoucherLine
>;
type Column = keyof typeof COLUMNS;
/**
 * Counts from 0, so the debit of the second line is `jv-debit-1`. Ids follow the place and not the
 * line, which is why adding or removing one redraws all rows.
 */
const controlId = (column: Column, at: number) => `jv-${column}-${at}`;

export function voucherLines(shell: Shell, ground: VoucherGround): VoucherLines {
  const { $ } = shell;
  let JV_DRAFT: VoucherLine[] = [];
  /** The accounts as the person sees them. A download may give a code to another one meanwhile. */
  let offered: ReadonlyMap<string, string> = new Map();

  const controlOf = (column: Column, at: number) => $<HTMLInputElement>(`#${controlId(column, at)}`);

  /** Call it before every change of the lines, so that no drawing loses what was typed. */
  function readRows(): void {
    // The number of lines comes from the draft, their content from the page, and a missing control
    // reads as empty. Called before the rows are drawn, this would therefore blank the lines.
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
    // Replacing the markup destroys the focused field, so its id is noted here and the new field
    // with that id gets the focus back.
    const focused = document.activeElement?.id;
    const accounts = shell.uniqueAccounts().map((head): Choice => [head.c, `${head.c} — ${accountName(head)}`]);
    // Renewed with every draw, so that the names match the options just shown; `takeOutMoved`
    // compares with them later.
    offered = new Map(shell.uniqueAccounts().map(({ c, n }) => [c, n]));
    rows.innerHTML = JV_DRAFT.map((line, at) => rowMarkup(line, at, accounts)).join('');
    JV_DRAFT.forEach((line, at) => {
      // Values are set on the controls after drawing, so typed text doesn't have to go into the
      // markup. A line whose account asks for no party has no such control and is skipped there.
      for (const [column, field] of Object.entries(COLUMNS)) {
        const control = controlOf(column as Column, at);
        if (control) control.value = line[field];
      }
    });
    if (focused?.startsWith('jv-')) $(`#${focused}`)?.focus();
    drawMeter();
  }

  function rowMarkup(line: VoucherLine, at: number, accounts: readonly Choice[]): string {
    // The button to remove a line is drawn only from three lines up, so removing can't leave fewer
    // than two.
    const controls = [
      picker(controlId('account', at), 'Account', 'Select account…', accounts),
      amountMarkup('debit', at, 'Debit'),
      amountMarkup('credit', at, 'Credit'),
      html`<div class="jv-party">${safeHtml(partyMarkup(shell, line, at))}</div>`,
      JV_DRAFT.length > 2
        ? html`<button type="button" class="link" data-remove="${at}">${inMarkup('Remove line')}</button>`
        : '',
    ];
    const name = say(['Line {number}', { number: at + 1 }]);
    return html`<div class="jv-line" role="group" aria-label="${name}">${safeHtml(controls.join(''))}</div>`;
  }

  function drawMeter(): void {
    const meter = $('#jvMeter');
    if (!meter) return;
    // Working out the totals may throw. The meter then shows a sentence, and typing goes on
    // undisturbed.
    try {
      meter.innerHTML = meterMarkup(JV_DRAFT, ground);
    } catch {
      tell(meter, 'Exact currency amounts are unavailable');
    }
  }

  function bindRows(): void {
    // The listeners sit on the container, which stays while its rows are redrawn, so binding once
    // is enough. Binding twice would add two lines for one press of the add button.
    const rows = $('#jvLines');
    rows?.addEventListener('input', ({ target }) => {
      if (!(target instanceof HTMLInputElement)) return;
      readRows();
      drawMeter();
    });
    rows?.addEventListener('change', ({ target }) => {
      // A change in another control, such as the party picker, gives -1. `JV_DRAFT[-1]` is
      // undefined, so the handler then stops after reading the fields.
      const at = JV_DRAFT.findIndex((_, line) => target === controlOf('account', line));
      readRows();
      const line = JV_DRAFT[at];
      if (!line) return;
      // The party belonged to the former account; a customer must not stay on a line that now
      // moves the suppliers' account.
      line.pt = '';
      // Whoever still types in the search above the account stays there.
      const party = $(`#jvLines > :nth-child(${at + 1}) > .jv-party`);
      if (party) party.innerHTML = partyMarkup(shell, line, at);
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
      // Focus goes to the line that moved up. After removing the last of three, `at` is 2 and the
      // draft has 2 lines, so line index 1 gets it.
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

  return {
    clear() {
      JV_DRAFT = [jvBlankLine(), jvBlankLine()];
    },
    start() {
      drawRows();
      bindRows();
    },
    replace(lines) {
      // The array is copied because `push` and `splice` change it later, and the caller's list
      // should keep its length.
      JV_DRAFT = [...lines];
      drawRows();
    },
    read() {
      readRows();
      return JV_DRAFT;
    },
    takeOutMoved() {
      // If code 1010 was offered as Cash and now means Bank, the line loses its account and Cash
      // is returned. A code that no longer finds an account counts as moved too.
      const moved = JV_DRAFT.find(({ ac }) => ac && shell.acctOf(ac)?.n !== offered.get(ac));
      if (!moved) return undefined;
      const name = offered.get(moved.ac) ?? moved.ac;
      moved.ac = '';
      drawRows();
      return name;
    },
  };
}

function amountMarkup(column: 'debit' | 'credit', at: number, label: string): string {
  const id = controlId(column, at);
  const attributes = safeHtml('inputmode="decimal" autocomplete="off" dir="ltr" placeholder="0"');
  return labelled(id, label, html`<input id="${id}" ${attributes}>`);
}

/** Only the account of customers or suppliers asks whose balance moves. */
function partyMarkup(shell: Shell, { ac }: VoucherLine, at: number): string {
  const kind = jvControlKind(shell.acctOf(ac));
  if (!kind) return '';
  const list = partiesOf(shell, kind);
  // Only parties that the server has, or that are on their way to it, can be named. If none is
  // left, a hint replaces the picker.
  const known = list
    .filter((party) => isOnServer(party) || shell.isOnItsWay(party))
    .map((party): Choice => [party.c, shell.partyLabel(list, party)]);
  if (known.length > 0) {
    return picker(controlId('party', at), kind === 'customer' ? 'Customer' : 'Supplier', `Select ${kind}…`, known);
  }
  const sentence = `No synced ${kind} to name yet. Upload your ${kind}s first — a control account line has to say whose balance it moves.`;
  return html`<p class="hint">${inMarkup(sentence)}</p>`;
}

/** What the lines come to, and whether both sides agree. */
function meterMarkup(lines: readonly VoucherLine[], ground: VoucherGround): string {
  const { debit, credit, isUnreadable } = jvTotals(lines, ground);
  if (isUnreadable) return html`<b>${inMarkup('Check the amounts')}</b><span>${inMarkup('not a figure')}</span>`;
  const figure = (label: string, minor: bigint) =>
    html`<span>${inMarkup(label)} <b class="num">${ground.majorOf(minor)}</b></span>`;
  // Equal sides count only above zero: an empty voucher shows a difference of 0, not the badge.
  // Debits of 5000 and credits of 3000 show a difference of 2000 minor units, without a sign
  // whichever side is larger.
  const verdict =
    debit === credit && debit > 0n
      ? html`<span class="badge badge--ok">${inMarkup('Balanced')}</span>`
      : figure('Difference', debit > credit ? debit - credit : credit - debit);
  return figure('Debits', debit) + figure('Credits', credit) + verdict;
}

export const partiesOf = ({ D }: Shell, kind: PartyKind): readonly Party[] =>
  kind === 'customer' ? D.customers : D.suppliers;
