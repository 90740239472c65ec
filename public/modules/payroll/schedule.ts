/*
 * Shows the history of wage withholding brackets and edits the schedule as a whole. Each answer of
 * the server is checked into rows plus a revision, and that revision goes back with every
 * withdrawal or save to say which history the person was looking at. The editor turns typed text
 * into minor units and hundredths of a percent. When a save is refused as stale, it reads the
 * history again and either finds its own brackets already there or has the person look at the
 * newer rules before another try.
 */
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../../components/register.ts';
import { withdraw } from '../../components/withdraw.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { isAway } from '../../core/state.ts';
import { html, safeHtml } from '../../core.ts';
import {
  asSent,
  dayOr,
  type Fields,
  fieldsOf,
  isBoolean,
  isCount,
  isDigest,
  isList,
  must,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { payrollMinor } from '../../services/papers/payroll-run.ts';
import { keepForm, tellUnfinished } from '../../services/reviews/kept-form.ts';
import { pageMoney } from '../../shared/money.ts';
import { codeOf } from '../../shared/reason-of.ts';
import { majorText, money } from './run-rows.ts';
import { percentToBps, typedToMinor } from './typed-amounts.ts';

const INCOMPLETE = 'Schedule review is incomplete.';
/**
 * Built while the module loads, before the text of `amount` is reached. That works because
 * `amount` is a function declaration and so hoisted; as a `const` arrow it would throw here.
 */
const readRule = recordOf(
  {
    effective_from: dayOr(INCOMPLETE),
    ...asSent('effective_to'),
    tax_year: must(isCount, INCOMPLETE),
    rate_bps: must(isCount, INCOMPLETE),
    threshold_minor: amount,
    fixed_minor: amount,
    active: must(isBoolean, INCOMPLETE),
  },
  INCOMPLETE,
);
function amount(value: unknown) {
  return payrollMinor(value, INCOMPLETE);
}
export type TaxBracket = ReturnType<typeof readRule>;
type Rule = TaxBracket & { readonly id: string };

interface Schedules {
  readonly rows: readonly Rule[];
  readonly revision: string;
}

/**
 * Takes the whole answer or nothing: one unreadable rule or a malformed revision makes it throw,
 * so no partial schedule is ever shown or edited.
 */
export function readSchedules(answer: unknown): Schedules {
  const { rules, revision } = fieldsOf(answer);
  if (!isList(rules) || !isDigest(revision)) throw new Error(INCOMPLETE);
  // The id is just the position in this answer, "0" for the first rule. It identifies a row within
  // one list and must not be carried over to a later one.
  return { rows: rules.map((rule, at) => ({ ...readRule(rule), id: String(at) })), revision: String(revision) };
}

const MOST_BRACKETS = 100;
const UNSENT =
  'Reconnect before saving a payroll schedule. Your draft remains here; this change is never queued offline.';

/** What is kept back from wages, from which day on. What posted runs went by stays in the list. */
export function openSchedule(page: Page, host: HTMLElement, about: (list?: Schedules) => void): Register {
  host.innerHTML = html`<p class="muted">${inMarkup('Brackets are cumulative from each threshold. One must start at zero.')}
      ${inMarkup('They apply to the gross pay of each payroll period. Saving a schedule with a later effective date closes the previous brackets; a run already posted keeps the rate that computed it.')}</p>
    <div class="card__actions">${safeHtml(actionButton('schedule', 'Set schedule', { icon: 'plus', isMain: true, posts: '/payroll/tax-rules' }))}</div>
    <div data-list></div>`;
  // Outlives the single reads, because the withdraw action needs it at the time of the click.
  let revision = '';
  const schedules: Register = openRegister<Schedules>(page, part(host, '[data-list]'), {
    read: async () => readSchedules(await page.get('/payroll/tax-rules/review')),
    draw: TABLE.draw,
    empty: () => ({ icon: 'file', title: 'No schedule set — payroll will refuse to run.' }),
    failure: unavailable('alert', 'Withholding schedule unavailable'),
    // Called without a list too. The last known revision is kept then, while the caller is still
    // told that there is no list.
    about(list) {
      revision = list?.revision ?? revision;
      about(list);
    },
    actions: {
      // Names the schedule by its first day, not by a row, and adds the revision last read. The
      // list is loaded again afterwards.
      withdraw: ({ effective_from }) =>
        withdraw(page, `/payroll/tax-rules/${effective_from}?revision=${revision}`, () => schedules.reload()),
    },
  });
  return schedules;
}

/**
 * Hundredths of a percent as text with two decimals: 1250 gives "12.50".
 */
const percent = (bps: unknown) => (Number(bps) / 100).toFixed(2);

/**
 * The withdraw button stands on the active row with threshold zero, since `editSchedule` saves no
 * schedule without such a bracket. Rows that have been replaced never offer it.
 */
const TABLE = recordTable<Rule>('Retained default withholding history', [
  { title: 'Income from', cell: ({ threshold_minor }) => money(threshold_minor), isFigure: true },
  { title: 'Tax rate', cell: ({ rate_bps }) => `${percent(rate_bps)}%`, isFigure: true },
  { title: 'Fixed tax', cell: ({ fixed_minor }) => money(fixed_minor), isFigure: true },
  { title: 'Effective', cell: ({ effective_from }) => dateMarkup(effective_from) },
  { title: 'Until', cell: ({ effective_to }) => (effective_to ? dateMarkup(effective_to) : inMarkup('open')) },
  { title: 'Status', cell: ({ active }) => (active ? badge('active', 'ok') : badge('replaced')) },
  {
    title: 'Actions',
    // One button for all brackets of a schedule.
    cell: ({ active, threshold_minor }) =>
      rowActions(
        active && BigInt(threshold_minor) === 0n
          ? rowAction('withdraw', 'Withdraw', { posts: '/payroll/tax-rules' })
          : '',
      ),
  },
]);

/** Begins with the brackets that hold now. */
export async function editSchedule(page: Page, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const read = async () => readSchedules(await dialog.get('/payroll/tax-rules/review'));
  // Read before the form exists, since these rows fill it when no draft was kept.
  const { rows, revision } = await read();
  /** Of the history that the person has seen. */
  let seen = revision;
  const draft = await keepForm<Fields>('withholding-form', {
    isSent: false,
    // Tells only how many brackets there are, one empty record for each. `list` gets its value
    // after the form has opened, so calling this earlier would throw.
    lines: (): Fields[] => Array.from(list.children, () => ({})),
  });
  // Two waits lie behind this point, so the dialog is checked before a form is put into it.
  dialog.assertActive();
  const latest = rows.find(({ active }) => active);
  // The first active rule sets the day, and all active rules of that day come along; active ones
  // of another day are left out. With no active rule the form starts with a single bracket at
  // zero.
  const current: readonly Fields[] = latest
    ? rows.filter(({ active, effective_from }) => active && effective_from === latest.effective_from)
    : [{ threshold_minor: '0', rate_bps: 0, fixed_minor: '0' }];
  // Their fields are filled in again with the others.
  const seeds = draft.before?.lines.map(fieldsOf) ?? current;
  // Fills in the first day and, by its first four characters, the tax year: "2025-03-14" gives
  // 2025.
  const today = fiscalToday();
  const form = openRecordDialog(dialog, {
    isNew: true,
    title: 'Default employee withholding',
    draft,
    fields: html`<div class="grid2">
        <label class="f">${inMarkup('Effective from')}<input type="date" name="effective_from" required value="${today}"></label>
        <label class="f">${inMarkup('Effective until (optional)')}<input type="date" name="effective_to"></label>
        <label class="f">${inMarkup('Tax year')}<input type="number" name="tax_year" required min="1" max="9999" step="1" value="${today.slice(0, 4)}"></label>
      </div>
      <p class="note">${inMarkup('Enter the pay of one payroll period. For monthly wages, that is a twelfth of each yearly limit.')}</p>
      <p class="muted">${inMarkup('Fixed tax comes on top of the tax of the lower brackets. Leave it at 0 where a tax table has that tax in it already.')}</p>
      <div data-brackets>${safeHtml(seeds.map(bracketMarkup).join(''))}</div>
      <button type="button" class="btn" data-add>${inMarkup('Add bracket')}</button>`,
    submit: 'Save schedule',
    bodyOf(typed) {
      // Fields of the same name come as parallel lists in page order, so the second threshold,
      // rate and fixed tax make up the second bracket. This holds only while every bracket has all
      // three fields.
      const [thresholds, rates, fixed] = ['threshold', 'rate', 'fixed'].map((name) => typed.getAll(name));
      const brackets = (thresholds ?? []).map((threshold, at) => {
        const bracket = {
          threshold_minor: typedMinor(threshold),
          rate_bps: percentToBps(rates?.[at]),
          fixed_minor: typedMinor(fixed?.[at]),
        };
        // Both converters return undefined for what they can't take exactly. A rate of "12.345"
        // has too many decimals and "101" is over 100 percent, so either one stops the save.
        if (Object.values(bracket).includes(undefined)) {
          throw new Error('Every bracket needs a threshold, rate and fixed tax amount');
        }
        return bracket;
      });
      // Compares the converted text, so "0", "0.00" and "000" all count as zero.
      if (!brackets.some(({ threshold_minor }) => threshold_minor === '0'))
        throw new Error('One bracket must start at zero');
      return {
        jurisdiction: 'default',
        brackets,
        effective_from: String(typed.get('effective_from')),
        effective_to: String(typed.get('effective_to')) || null,
        tax_year: Number(typed.get('tax_year')),
      };
    },
    async save(body) {
      if (await isAway()) throw new Error(UNSENT);
      try {
        await dialog.put('/payroll/tax-rules', { ...body, expected_revision: seen });
      } catch (error) {
        // Only a stale revision is dealt with here. Any other error goes on unchanged.
        if (codeOf(error) !== 'PAYROLL_TAX_STALE') throw error;
        // The draft is compared with the history as it is now, not with the one read on opening.
        const latest = await read();
        // It was saved before, and its answer got lost.
        if (isSaved(latest, body)) return;
        // Lists the active rules only. The empty first entry puts a line break before the first of
        // them.
        const goesOn = await confirmReviewedAction(dialog.active, {
          title: 'Review changed withholding history',
          message: [
            'Your entered draft is unchanged. Compare the latest saved rules before continuing to edit. This records nothing. {rules}',
            {
              rules: ['', ...latest.rows.filter(({ active }) => active).map(ruleText)].join('\n'),
            },
          ],
          confirmText: 'Continue editing my draft',
        });
        // Declining leaves `seen` as it was, so another save would again be sent with the old
        // revision.
        if (!goesOn) throw error;
        // Moved on only after the person agreed to continue. The error that follows ends this
        // attempt without sending anything; the next save carries the new revision.
        seen = latest.revision;
        throw new Error('Latest history reviewed. Check your preserved draft and save when ready.');
      }
    },
    saved: 'Schedule saved',
    changed,
  });
  const list: HTMLElement = part(form, '[data-brackets]');
  if (draft.before) tellUnfinished(form, 'Default employee withholding');
  // Whoever is interrupted finds the brackets as they are now.
  const keepNow = () => form.dispatchEvent(new Event('input'));
  part(form, '[data-add]').addEventListener('click', () => {
    // Counts the brackets on the page at this moment, so removing one makes room again.
    if (list.children.length >= MOST_BRACKETS) return dialog.toast('A schedule supports at most 100 brackets', 'error');
    list.insertAdjacentHTML('beforeend', bracketMarkup({}));
    list.lastElementChild?.querySelector('input')?.focus();
    // Adding elements by script fires no `input` event, so one is sent by hand. Removal below
    // needs the same.
    keepNow();
  });
  // Listens on the container, which covers brackets added later as well.
  list.addEventListener('click', ({ target }) => {
    if (!(target instanceof Element && target.closest('[data-remove]'))) return;
    target.closest('fieldset')?.remove();
    keepNow();
  });
}

const ruleText = ({ effective_from, effective_to, threshold_minor, rate_bps, fixed_minor }: Rule) =>
  say([
    '{from} – {to}: income from {income}, rate {rate}%, fixed tax {fixed}',
    {
      from: effective_from,
      to: effective_to ? String(effective_to) : say('open'),
      income: money(threshold_minor),
      rate: percent(rate_bps),
      fixed: money(fixed_minor),
    },
  ]);

/** Whether these brackets, and no others, hold from that day on, as long as was entered. */
function isSaved({ rows }: Schedules, { brackets, effective_from, effective_to, tax_year }: Entered) {
  // One text per bracket, such as "0 1000 0", sorted so that order doesn't matter while duplicates
  // still count. `map` makes a new list, so sorting leaves the caller's alone.
  const texts = (list: readonly Fields[]) =>
    list.map(({ threshold_minor, rate_bps, fixed_minor }) => `${threshold_minor} ${rate_bps} ${fixed_minor}`).sort();
  const held = rows.filter((rule) => rule.active && rule.effective_from === effective_from);
  // True for an empty list as well. The comparison of the texts then decides, and it fails because
  // a draft has at least one bracket.
  const isOfThatTime = held.every((rule) => rule.effective_to === effective_to && rule.tax_year === tax_year);
  return isOfThatTime && texts(held).join() === texts(brackets).join();
}

interface Entered {
  readonly brackets: readonly Fields[];
  readonly effective_from: string;
  readonly effective_to: string | null;
  readonly tax_year: number;
}

/**
 * Given `{}`, threshold and rate stay blank and the fixed tax starts at zero. The test is for
 * undefined, so a rate of 0 is still written as "0.00".
 */
function bracketMarkup({ threshold_minor, rate_bps, fixed_minor = '0' }: Fields): string {
  const field = (name: string, label: string, value: string) =>
    safeHtml(
      html`<label class="f">${inMarkup(label)}<input name="${name}" required inputmode="decimal" autocomplete="off" dir="ltr" data-no-voice value="${value}"></label>`,
    );
  const from = threshold_minor === undefined ? '' : majorText(threshold_minor);
  return html`<fieldset class="grid2" aria-label="Withholding bracket">
    ${field('threshold', 'Income from', from)}${field('rate', 'Rate %', rate_bps === undefined ? '' : percent(rate_bps))}
    ${field('fixed', 'Fixed tax', majorText(fixed_minor))}
    <button type="button" class="btn btn--ghost" data-remove>${inMarkup('Remove bracket')}</button>
  </fieldset>`;
}

/** An amount in the business's currency, as people type it. */
export function typedMinor(value: unknown): string | undefined {
  // Without a functional currency the number of decimals is unknown, so the result is undefined
  // and `bodyOf` refuses the bracket. With two decimals, "12.5" becomes "1250".
  const money = pageMoney();
  const currency = money.functionalCurrency();
  return currency ? typedToMinor(value, money.currencyExponent(currency)) : undefined;
}
