/*
 * Shows the budget of one month in one version, with its totals, its limits by account and the
 * buttons that change it. The page keeps `month`, `chosen` and `plan`; `choose` sets the first
 * two, and a reading by the register then fills in the rest. Each list carries the month and
 * version it was read for, and `about` passes it on to the totals and controls. Changes go through
 * a review, whose answer says which version to show next.
 */
import { actionButton, rowAction, rowActions, serveActions } from '../components/actions.ts';
import { wordOptions } from '../components/filters.ts';
import { keptChoices } from '../components/kept-choices.ts';
import { definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { openRecordView } from '../components/record-view.ts';
import { type Listed, openRegister, type Register, unavailable } from '../components/register.ts';
import { addStyle } from '../core/add-style.ts';
import { type BadgeTone, badge } from '../core/badge.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { sayNote } from '../core/entry-note.ts';
import { monthIn } from '../core/messages.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, say } from '../core/phrases.ts';
import { sumsLine } from '../core/sums-line.ts';
import { fmt, html, safeHtml, ui } from '../core.ts';
import { fieldsOf } from '../services/answers/answer-reading.ts';
import { summaryCurrency } from '../services/financial-summary.ts';
import { addCalendarDays, fiscalToday } from '../services/fiscal-date.ts';
import { accountName, accountNameMarkup } from '../services/ledger/account-name.ts';
import { confirmReviewedAction } from '../services/owned-confirmation.ts';
import { inWords } from '../services/record-history.ts';
import { type BudgetPlanDraft, reviewBudgetPlan } from '../services/reviews/budget-plan-review.ts';
import { reviewBudget } from '../services/reviews/budget-review.ts';
import look from '../styles/statement.css';
import {
  type BudgetActivity,
  type BudgetPlan,
  type BudgetRule,
  readActivity,
  readBudgets,
  readPlans,
  useOf,
} from './budgeting/budget-rows.ts';

/**
 * One complete reading: the limits, their sums and the versions of the same month.
 */
interface BudgetList extends Listed<BudgetRule>, Omit<ReturnType<typeof readBudgets>, 'rules'> {
  /**
   * The month that was asked for, which may no longer be the one in the field.
   */
  readonly month: string;
  readonly plans: readonly BudgetPlan[];
  /**
   * Absent if the month has no version at all.
   */
  readonly plan: BudgetPlan | undefined;
}

/** A budget is all but spent from here on, whatever its own versions warn of. */
const NEAR_PERCENT = 80;

/** What may be spent on each expense account in a month, by version, beside what was. */
export const budgetingPage = definePage(async (page) => {
  const { root } = page;
  const currency = summaryCurrency() ?? '';
  const { take, keep } = keptChoices(root);
  // Year and month are the first seven characters: 2025-03-14 gives 2025-03.
  let month = take('month') ?? fiscalToday().slice(0, 7);
  /** The version that is shown; at first the approved one. */
  let chosen = take('version') ?? '';
  // The version on display, and undefined while none is known. The actions below rely on it to
  // tell whether they have something to work on.
  let plan: BudgetPlan | undefined;
  addStyle(look);
  root.innerHTML = pageMarkup(month);
  const control = <Control extends HTMLElement = HTMLInputElement>(name: string) =>
    part<Control>(root, `[name="${name}"]`);
  const [monthField, versionField] = [control('month'), control<HTMLSelectElement>('version')];

  // Sets what is to be shown but reads nothing; the caller loads afterwards. An empty version
  // means no choice, which leaves it to `read` to pick one.
  function choose(version: string, of = month): void {
    [chosen, month] = [version, of];
    // Setting the value from code raises no change event, so the listener below isn't called
    // again.
    monthField.value = of;
    keep('month', of);
    keep('version', version);
  }

  const budgets: Register = openRegister<BudgetList>(page, part(root, '[data-budgets]'), {
    async read() {
      // Held fast, because `month` can change during the two requests. Both of them and the result
      // then speak of the same month.
      const asked = month;
      const plans = readPlans(await page.get(`/budget-plans?period=${asked}`));
      // The chosen version if this month has it, else the approved one, else the first. A
      // remembered id from another month therefore does no harm: it is simply not found.
      const shown =
        plans.find(({ id }) => id === chosen) ?? plans.find(({ status }) => status === 'approved') ?? plans[0];
      // Without a version the parameter is left out. This needs the first answer, so the two
      // requests can't run side by side.
      const version = shown ? `&plan_id=${encodeURIComponent(shown.id)}` : '';
      const { rules, ...sums } = readBudgets(await page.get(`/budgets?period=${asked}${version}`), currency);
      return { rows: rules, ...sums, month: asked, plans, plan: shown };
    },
    // Built for every list, since limits can be removed only while the version is a draft.
    draw: (host, list) => tableOf(currency, list.plan?.status === 'draft').draw(host, list),
    empty: () => ({
      icon: 'chart',
      title: ['No budgets set for {month}', { month }],
      hint: 'Press "Set Account Budget" to say how much may be spent on something in a month.',
    }),
    failure(host, error, retry) {
      // The version and its state belong to the list that couldn't be read, so they are cleared
      // with it.
      versionField.replaceChildren(new Option('—', ''));
      part(root, '[data-state]').replaceChildren();
      unavailable('chart', 'Failed to load budgets')(host, error, retry);
    },
    about(list) {
      plan = list?.plan;
      // Remembers the version that `read` settled on. Without a list `chosen` is left alone, or a
      // choice made just before loading would be lost.
      if (list) chosen = plan?.id ?? '';
      showTotals(root, list, currency);
      showControls(root, list);
    },
    actions: {
      // Open to every version, unlike removing.
      details: ({ id }) => openActivity(page, id, currency),
      async remove({ id }) {
        // Another month is being read, and this limit isn't one of it.
        if (!plan) return;
        const isMeant = await confirmReviewedAction(page.active, {
          title: 'Remove Budget Limit?',
          message: ['This will remove the spending cap for this account in {month}', { month }],
          confirmText: 'Delete',
          danger: true,
        });
        // Nothing has been sent yet, so the list needs no reading.
        if (!isMeant) return;
        try {
          await page.del(`/budgets/${encodeURIComponent(id)}`);
          page.toast('Budget rule deleted');
        } finally {
          // Also after a failure: if only the answer was lost, the rule is gone.
          await budgets.reload();
        }
      },
    },
  });

  /** Shows what was just made, in its month: the person may have chosen another one in the dialog. */
  const follow = (version: unknown, start: unknown) => {
    // A start of 2025-04-01 opens 2025-04.
    choose(String(version), String(start).slice(0, 7));
    return budgets.reload();
  };
  // Opens the review for an action on a version, by default the one on display at the time of the
  // call. Without a version nothing opens. `terms` come last, so they add to the common ones or
  // replace them.
  const review = (action: BudgetPlanDraft['action'], source = plan, terms: Partial<BudgetPlanDraft> = {}) => {
    const done = (answer: unknown) => {
      // Only a revision moves to the month in which the new version starts. If a version that
      // starts on 2025-01-01 is approved while 2025-05 is shown, 2025-05 stays.
      const { id, period_start: start } = fieldsOf(answer);
      // A version for a whole year stays open at the month that was looked at.
      return follow(id, action === 'revise' ? start : month);
    };
    return source && reviewBudgetPlan({ action, plan_id: source.id, currency, ...terms }, done, page.active);
  };
  // Read when a button is pressed, so approving also takes settings that were changed but not
  // saved on their own.
  const controls = () => ({
    control_mode: control<HTMLSelectElement>('control_mode').value,
    warn_percent: Number(control('warn_percent').value),
  });

  monthField.addEventListener('change', () => {
    if (monthField.value === month) return;
    // An emptied field asks for nothing.
    if (!monthField.value) monthField.value = month;
    else {
      // The version is dropped, because it was chosen for the month that is being left.
      choose('', monthField.value);
      void budgets.load();
    }
  });
  versionField.addEventListener('change', () => {
    // The month stays as it is, through the default of `choose`.
    choose(versionField.value);
    void budgets.load();
  });
  serveActions(page, root, {
    // Only a draft is named as the version to put the limit in; otherwise null is passed, and the
    // answer tells which version has it.
    set: () =>
      reviewBudget({ currency, month, plan_id: plan?.status === 'draft' ? plan.id : null }, (answer) => {
        // Both come from the answer, as the month may have been changed in the dialog.
        const { plan_id, period_start } = fieldsOf(answer);
        return follow(plan_id, period_start);
      }),
    controls: () => review('controls', plan, controls()),
    approve: () => review('activate', plan, controls()),
    // The new version is meant for the month on display, even if its source began earlier.
    revise: () => review('revise', plan, { target_month: month }),
    async copy() {
      // Kept to notice below whether the person has moved on during the request.
      const target = month;
      // The day before the first of the month lies in the month before, also across a year:
      // 2025-01-01 gives 2024-12-31 and so 2024-12.
      const prior = addCalendarDays(`${target}-01`, -1).slice(0, 7);
      const plans = readPlans(await page.get(`/budget-plans?period=${prior}`), 'GET prior budget plans');
      // Another month is shown by now, so copying into the earlier one would come as a surprise.
      if (month !== target) return;
      // The approved version goes first, as it does when a month is shown.
      const source = plans.find(({ status }) => status === 'approved') ?? plans[0];
      // Copying is a revision of the earlier version with this month as its target, so the page
      // follows the answer in the same way.
      if (source) await review('revise', source, { target_month: target });
      else
        page.toast(
          ['No budget exists for {month}', { month: monthIn(globalThis.ZarlenI18n?.language() ?? 'en', prior) }],
          'warn',
        );
    },
  });
  // Comes last, when the fields and buttons are already being listened to.
  await budgets.load();
}, fromServer);

const TONES: Readonly<Record<string, BadgeTone>> = { draft: 'plain', approved: 'ok', archived: 'warn' };

/** What can be done with the version that is shown. While none is known, nothing can. */
function showControls(root: HTMLElement, list?: BudgetList): void {
  // Without a list there are no versions either, and every switch below comes out off.
  const { plan, plans = [] } = list ?? {};
  const isDraft = plan?.status === 'draft';
  // If nothing on the page rules on access, planning is allowed here.
  const mayPlan = globalThis.ZarlenBusinessAccess?.may('POST', '/budget-plans/copy') ?? true;
  // Each key is a selector, and its value applies to all that it matches. A draft can be adjusted
  // and approved, any other version only revised. Limits can be set in a draft or where there is
  // no version yet, but not before a list has arrived.
  const enabled = {
    '[name="control_mode"], [name="warn_percent"], [data-act="controls"], [data-act="approve"]': isDraft && mayPlan,
    '[data-act="revise"]': plan !== undefined && !isDraft,
    '[data-act="set"]': list !== undefined && (!plan || isDraft),
  };
  for (const [controls, isOn] of Object.entries(enabled)) {
    for (const control of root.querySelectorAll<HTMLButtonElement>(controls)) control.disabled = !isOn;
  }
  // While a list is being read, the fields are switched off but keep what they show.
  if (!list) return;
  const versions = plans.map(
    ({ id, version_no, name, status }) => new Option(`v${version_no} · ${name} · ${say(status)}`, id),
  );
  const field = part<HTMLSelectElement>(root, '[name="version"]');
  // No version on display means that the month has none, because `read` falls back to the first.
  field.replaceChildren(...(plan ? versions : [new Option(say('No version yet'), '')]));
  field.value = plan?.id ?? '';
  part<HTMLSelectElement>(root, '[name="control_mode"]').value = plan?.control_mode ?? 'track';
  // Uses `||`, so a stored 0 shows the usual percent as well; the field starts at 1.
  part<HTMLInputElement>(root, '[name="warn_percent"]').value = String(plan?.warn_percent || NEAR_PERCENT);
  const state = plan
    ? html`${badge(plan.status, TONES[plan.status])} ${ownText(`v${plan.version_no}`)}`
    : html`${badge('No plan')}`;
  part(root, '[data-state]').innerHTML = state;
}

function showTotals(root: HTMLElement, list: BudgetList | undefined, currency: string): void {
  // Stays undefined without a list, and the figures below then show a dash instead of a nought.
  const use = list && useOf(list.totals, currency);
  const figures = {
    limit: list ? fmt.money(list.totals.limit_amount, currency) : '—',
    spent: list ? fmt.money(list.totals.actual_spent, currency) : '—',
    use: use ? `${use.percent}%` : '—',
    over: list ? String(list.over) : '—',
  };
  for (const [name, figure] of Object.entries(figures)) part(root, `[data-total="${name}"]`).textContent = figure;
  part(root, '[data-month]').textContent = list?.month ?? '';
  const tone = use && toneOf(use.percent);
  part(root, '[data-total="use"]').className = `kpi-v ${tone === 'over' ? 'stmt-loss' : ''}`;
  // Emptied without a list, or the bar of the month before would remain.
  part(root, '[data-bar]').innerHTML = use ? bar(use.fraction, tone) : '';
}

/**
 * 79 is ok, 80 to 100 is a warning, and 101 is over. A budget spent to exactly 100 percent isn't
 * over yet.
 */
const toneOf = (percent: number) => (percent > 100 ? 'over' : percent >= NEAR_PERCENT ? 'warning' : 'ok');

/**
 * The browser draws a fraction above 1 as a full bar. It is hidden from screen readers because the
 * percent stands beside it as text.
 */
const bar = (fraction: number, tone: string | null | undefined) =>
  html`<progress value="${fraction}" max="1" data-use="${tone}" aria-hidden="true"></progress>`;

/**
 * Chosen by the alert that comes with each limit, not by `toneOf`, which serves the total. Any
 * other alert, or none, reads as used and ok.
 */
const STATES: Readonly<Record<string, readonly [phrase: string, tone: BadgeTone]>> = {
  over: ['{percent}% OVER BUDGET', 'danger'],
  warning: ['{percent}% WARNING', 'warn'],
};

const tableOf = (currency: string, isDraft: boolean) =>
  recordTable<BudgetRule>('Budget limits', [
    {
      title: 'Account Code & Name',
      cell({ account_id, account_code, account_name, notes }) {
        const name = account_name
          ? accountNameMarkup(account_code ?? '', account_name)
          : ownText(`Account #${account_id}`);
        return safeHtml(html`<b class="num">${account_code}</b> ${name}
          ${safeHtml(notes && html`<div class="cell-below">${ownText(notes)}</div>`)}`);
      },
      below: { title: 'Type', cell: ({ account_type }) => inMarkup(account_type || 'Expense') },
    },
    { title: 'Budget Limit', cell: ({ limit_amount }) => fmt.money(limit_amount, currency), isFigure: true },
    {
      title: 'Actual Spent',
      // Marked as a loss from above 100 percent, so a limit used up exactly stays plain.
      cell: (rule) => toned(fmt.money(rule.actual_spent, currency), useOf(rule, currency).percent > 100 && 'loss'),
      isFigure: true,
    },
    {
      title: 'Left',
      cell({ remaining }) {
        // The sign is read from the text of the amount. "-20.00" is a loss and keeps its own
        // minus, "35.00" gets a plus, and so does a remainder of nought.
        const isOver = remaining.startsWith('-');
        return toned(`${isOver ? '' : '+'}${fmt.money(remaining, currency)}`, isOver ? 'loss' : 'gain');
      },
      isFigure: true,
    },
    {
      title: 'Spending Progress',
      cell(rule) {
        // The bar is coloured by the limit's own alert, so it agrees with the status below it.
        const { percent, fraction } = useOf(rule, currency);
        const spent = `${fmt.money(rule.actual_spent, currency)} · ${percent}%`;
        return safeHtml(html`<span class="num">${spent}</span> ${safeHtml(bar(fraction, rule.alert))}`);
      },
      below: {
        title: 'Status',
        cell(rule) {
          const [phrase, tone] = STATES[rule.alert ?? ''] ?? ['{percent}% Used', 'ok'];
          return badge([phrase, { percent: useOf(rule, currency).percent }], tone);
        },
      },
    },
    {
      title: 'Actions',
      cell({ account_code, account_name }) {
        // The buttons look the same in each row; the account's name in the hint tells them apart.
        const name = accountName({ c: account_code ?? '', n: account_name ?? '' });
        const remove = rowAction('remove', '', {
          icon: 'trash',
          hint: ['Remove Budget: {name}', { name }],
          posts: '/budgets',
        });
        return rowActions(
          rowAction('details', 'Details', { hint: ['Details: {name}', { name }] }),
          isDraft ? remove : '',
        );
      },
    },
  ]);

/**
 * With `false` the class is empty and the figure looks like any other.
 */
const toned = (figure: string, tone: 'gain' | 'loss' | false) =>
  safeHtml(html`<span class="${tone ? `stmt-${tone}` : ''}">${figure}</span>`);

/** What was posted to the account, which makes up the sum that was spent. */
async function openActivity(page: Page, id: string, currency: string): Promise<void> {
  const dialog = page.dialog();
  // Read before the view is opened, so a failure leaves no empty one behind.
  const rows = readActivity(await dialog.get(`/budgets/${encodeURIComponent(id)}/drilldown`), currency);
  const table = recordTable<BudgetActivity>('Posted ledger activity', [
    { title: 'Date', cell: ({ entry_date }) => dateMarkup(entry_date) },
    { title: 'Reference', cell: ({ reference }) => reference || '—', isCode: true },
    { title: 'Source', cell: ({ source_type }) => inMarkup(inWords(source_type || 'journal')) },
    { title: 'Memo', cell: ({ memo }) => sayNote(memo) },
    { title: 'Actual', cell: ({ actual }) => fmt.money(actual, currency), isFigure: true },
  ]);
  openRecordView(dialog, {
    title: 'Posted ledger activity',
    draw(body) {
      // An account without postings gets an explanation in place of a table without rows.
      if (rows.length > 0) return table.draw(body, { rows });
      const hint = say('Draft documents and unposted operational records are excluded.');
      body.innerHTML = ui.empty({ icon: 'chart', title: say('No posted activity'), hint });
    },
  });
}

/**
 * The first of each pair is the value that is sent and compared, the second what people read.
 * "track" is also what `showControls` shows while there is no version.
 */
const CONTROLS = [
  ['track', 'Track only'],
  ['warn', 'Warn'],
  ['block', 'Block over-budget postings'],
] as const;

/**
 * Buttons and fields that depend on a version start switched off, and `showControls` turns them on
 * once a list is there. Copying doesn't depend on the month shown having a version, so it is left
 * on.
 */
function pageMarkup(month: string): string {
  const head = pageHead({
    title: 'Budgeting & Expense Control',
    about: 'How much may be spent on what each month, and how much is left',
    buttons:
      actionButton('set', 'Set Account Budget', { icon: 'plus', isMain: true, isOff: true, posts: '/budgets' }) +
      actionButton('copy', 'Copy prior period', { posts: '/budget-plans/copy' }),
  });
  const plans = { isOff: true, posts: '/budget-plans/copy' };
  // `below` is put in as markup, so callers have to pass text through `inMarkup` first. The name
  // becomes the `data-total` mark by which `showTotals` finds the figure.
  const card = (label: string, name: string, below: string) => html`<div class="kpi">
      <h2 class="kpi-l">${inMarkup(label)}</h2>
      <div class="kpi-v" data-total="${name}" data-no-i18n>—</div>
      <div class="kpi-d">${safeHtml(below)}</div>
    </div>`;
  // The field names and `data-` marks are looked up by the page's functions, so a renamed one has
  // to be changed there too.
  return html`${safeHtml(head)}
    <section class="card" aria-label="Budget version">
      <div class="grid2">
        <label class="f">${inMarkup('Period:')}<input type="month" name="month" required value="${month}"></label>
        <label class="f">${inMarkup('Budget version')}<select name="version" data-no-i18n><option value="">${say('Loading versions…')}</option></select></label>
        <label class="f">${inMarkup('Control')}<select name="control_mode" disabled>${wordOptions(CONTROLS)}</select></label>
        <label class="f">${inMarkup('Warn at %')}<input type="number" name="warn_percent" min="1" max="100" step="1" value="${NEAR_PERCENT}" disabled></label>
      </div>
      <div class="card__actions">
        ${safeHtml(actionButton('controls', 'Save controls', plans))}
        ${safeHtml(actionButton('approve', 'Approve version', plans))}
        ${safeHtml(actionButton('revise', 'New version', plans))}
        <span data-state></span>
      </div>
    </section>
    <section data-figures aria-live="polite">${sumsLine([
      card(
        'Total Monthly Budget',
        'limit',
        html`${inMarkup('Period:')} <span class="num" data-month data-no-i18n></span>`,
      ),
      card('Actual Spending', 'spent', html`${inMarkup('Posted journal expenses')}`),
      card('Overall Utilization', 'use', '<div data-bar></div>'),
      card('Over-Budget Accounts', 'over', html`${inMarkup('Accounts exceeding 100% limit')}`),
    ])}</section>
    <section class="card" data-budgets></section>`;
}
