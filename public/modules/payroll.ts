/*
 * Draws the payroll page: the settings decide between an offer to switch payroll on and the full
 * page, for which staff, runs and withholding schedules are read together. Tabs, buttons and the
 * regular refresh share variables of one closure: `reload` refreshes the list that was opened
 * last, while `allRuns` and `staff` hold the newest figures read. A list sets `reload` as its tab
 * opens, and the dialogs behind the buttons call it after a change. The figures are drawn before
 * the first tab opens, and a command draft is applied last, when there is a list to refresh.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { keyFigure } from '../components/key-figures.ts';
import { definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead, pageName } from '../components/page-head.ts';
import type { Register } from '../components/register.ts';
import { openTabs, tabBar } from '../components/tabs.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText } from '../core/phrases.ts';
import { sumsLine } from '../core/sums-line.ts';
import { html, safeHtml } from '../core.ts';
import { type Fields, fieldsOf, isList } from '../services/answers/answer-reading.ts';
import { takeCommandDraft } from '../services/command-draft-handoff.ts';
import { enabledModules } from '../services/session/enabled-modules.ts';
import { keepFresh } from '../services/sync/keep-fresh.ts';
import { codeOf, reasonOf } from '../shared/reason-of.ts';
import { disburse, openAdvances, openTax, remitHeld } from './payroll/advances.ts';
import { openAttendance, recordAttendance } from './payroll/attendance.ts';
import { openBatches, prepareBatch } from './payroll/batches.ts';
import { duePeriod } from './payroll/due-period.ts';
import { addEmployee, openEmployees } from './payroll/employees.ts';
import { applyInstruction, PAYROLL_COMMANDS } from './payroll/instruction.ts';
import { addLeaveType, openLeave, requestLeave } from './payroll/leave.ts';
import { openPostedRegister } from './payroll/posted-register.ts';
import { money, type RunRow, readRuns } from './payroll/run-rows.ts';
import { openCalculation, openRuns } from './payroll/runs.ts';
import { editSchedule, openSchedule, readSchedules } from './payroll/schedule.ts';

export { validatePayrollReview } from '../services/papers/payroll-document.ts';
export { percentToBps, typedToMinor as toMinor } from './payroll/typed-amounts.ts';

const TABS = [
  ['runs', 'Payroll runs'],
  ['advances', 'Advances'],
  ['tax', 'Tax'],
  ['employees', 'Employees'],
  ['attendance', 'Attendance'],
  ['leave', 'Leave'],
  ['register', 'Posted register'],
  ['batches', 'Payment batches'],
  ['schedule', 'Withholding schedule'],
] as const;

/** Wages from the calculation to the payment. The server works out every figure; here people decide. */
export const payrollPage = definePage(async (page) => {
  const { root } = page;
  const instruction = await takeCommandDraft(PAYROLL_COMMANDS, page.params);
  // It is applied once, however often the page is drawn anew.
  page.params.delete('command');
  // Both a module that is switched off, which gives empty fields, and settings without `enabled:
  // true` end at the offer below, so nothing further is requested for them.
  const settings = await readSettings(page);
  if (settings.enabled !== true) return offerToBegin(page);
  // Only a forbidden staff list is tolerated here, as `undefined`. A failure of the runs or the
  // schedules fails the whole page.
  const [employed, runs, schedules] = await Promise.all([
    activeStaff(page),
    page.get('/payroll/summary').then(readRuns),
    page.get('/payroll/tax-rules/review').then(readSchedules),
  ]);
  root.innerHTML = html`${safeHtml(head())}
    <div data-figures></div><div data-notice></div>
    ${safeHtml(tabBar('Payroll', TABS, page.params.get('tab')))}<section class="card" data-tab-body></section>`;

  // `staff` follows each refresh, while `employed` stays as first read and decides whether the
  // staff tabs open.
  let staff = employed;
  let allRuns: readonly RunRow[] = runs;
  const showFigures = (now?: readonly RunRow[]) => {
    // While the list is read again, the figures stay.
    if (!now) return;
    // Kept for the tax tab and for the period a new calculation proposes.
    allRuns = now;
    // The first row counts as the latest run, so the order of the list matters. With no runs,
    // status and gross show a dash.
    const [latest] = now;
    const figures = [
      ['Active employees', staff === undefined ? inMarkup('Not available for your role') : ownText(String(staff))],
      ['Latest run', latest ? inMarkup(latest.status) : '—'],
      ['Latest gross', latest ? ownText(money(latest.gross_minor)) : '—'],
      ['Pay frequency', inMarkup(String(settings.pay_frequency ?? 'monthly'))],
    ] as const;
    part(root, '[data-figures]').innerHTML = sumsLine(
      figures.map(([label, figure]) => keyFigure(label, figure)),
    ).markup;
  };
  const showNotice = (hasSchedule: boolean) => {
    part(root, '[data-notice]').innerHTML = hasSchedule
      ? ''
      : html`<div class="note" role="status"><p><b>${inMarkup('No default employee withholding schedule is configured.')}</b>
        ${inMarkup('Payroll refuses for employees without an applicable rule. Set one under Withholding schedule; a rate of 0 keeps nothing back.')}</p>
        ${safeHtml(actionButton('schedule', 'Set withholding schedule', { posts: '/payroll/tax-rules' }))}</div>`;
  };
  /** A payment may have settled the latest run, or somebody else has added an employee. */
  const refreshFigures = async () => {
    // A failed count falls back to this value and so passes for unchanged: with 12 before, an
    // answer of 13 reloads the open list, while a failed read gives 12 again and reloads nothing.
    const before = staff;
    const [now, known] = await Promise.all([
      activeStaff(page).catch(() => before),
      page
        .get('/payroll/summary')
        .then(readRuns)
        .catch(() => undefined),
    ]);
    staff = now;
    showFigures(known);
    // The comparison also ends a circle: the batches list calls this function when its rows
    // arrive, and reloading it each time would never stop. `staff` is set before this, so the
    // second pass finds no difference.
    if (staff !== before) await reload();
  };
  showFigures(runs);
  showNotice(schedules.rows.length > 0);

  /** The list of the tab that is open. */
  let reload: () => unknown = () => undefined;
  // Opening a tab through this wrapper also points `reload` at its register, which is how buttons
  // outside the list can refresh it.
  const list = (open: (page: Page, host: HTMLElement) => Register) => (host: HTMLElement) => {
    const register = open(page, host);
    reload = register.reload;
    return register.load();
  };
  /** The people's records, for whoever may see them. */
  const ofStaff = (open: (page: Page, host: HTMLElement) => Register) =>
    employed === undefined
      ? (host: HTMLElement) => {
          host.innerHTML = html`<p>${inMarkup('Not available for your role')}</p>`;
        }
      : list(open);
  const TAB: Readonly<Record<string, (host: HTMLElement) => unknown>> = {
    runs: list((_, host) => openRuns(page, host, showFigures)),
    advances: list(openAdvances),
    // The tax tab has no register, so it supplies its own `reload`. `allRuns` is read at each
    // call, which brings in the newest run; without a run the amount is `undefined` and its
    // sentence is left out.
    tax(host) {
      reload = () => openTax(page, host, allRuns[0]?.tax_withheld_minor);
      return reload();
    },
    employees: ofStaff(openEmployees),
    attendance: ofStaff(openAttendance),
    leave: ofStaff(openLeave),
    register: (host) => openPostedRegister(page, host),
    batches: list((_, host) => openBatches(page, host, refreshFigures)),
    schedule: list((_, host) => openSchedule(page, host, (known) => known && showNotice(known.rows.length > 0))),
  };
  // The dialogs get `() => reload()` and not `reload` itself, because the variable changes with
  // the tab. Passing its present value would refresh the list that was open at the click.
  serveActions(page, root, {
    calculate: () => openCalculation(page, () => reload(), duePeriod(allRuns)),
    prepare: () => prepareBatch(page, () => reload()),
    schedule: () =>
      editSchedule(page, () => {
        // Takes the notice away at once; otherwise it would stay whenever another tab than the
        // schedule is open, since only that list reports its rows.
        showNotice(true);
        return reload();
      }),
    employee: () => addEmployee(page, page.redraw),
    attendance: () => recordAttendance(page, () => reload()),
    leave: () => requestLeave(page, () => reload()),
    'leave-type': () => addLeaveType(page, () => reload()),
    advance: () => disburse(page, () => reload()),
    remit: () => remitHeld(page, () => reload()),
  });
  await openTabs(part(root, '.tabs'), (name) => {
    // What still comes for the tab before finds its place gone.
    const host = document.createElement('div');
    part(root, '[data-tab-body]').replaceChildren(host);
    // The names in `TABS` and the keys of `TAB` must agree. A name without an entry leaves an
    // empty body and raises no error.
    return TAB[name]?.(host);
  });
  keepFresh(page, refreshFigures);
  // The page is already drawn by now, so a failure becomes a message and leaves the page standing.
  if (instruction) {
    await applyInstruction(page, instruction, runs, () => reload()).catch((error) =>
      page.toast(reasonOf(error), 'error'),
    );
  }
}, fromServer);

async function readSettings(page: Page): Promise<Fields> {
  try {
    return fieldsOf(await page.get('/payroll/settings'));
  } catch (error) {
    // Only this code means that payroll is off. Any other failure goes on to the caller, so that a
    // broken connection isn't shown as an offer to enable.
    if (codeOf(error) === 'MODULE_NOT_ENABLED') return {};
    throw error;
  }
}

/** The rest of the page would be refused. */
function offerToBegin(page: Page): void {
  page.root.innerHTML = html`${safeHtml(head())}
    <section class="card">
      <h2>${inMarkup('Payroll is off for this business')}</h2>
      <p>${inMarkup('Turn it on to record employees, run payroll and post wages to the ledger.')}</p>
      ${safeHtml(actionButton('enable', 'Enable Payroll', { isMain: true }))}
    </section>`;
  serveActions(page, page.root, {
    async enable() {
      // The switch itself belongs to the module.
      await page.post('/modules/enable', { modules: ['payroll'] });
      await page.post('/payroll/enable', {});
      page.toast('Payroll enabled');
      const modules = enabledModules();
      // The modules known to the session are passed on with payroll added. When none are known the
      // call is skipped, since a list naming payroll alone would misstate the rest.
      if (modules) globalThis.DodevaVhell?.applyModuleVisibility?.([...modules, 'payroll']);
      await page.redraw();
    },
  });
}

const head = () =>
  pageHead({ title: pageName('payrollops'), about: 'Runs, advances, withheld tax and the withholding schedule.' });

/** How many people work here; nothing where the role may see payroll but not them. */
async function activeStaff(page: Page): Promise<number | undefined> {
  try {
    const staff = await page.get('/employees');
    // An empty list gives 0, which still opens the staff tabs, whereas `undefined` closes them. An
    // answer that isn't a list is treated like a forbidden one.
    return isList(staff) ? staff.filter((one) => fieldsOf(one).status === 'active').length : undefined;
  } catch (error) {
    if (codeOf(error) === 'FORBIDDEN') return undefined;
    throw error;
  }
}
