/*
 * Two forms of the director view: one sets the targets, the other lists large entries and marks
 * them reviewed. Both need a connection and a leading role, and both save through one function
 * that sends the values, then merges them into the shared director settings and redraws the view.
 * Targets are checked as text against a pattern and a range before they are sent. The review
 * records the day and the latest posting time it covered, so later entries can be told from those
 * already seen.
 */
import { dateMarkup } from '../../../core/date-markup.ts';
import { sayNote } from '../../../core/entry-note.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say } from '../../../core/phrases.ts';
import { typedNumber } from '../../../services/exact-input.ts';
import {
  type Field,
  fieldForm,
  labelled,
  noteField,
  REFUSED,
  refuseField,
} from '../../../services/forms/shell-form-runtime.ts';
import { type DirectorTargets, directorMetrics } from '../../../services/reports/director-metrics.ts';
import { type LargeEntry, unreviewed } from '../../../services/reports/director-sources.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { leads } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';
import { directorUnavailable } from '../dashboard/director-rows.ts';

/**
 * `upTo` is undefined when the server sent no entries at all.
 */
interface Listed {
  readonly entries: readonly LargeEntry[];
  readonly upTo: string | undefined;
}

/**
 * The large entry amount is left out because it is in the business's currency and has no fixed
 * range.
 */
type NumericTarget = Exclude<keyof DirectorTargets, 'largeEntry'>;

const REVIEWED = 'director_large_reviewed_at';
const REVIEWED_TO = 'director_large_reviewed_to';
const WHOLE = /^\d+$/;
/**
 * No sign, and at most two decimals: "12.5" passes, "12.", ".5" and "12.345" don't.
 */
const PERCENT = /^\d+(?:\.\d{1,2})?$/;
/**
 * The lookahead asks for a digit other than 0 somewhere, so "0.00" is refused and "0.05" passes.
 */
const AMOUNT = /^(?=.*[1-9])\d+(?:\.\d{1,4})?$/;

/**
 * Both bounds are included. The hints repeat them in words, so a changed bound needs a changed
 * hint.
 */
const TARGETS: Readonly<Record<NumericTarget, readonly [label: string, low: number, high: number, hint: string]>> = {
  cashDays: ['Cash covers at least (days)', 1, 365, 'Cash and bank against the last 30 days of spending. 1 to 365.'],
  grossMarginPct: ['Gross margin at least (%)', 0, 100, 'Sales less cost of sales, this month. 0 to 100.'],
  overduePct: [
    'Overdue under (% of sales)',
    0,
    100,
    'Overdue customer balances against the last 30 days of sales. 0 to 100.',
  ],
  budgetPct: [
    'Expenses at most (% of budget)',
    1,
    500,
    'This month’s spending against the budgets set for it. 1 to 500.',
  ],
  amberPct: [
    'Amber within (% of the target)',
    1,
    50,
    'How close to the target a light turns amber instead of red. 1 to 50.',
  ],
};

/** What the lights of the director view are measured against, and the entries that it lists for review. */
export function installDirectorForms(shell: Shell): object {
  const { $, S, DIRECTOR_STATE: state, FORMS_STATE: FORMS } = shell;

  // Without an uploader the call gives undefined, which the strict comparison turns into false.
  const isConnected = () => S.online && globalThis.ZarlenUploader?.isAuthenticated() === true;

  function refuse(problem: Phrase): false {
    shell.toast(problem);
    return false;
  }

  /** The form closes at once; what the server says follows in a toast. */
  async function saveSettings(values: Readonly<Record<string, string>>, saved: string, failed: string): Promise<void> {
    // Taken before the wait. If the business on this device is another one when the answer comes,
    // neither its settings nor its screen may be touched.
    const owner = businessOwner();
    const isSaved = await globalThis.ZarlenUploader?.saveSettings(values);
    if (!owner.holds()) return;
    if (isSaved) {
      // Merged only once the server has accepted, and before the view is drawn again. Settings
      // that weren't sent keep their values.
      state.directorSettings = { ...state.directorSettings, ...values };
      shell.callIfThere('renderDirectorView', true);
    }
    // A missing uploader leaves `isSaved` undefined, which is told as a failure too.
    shell.toast(isSaved ? saved : failed);
  }

  // Targets

  function targetField(name: NumericTarget): Field<string> {
    const [label, low, high, hint] = TARGETS[name];
    const shape = name === 'cashDays' ? WHOLE : PERCENT;
    // The pattern goes first because Number('') is 0: an empty text would otherwise pass where the
    // lowest value is 0.
    const isRight = (typed: string) => shape.test(typed) && Number(typed) >= low && Number(typed) <= high;
    const value = directorMetrics.targets(state.directorSettings)[name];
    return settingField(name, { label, hint, value, isRight, problem: [`${label}: {low} to {high}`, { low, high }] });
  }

  const largeField = (): Field<string> =>
    settingField('largeEntry', {
      label: ['Large entry alert above ({currency})', { currency: S.cur }],
      hint: 'Entries by others at or above this amount are listed for review.',
      value: directorMetrics.targets(state.directorSettings).largeEntry,
      // Any amount above zero will do; there is no upper bound.
      isRight: (typed) => AMOUNT.test(typed),
      problem: 'Large entry alert: a positive amount',
    });

  FORMS.dtargets = fieldForm(shell, {
    t: 'Targets',
    s: 'What each light on the director view is measured against. Kept with the business, so every director sees the same.',
    fields: () => ({
      cashDays: targetField('cashDays'),
      grossMarginPct: targetField('grossMarginPct'),
      overduePct: targetField('overduePct'),
      budgetPct: targetField('budgetPct'),
      amberPct: targetField('amberPct'),
      largeEntry: largeField(),
    }),
    save(targets) {
      // The role is checked first, so somebody who may not set targets isn't told to connect.
      if (!leads(shell.dailyRole())) return refuse('Only owners, admins and managers set targets');
      // The form showed the usual targets in place of those that are kept.
      const isUnread = !state.directorSettings;
      // Saving now would put those usual targets over the ones the server keeps.
      if (!isConnected() || isUnread) return refuse('Targets are kept on the server: connect to save them');
      // The names of the form's fields are exchanged for the keys under which the settings are
      // stored.
      const values = Object.entries(targets).map(([name, value]) => [
        directorMetrics.KEYS[name as NumericTarget],
        value,
      ]);
      const failed = 'Targets were not saved. Check each is in range and try again.';
      void saveSettings(Object.fromEntries(values), 'Targets saved', failed);
      return true;
    },
  });

  // Large entries

  /** The large entries since the last review, and up to when this one will reach; or why they can't be listed. */
  function largeEntries(): Listed | { readonly reason: Phrase } {
    // Before the first answer there is no source yet, so the state is made up from whether the
    // device is online.
    const srv = state.directorLast?.srv ?? { state: S.online ? 'loading' : 'offline' };
    // The source can be ready while its entries alone failed, so both are checked.
    if (srv.state !== 'ready' || !srv.entries.ok) return { reason: directorUnavailable(srv, 'entries') ?? 'Loading…' };
    const { value } = srv.entries;
    // Sorted as text, which gives the latest time last as long as all times share one format.
    const upTo = value
      .map(({ posted_at }) => posted_at)
      .sort()
      .at(-1);
    // `upTo` comes from all entries received, not just the unreviewed ones shown, so marking an
    // empty list still records how far it reached.
    return { entries: unreviewed(value, state.directorSettings), upTo };
  }

  // The title falls back from the reference to the memo and then to a plain word, so a line always
  // has a name.
  const entryMarkup = ({ reference, memo, posted_by, total, entry_date }: LargeEntry) => html`<li>
    <b class="two-ends"><bdi>${reference || sayNote(memo) || say('Entry')} · ${posted_by}</bdi>
      <span class="num">${S.cur} ${documentMoney.amount(total)}</span></b>
    <span class="hint">${dateMarkup(entry_date)} · <bdi>${sayNote(memo)}</bdi></span>
  </li>`;

  // Written out without fieldForm, as nothing is typed here: `body` draws the list and `init`
  // returns what the save button does.
  FORMS.dlarge = {
    t: 'Large entries',
    s: 'Entries by others at or above the alert amount in the last 7 days, largest first.',
    saveLabel: 'Mark reviewed',

    body() {
      const shown = largeEntries();
      if ('reason' in shown) return noteField(shown.reason).draw('', shell);
      const { entries } = shown;
      if (entries.length === 0) return noteField('Nothing to review.').draw('', shell);
      return html`<ul class="large-entries" data-no-i18n>${safeHtml(entries.map(entryMarkup).join(''))}</ul>
        <button type="button" class="btn" id="form-journal">${inMarkup('Open the journal')}</button>`;
    },

    init() {
      // Read when the form is set up, not when the button is pressed: an entry that arrives in
      // between wasn't shown and must not count as reviewed.
      const shown = largeEntries();
      // The button is drawn only when there are entries to list.
      $('#form-journal')?.addEventListener('click', () => {
        shell.closeSheets();
        shell.go('journal');
      });
      return () => {
        if (!isConnected()) return refuse('Connect to mark these reviewed');
        if (!leads(shell.dailyRole())) return refuse('Only owners, admins and managers review these entries');
        // Entries that couldn't be listed can't have been reviewed.
        if ('reason' in shown) return refuse(shown.reason);
        // Without entries only the day is sent, so a posting time kept from an earlier review
        // stays as it was.
        const review = { [REVIEWED]: shell.isoToday(), ...(shown.upTo && { [REVIEWED_TO]: shown.upTo }) };
        void saveSettings(review, 'Marked reviewed', 'Not marked reviewed. Try again.');
        return true;
      };
    },
  };

  return {};
}

/**
 * What a single target needs to be drawn and checked. `isRight` gets the text after typedNumber
 * has read it.
 */
interface Setting {
  label: Phrase;
  hint: string;
  value: string | number;
  isRight(typed: string): boolean;
  problem: Phrase;
}

/** Sent as it was typed. */
const settingField = (name: string, { label, hint, value, isRight, problem }: Setting): Field<string> => ({
  draw: (id) =>
    labelled(
      id,
      label,
      html`<input id="${id}" inputmode="decimal" autocomplete="off" dir="ltr" value="${value}" aria-describedby="${id}-hint">
        <span class="hint" id="${id}-hint">${inMarkup(hint)}</span>`,
    ),
  // The result stays text, so no digit is lost to a number. `name` must be the key of the field in
  // its form, for the refusal to reach the right control.
  read(id, ground) {
    const typed = typedNumber(ground.$<HTMLInputElement>(`#${id}`)?.value);
    if (isRight(typed)) return typed;
    refuseField(ground, name, problem);
    return REFUSED;
  },
});
