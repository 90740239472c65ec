/*
 * Registers two forms with the shell: one opens a new account, the other renames, regroups or
 * deletes an existing one. In both, a change of classification refills the list of
 * sub-classifications; the first form also shows the code that would come next. The forms read and
 * check what was typed, then leave the change of the chart to the shell's account functions. Which
 * controls the second form offers depends on whether the account is protected or has activity.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, say } from '../../../core/phrases.ts';
import { confirm } from '../../../core/questions.ts';
import {
  type Choice,
  chipsField,
  choiceField,
  fieldForm,
  fieldId,
  markupField,
  moneyField,
  noteField,
  optionsMarkup,
  refuseField,
  textField,
} from '../../../services/forms/shell-form-runtime.ts';
import { CLS } from '../../../shared/account-classes.ts';
import { REGROUPED } from '../../../shared/fiscal-periods.ts';
import type { AccountClass, AccountHead } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { finishSave } from './finish-save.ts';

const CLASSES = Object.keys(CLS) as AccountClass[];
const CLASS_CHOICES: readonly Choice[] = CLASSES.map((kind) => [kind, CLS[kind].label]);
/**
 * Under what a new account of a class mostly stands, where that isn't the first of its list. Bills alone move accounts payable, tips
 * belong to the staff, and what goods have cost has its account. Of an asset nobody can tell: a van would count as money.
 */
const USUAL_SUBS: Readonly<Partial<Record<AccountClass, string>>> = {
  asset: '',
  liability: 'Accrued Expense',
  expense: 'Operating Expense',
};
/**
 * `??` keeps the empty text of an asset, which stands for "not chosen yet"; with `||` the first
 * sub-classification would be picked unasked.
 */
const usualSub = (kind: AccountClass) => USUAL_SUBS[kind] ?? CLS[kind].sub[0] ?? '';
/** What an account may stand under. One that came from the server stands under nothing until somebody chooses. */
const subChoices = (kind: AccountClass, chosen = usualSub(kind)): readonly Choice[] => [
  ...(CLS[kind].sub.includes(chosen) ? [] : [[chosen, chosen || '—'] as const]),
  ...CLS[kind].sub.map((sub): Choice => [sub, sub]),
];

/** A new account, and the form in which one is changed or deleted. */
export function installAccountForms(shell: Shell): object {
  const { $, $$, FORMS_STATE: FORMS } = shell;

  // The old options belong to another class, so they are replaced and an earlier choice is dropped
  // for the usual one.
  function offerSubs(kind: AccountClass): void {
    const select = $(`#${fieldId('sub')}`);
    if (select) select.innerHTML = optionsMarkup(subChoices(kind), { value: usualSub(kind) });
  }

  // Only a preview: nothing is reserved by showing the code. A dash stands there when the series
  // of the class is full.
  const codeLine = (kind: AccountClass) => {
    const { label, base } = CLS[kind];
    const series = ['{type} · {base} series', { type: say(label), base }] as const;
    return html`${inMarkup('Account code')} <b class="num">${shell.nextAccountCode(kind) ?? '—'}</b>
      <span class="pill">${inMarkup(series)}</span>`;
  };

  FORMS.account = fieldForm(shell, {
    t: 'New Account',
    s: 'Pick the classification — the code is generated from it.',
    // The sub-classification and the code are first drawn for an asset; `live` redraws them once
    // another chip is chosen, so all three must begin with the same class.
    fields: () => ({
      kind: chipsField('Classification', CLASS_CHOICES),
      sub: choiceField('Sub-classification', subChoices('asset'), { needs: 'Choose what kind of account it is' }),
      code: markupField(html`<p id="${fieldId('code')}" role="status">${safeHtml(codeLine('asset'))}</p>`),
      name: textField('Account name', { example: 'e.g. Petty Cash', needs: 'Enter an account name' }),
      opening: moneyField('Opening balance', { allowNegative: true }),
      note: noteField('What is in it today, if anything.'),
    }),
    // Only the list and the code line are redrawn, so a name or balance already typed stays.
    live() {
      for (const chip of $$<HTMLInputElement>(`[name="${fieldId('kind')}"]`)) {
        chip.addEventListener('change', () => {
          const kind = chip.value as AccountClass;
          offerSubs(kind);
          const line = $(`#${fieldId('code')}`);
          if (line) line.innerHTML = codeLine(kind);
        });
      }
    },
    save({ kind, sub, name, opening }) {
      // Checked before the account is created, because createAccountHead adds it to the book at
      // once and a refusal afterwards would leave it there.
      if (opening.minor !== 0n && (kind === 'revenue' || kind === 'expense')) {
        return refuseField(shell, 'opening', 'An account for income or expenses begins at 0.');
      }
      // The next free code is found anew: somebody may have taken the one on screen.
      const head = shell.createAccountHead(kind as AccountClass, sub, name, opening.major);
      // Null also comes back for an empty name or an unknown class, but the form asks for a name
      // and offers only known classes, so a full series is what remains to be told.
      if (head) {
        const { label } = CLS[head.k];
        const message = ['{type} account {code} created', { type: say(label), code: head.c }] as const;
        return finishSave(shell, { page: 'coa', added: ['account', head.c], message });
      }
      return refuseField(
        shell,
        'kind',
        'All codes of this classification are taken. Rename an unused account instead.',
      );
    },
  });

  /** Whether closed statements tell of an account: where it stands in them changes with the chart. */
  function isInClosedBooks(code: string): boolean {
    // Every status but 'open' counts as closed.
    const closed = (shell.D.periods ?? []).filter(({ st }) => st !== 'open');
    // Without closed periods or activity the answer is no, and the postings needn't be read.
    if (closed.length === 0 || !shell.headHasActivity(code)) return false;
    try {
      // The first posting is taken as the earliest. It touches each closed period that ends on
      // that day or later: with a first posting in March, a period that ended in February is
      // untouched, one that ended in June is not. Activity without a posting in the book counts
      // from today.
      const firstDay = shell.bookRecords().accountPostings(code)?.at(0)?.date ?? shell.isoToday();
      return closed.some(({ to }) => firstDay <= to);
    } catch {
      // The book can't be asked now.
      return true;
    }
  }

  const title = 'Account';
  const subtitle = 'Open an account to rename or delete it.';
  // Used when the form is opened without an account. Its empty code matches no account, so saving
  // is refused with "Account not found".
  const NO_HEAD: AccountHead = { c: '', n: '', k: 'asset', s: '', b: 0 };

  FORMS.accountEdit = fieldForm(shell, {
    t: title,
    s: subtitle,
    te: title,
    se: subtitle,
    edits: true,
    fields(head: AccountHead = NO_HEAD) {
      // Either of the two locks the code and the classification and puts a note in place of the
      // delete button. The name and the sub-classification stay open.
      const isProtected = shell.isProtectedHead(head);
      const isActive = head.c !== '' && shell.headHasActivity(head.c);
      const remove = html`<button type="button" class="btn btn--danger" id="${fieldId('delete')}">
        ${inMarkup('Delete account')}</button>`;
      const note = isProtected
        ? 'Zarlen needs this account. You can rename it, not delete it.'
        : 'There are entries on this account. You can rename it, not delete it.';
      return {
        code: textField('Code', { value: head.c, max: 20, fixed: isProtected || isActive }),
        name: textField('Account name', { value: head.n }),
        kind: choiceField('Classification', CLASS_CHOICES, { value: head.k, disabled: isProtected || isActive }),
        sub: choiceField('Sub-classification', subChoices(head.k, head.s), { value: head.s }),
        end: isProtected || isActive ? noteField(note) : markupField(remove),
      };
    },
    live(head: AccountHead = NO_HEAD) {
      const kind = $<HTMLSelectElement>(`#${fieldId('kind')}`);
      kind?.addEventListener('change', () => offerSubs(kind.value as AccountClass));
      // A refused deletion leaves the form open with what was typed. Only after a successful one
      // is the book persisted and the form closed.
      $(`#${fieldId('delete')}`)?.addEventListener('click', async () => {
        shell.tap();
        if (!(await shell.deleteAccountHead(head.c))) return;
        shell.persist();
        shell.closeSheets();
      });
    },
    async save({ kind, ...edit }, head = NO_HEAD) {
      // Comparing the sub-classification is enough: an account in closed books has activity, and
      // with activity its classification can't change. The question comes last, so it is asked
      // only when closed statements would really change.
      if (edit.sub !== head.s && isInClosedBooks(head.c) && !(await confirm(REGROUPED))) return false;
      // The old code finds the account; the new one, if any, travels inside the edit.
      return shell.saveAccountHead(head.c, { ...edit, kind: kind as AccountClass });
    },
  });

  return {};
}
