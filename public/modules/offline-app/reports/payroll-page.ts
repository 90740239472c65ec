/*
 * Draws the payroll page from the records on this device and sends two things to the server: the
 * salary run and the switch that turns payroll on. Drawing reads the employees and attendance
 * afresh each time, while the server is asked only about the gate and the wages. Both writing
 * actions disable their button while they run and take a view check first, so that an answer
 * arriving after the person has moved on is not announced. Marks for new records are shared by the
 * register and the attendance list.
 */
import { writeRows } from '../../../core/long-list.ts';
import { html } from '../../../core/markup.ts';
import { monthIn } from '../../../core/messages.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../../../core/phrases.ts';
import { confirm } from '../../../core/questions.ts';
import { writeList } from '../../../core/write-list.ts';
import { postSalaryRun, type SalaryRunOutcome, type Wages } from '../../../services/payroll/salary-run.ts';
import {
  isPaidMonthly,
  type PayTotal,
  paySettings,
  payTotals,
  staffOn,
  worksOn,
} from '../../../services/reports/registers.ts';
import { amountsIn } from '../../../services/reports/report.ts';
import type { ReportRow } from '../../../shared/drawn-report.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { codeOf, reasonOf } from '../../../shared/reason-of.ts';
import type { AttendanceDay, Employee } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { figureCells } from '../figure-cells.ts';

/** Who is employed for what pay, and who worked when: both as this device knows them. Wages are posted by the server. */
export interface PayrollPageFunctions {
  renderPayroll(): void;
  /** Offers to switch payroll on, where the business has it off. */
  checkPayrollGate(): void;
  /** Posts the wages of this month, once the person has seen them. */
  postSalaryRun(): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends PayrollPageFunctions {}
}

/**
 * Handed to noRows in place of the register, both when nobody is employed and when the figures
 * could not be worked out.
 */
const COLUMNS = 7;
/**
 * Counts records, not dates: three people marked on one date use up three. The hours above the
 * list are summed over the same cut.
 */
const DAYS_SHOWN = 60;
const AMOUNTS = ['Basic', 'Allowances', 'Deductions'];

/**
 * The type asks for an entry for each outcome, so a new one cannot be forgotten. Declined has no
 * text because the person has just said no.
 */
const SAID: Readonly<Record<SalaryRunOutcome, Phrase | undefined>> = {
  posted: 'Salary run posted to the journal.',
  'already posted': "This month's salary run is already posted to the journal.",
  'no ledger accounts': 'Set up Payroll ledger accounts in Settings before posting a salary run.',
  declined: undefined,
};

/**
 * The two buttons are looked up once, so they have to be in the document when this runs; otherwise
 * they get no listener. The tables and figures are looked up at each drawing.
 */
export function installPayrollPage(shell: Shell): PayrollPageFunctions {
  const { $, D, S } = shell;
  const post = $<HTMLButtonElement>('#btnPostSalary');
  const enable = $<HTMLButtonElement>('#payGateBtn');
  /** Each that was added here stands out once. */
  const seen = new WeakSet<Employee | AttendanceDay>();
  /** How often the server was asked whether payroll is on: only its last answer counts. */
  let asked = 0;

  post?.addEventListener('click', () => void postWages(post));
  enable?.addEventListener('click', () => void switchOn(enable));

  // Gives the uploader only when online and signed in. Callers keep the result for their whole
  // run, so one run does not change servers halfway.
  const server = () => {
    const uploader = globalThis.ZarlenUploader;
    return S.online && uploader?.isAuthenticated() ? uploader : undefined;
  };
  /** Who works here today. */
  const present = () => D.employees.filter(worksOn(shell.isoToday()));
  const isShown = () => shell.shownPage() === 'payroll';

  // Asking uses the mark up: the first drawing on the visible page gives "new", the next one
  // nothing. A drawing while another page is shown leaves the mark for later. Records are told
  // apart by object, so a replaced object that is still fresh stands out again.
  function markOf(record: Employee | AttendanceDay): string {
    const isNew = record.fresh && !seen.has(record) && isShown();
    if (isNew) seen.add(record);
    return isNew ? 'new' : '';
  }

  async function postWages(button: HTMLButtonElement): Promise<void> {
    // The disabled button is the lock against a second run, and it also covers calls through the
    // returned postSalaryRun, which passes the same button.
    if (button.disabled) return;
    const uploader = server();
    if (!uploader) {
      shell.toast('Connect to post payroll to the ledger');
      return;
    }
    // Has to be taken before the first await, as it stands for the view in which the person
    // started.
    const isCurrent = shell.captureWriteView();
    button.disabled = true;
    tell(button, 'Posting…');
    try {
      // This is the imported function. The method of the same name in the returned object does not
      // hide it, and leads back to postWages.
      const outcome = await postSalaryRun({
        get: (path) => uploader.get(path),
        post: shell.postCanonical,
        today: shell.isoToday(),
        isCurrent,
        confirm: askToPost,
      });
      const said = SAID[outcome];
      if (said && isCurrent()) shell.toast(said);
    } catch (error) {
      if (isCurrent()) shell.toast(reasonOf(error, 'Could not post the salary run.'));
    } finally {
      // Runs after a refusal or an error as well, and whatever page is shown by then; without it
      // the button would stay locked.
      button.disabled = false;
      tell(button, 'Post salary run to journal');
    }
  }

  function askToPost({ month, employees, gross, net, unpaid }: Wages): Promise<boolean> {
    const { plain } = amountsIn(S.cur);
    // The month comes with more than YYYY-MM, and monthIn is given just those seven characters.
    const named = monthIn(globalThis.ZarlenI18n?.language() ?? 'en', month.slice(0, 7));
    const sums: Phrase = [
      'Month {month}, employees: {count}, gross {currency} {gross}, net {net}. Wages are accrued; nobody is paid by this.',
      { month: named, count: employees, currency: S.cur, gross: plain(gross), net: plain(net) },
    ];
    // With unpaid entries, the sums and each entry are put into words first and joined into one
    // string; otherwise the phrase is passed on as it is.
    return confirm({
      title: 'Post this salary run?',
      message: unpaid.length > 0 ? [sums, ...unpaid].map(say).join(' ') : sums,
      confirmText: 'Post salary run',
      danger: false,
    });
  }

  function showGate(isOff: boolean): void {
    $('#payGate')?.classList.toggle('hide', !isOff);
    if (!isOff || !enable) return;
    enable.disabled = false;
    tell(enable, 'Enable Payroll');
  }

  async function askForGate(): Promise<void> {
    // Counted before the early returns, so that they, too, outdate a question still under way. If
    // a second call makes this 2 while the first waits, the first was noted with 1 and its answer
    // is dropped.
    asked += 1;
    const uploader = server();
    if (!uploader || !isShown()) return showGate(false);
    // A module that is off settles the matter without asking the server.
    if (!shell.moduleIsEnabled('payroll')) return showGate(true);
    const latest = businessOwner(() => [asked]);
    let isOff = false;
    try {
      const settings = await uploader.get('/payroll/settings');
      // Anything but an object whose enabled is exactly true counts as off, null and the text
      // "true" included.
      isOff = !(settings instanceof Object && 'enabled' in settings && settings.enabled === true);
    } catch (error) {
      // Other errors, such as a lost connection, leave the gate hidden: they do not say that
      // payroll is off.
      isOff = codeOf(error) === 'MODULE_NOT_ENABLED';
    }
    if (latest.holds()) showGate(isOff);
  }

  async function switchOn(button: HTMLButtonElement): Promise<void> {
    const isCurrent = shell.captureWriteView();
    button.disabled = true;
    tell(button, 'Enabling…');
    try {
      // The switch itself belongs to the module.
      await shell.postCanonical('/modules/enable', { modules: ['payroll'] });
      await shell.postCanonical('/payroll/enable', {});
      // Has to come before askForGate, which reads the enabled modules first and would show the
      // gate again from an old list.
      await shell.refreshMerchantModules();
      if (isCurrent()) shell.toast('Payroll enabled');
      await askForGate();
    } catch (error) {
      if (isCurrent()) shell.toast(reasonOf(error, 'Could not enable payroll'));
    } finally {
      button.disabled = false;
      tell(button, 'Enable Payroll');
    }
  }

  function employeeMarkup({ c: [code, name, role, ...amounts] }: ReportRow, employee: Employee): string {
    return html`<tr class="${markOf(employee)}"><td class="muted" data-no-i18n>${code}</td>
      <td class="named"><b>${ownText(String(name))}</b></td><td class="muted">${ownText(String(role))}</td>
      ${figureCells(amounts, AMOUNTS)}</tr>`;
  }

  // A total has its label in the second cell. The first and third are skipped, and the label spans
  // all three columns.
  function totalMarkup({ c: [, label, , ...amounts] }: ReportRow): string {
    return html`<tr class="total"><td colspan="3" class="named">${label}</td>${figureCells(amounts, AMOUNTS)}</tr>`;
  }

  function drawRegister(): void {
    const body = $('#prTable tbody');
    // Rows find their employee by position, so this list and staffOn have to give the same people
    // in the same order.
    const records = present();
    // Keys are the ids of the places on the page. Basic 50000, allowances 5000 and deductions 2000
    // give 55000, 2000 and 53000.
    const figures: Record<string, (pay: PayTotal) => bigint> = {
      prGross: ({ basic, allowances }) => basic + allowances,
      prDed: ({ deductions }) => deductions,
      prNet: ({ basic, allowances, deductions }) => basic + allowances - deductions,
    };
    const write = (text: (figure: (pay: PayTotal) => bigint) => string) => {
      for (const [id, figure] of Object.entries(figures)) {
        const place = $(`#${id}`);
        if (place) place.textContent = text(figure);
      }
    };
    try {
      const staff = staffOn(D.employees, shell.isoToday());
      const rows = paySettings(staff, S.cur);
      const monthly = staff.filter(isPaidMonthly);
      const totals = payTotals(monthly, S.cur);
      // One foreign currency is enough to put the code before every sum, the home one included.
      // With no totals this is true and the text is empty.
      const isHome = totals.every(({ currency }) => currency === S.cur);
      write((figure) =>
        totals
          .map((pay) => `${isHome ? '' : `${pay.currency} `}${amountsIn(pay.currency).plain(figure(pay))}`)
          .join(' · '),
      );
      const others = staff.length - monthly.length;
      const note = $('#prRates');
      note?.classList.toggle('hide', others === 0);
      tell(note, [
        others === 1
          ? 'These are monthly salaries. {count} person is paid by the day or hour: Payroll operations says what they earned.'
          : 'These are monthly salaries. {count} people are paid by the day or hour: Payroll operations says what they earned.',
        { count: others },
      ]);
      if (staff.length === 0) {
        writeRows(body, [shell.noRows(COLUMNS, say('No employees.'))], String);
        return;
      }
      // Rows beyond the last employee are totals: with three people, rows 0 to 2 are theirs, and
      // from row 3 on no employee is found.
      writeRows(
        body,
        rows.map((row, at) => ({ row, employee: records[at] })),
        ({ row, employee }) => (employee ? employeeMarkup(row, employee) : totalMarkup(row)),
        { textOf: ({ row }) => row.c.join(' ') },
      );
    } catch (error) {
      // The sums are replaced along with the rows, so that no earlier figure stays above a table
      // that could not be drawn.
      writeRows(body, [shell.noRows(COLUMNS, say(reasonOf(error, 'Unavailable')))], String);
      write(() => say('Unavailable'));
    }
  }

  function drawAttendance(): void {
    // Copied first, because sort changes the array in place. Newest comes first; a day without a
    // date counts as '' and goes last.
    const days = [...(D.attendance ?? [])]
      .sort(({ d: one = '' }, { d: other = '' }) => (one < other ? 1 : one > other ? -1 : 0))
      .slice(0, DAYS_SHOWN);
    // One decimal, rounded for display alone: the sums below add minutes first. Three days of 20
    // minutes show 0.3 each but 1.0 together.
    const hours = (minutes: number) => (minutes / 60).toFixed(1);
    // A missing status is shown as present, and one that STATUS does not know appears as it was
    // recorded.
    const dayMarkup = (day: AttendanceDay) => html`<tr class="${markOf(day)}"><td>${shell.dailyDate(day.d)}</td>
      <td class="named"><b>${ownText(day.en || '—')}</b></td><td>${inMarkup(STATUS[day.st ?? 'present'] ?? String(day.st))}</td>
      ${figureCells([hours(day.mins ?? 0), hours(day.ot ?? 0)], ['Hours', 'Overtime'])}</tr>`;
    const none = 'No attendance recorded yet. Days marked on any device appear here after a sync.';
    writeList($('#atTable tbody'), days.length > 0 ? days.map(dayMarkup) : [shell.noRows(5, say(none))]);

    const sum = (minutes: (day: AttendanceDay) => number | undefined) =>
      days.reduce((total, day) => total + (minutes(day) ?? 0), 0);
    const [worked, overtime] = [sum(({ mins }) => mins), sum(({ ot }) => ot)];
    const count: Phrase = [days.length === 1 ? '{count} day' : '{count} days', { count: days.length }];
    const parts = [count, ['· {hours} h', { hours: hours(worked) }] as Phrase];
    // Left out at zero, so the line ends with the hours worked.
    if (overtime > 0) parts.push(['+ {hours} h overtime', { hours: hours(overtime) }]);
    const line = $('#atSub');
    if (days.length > 0) tell(line, ...parts);
    else line?.replaceChildren();
  }

  return {
    renderPayroll() {
      drawRegister();
      const count = $('#prCount');
      if (count) count.textContent = String(present().length);
      drawAttendance();
    },
    checkPayrollGate: () => void askForGate(),
    async postSalaryRun() {
      if (post) await postWages(post);
    },
  };
}

/**
 * Declared below its use, which works because rows are drawn only after the whole module has been
 * loaded.
 */
const STATUS: Readonly<Record<string, string>> = {
  present: 'Present',
  absent: 'Absent',
  leave: 'On leave',
  holiday: 'Holiday',
};
