/*
 * Publishes services of the shell under `DodevaVhell` names for callers outside it. The entries
 * adapt between the two sides: they accept the argument order and shapes that callers use, add
 * what the shell knows, such as today's date or the currency of the business, and give results
 * back under the field names callers read. Checks, sums and markup are left to the imported
 * services. Money passes through in minor units until a formatter writes it.
 */
import type { FinancialReport } from '../../../packages/database/reads/ledger-report.ts';
import { writeShortDecimal } from '../../../packages/shared/decimal.ts';
import type { CanonicalReader } from '../../local/canonical-reads.ts';
import { documentLease } from '../../services/document-delivery.ts';
import { createDocumentPrint } from '../../services/papers/document-print.ts';
import { readAdvance } from '../../services/parties/advance-contract.ts';
import { readAgeing } from '../../services/parties/ageing.ts';
import { readCollectionReport } from '../../services/parties/collection-report.ts';
import { whole } from '../../services/reports/book-accounts.ts';
import { readDailyBriefing } from '../../services/reports/daily-briefing.ts';
import {
  assetClasses,
  assetSchedule,
  assetTotals,
  grossPay,
  payDeductions,
  paySettings,
  payTotals,
  staffOn,
} from '../../services/reports/registers.ts';
import { REPORT_CARDS, type ReportKey } from '../../services/reports/report-cards.ts';
import { makeReport } from '../../services/reports/report-makers.ts';
import { savedTime } from '../../services/values/saved-time.ts';
import { documentMoney } from '../../services/values/shell-document-money.ts';
import type { ShellReport } from '../../shared/drawn-report.ts';
import type { ExactMoney } from '../../shared/money.ts';
import { publishForOthers } from '../../shared/publish.ts';
import type { Employee, FixedAsset, Party } from '../../shared/shell-records.ts';
import type { Shell } from './context.ts';
import { briefingMarkup } from './dashboard/briefing-markup.ts';
import type { Days, TrendFigures } from './dashboard/trend-figures.ts';
import { cashMarkup, expenseMarkup } from './dashboard/trend-markup.ts';

/** The registers of the device are read in the currency of the business. */
interface RegisterGround {
  /**
   * Callers may hand over a larger object; only its currency is read here.
   */
  readonly currency: string;
}

/**
 * What other pages and the phone application ask the shell for, by subject. They hand over what they know of the shell; it draws
 * with what it knows itself.
 */
export function installPublishedServices(shell: Shell) {
  const { S, platform } = shell;
  const reportsOf = (keys: readonly ReportKey[]) => {
    // Gathered once for each call and shared by the reports made in it, so a later call works with
    // needs asked for anew.
    const needs = shell.reportNeeds();
    return Object.fromEntries(keys.map((key) => [key, makeReport(key, needs)]));
  };
  // The service can make further ones like itself. `create` without a loader passes on the present
  // one; with its own, the new service and those made from it use that instead. The recursion runs
  // only when `create` is called, so it doesn't go on endlessly.
  const printService = (load = () => import('../../services/reviewed-report-print.ts')) => ({
    create: ({ load: own = load } = {}) => Object.freeze(printService(own)),
    lease: () => documentLease(platform.page),
    ...createDocumentPrint(platform.page, load),
  });

  // An entry such as `render: shell.renderDashboard` looks its function up now, while this runs.
  // Those written as arrow functions look theirs up at each call.
  publishForOthers({
    DodevaVhellDashboard: { render: shell.renderDashboard },
    DodevaVhellCashbook: { render: shell.renderCashbook },
    DodevaVhellLedger: {
      render: shell.renderLedgerView,
      minor: whole,
      // The exponent says how many digits of `value` are decimals: with an exponent of 2, 12345n
      // stands for 123.45.
      format: (money: ExactMoney, value: bigint, currency: string) =>
        documentMoney.amount(writeShortDecimal(value, money.currencyExponent(currency))),
    },
    DodevaVhellAging: {
      read: (parties: readonly Party[], reader: CanonicalReader, isCustomer: boolean, day: string) =>
        readAgeing(parties, reader.agingOfParties(isCustomer, day)),
      render: ({ customer }: { customer: boolean }) => shell.renderLedger(customer ? 'deb' : 'cred'),
    },
    DodevaVhellCollections: {
      /** Gives the server's report back, or fails with what is wrong with it. */
      report(source: unknown, currency: string, _exact: unknown, isSupplier = false) {
        // Called only for its failure; what it returns is dropped. `_exact` isn't used, but it
        // holds the third place so that `isSupplier` is found in the fourth.
        readCollectionReport(source, currency, isSupplier);
        return source;
      },
      renderReceivables: shell.renderDailyCollections,
      renderPayables: shell.renderDailyPayables,
    },
    DodevaVhellAdvances: {
      /** Gives the server's answer back, or fails with what is wrong with it. */
      read(answer: unknown, paymentId: string, partyId: string, currency: string, isSupplier = false) {
        readAdvance(answer, { paymentId, partyId, currency, isSupplier });
        return answer;
      },
      // The first argument is ignored in all three; the id has to come second.
      review: (_: unknown, id: string) => shell.dailyReviewAdvance(id),
      apply: (_: unknown, id: string) => shell.dailyChangeAdvance(id, 'apply'),
      release: (_: unknown, id: string) => shell.dailyChangeAdvance(id, 'release'),
    },
    DodevaVhellDocumentPrint: printService(),
    DodevaVhellPayroll: { postSalaryRun: () => shell.postSalaryRun() },
    DodevaVhellReports: {
      cards: REPORT_CARDS,
      build({ R }: { R: Record<string, ShellReport> }) {
        // Fills the caller's own object: reports under the same keys are replaced, and other
        // entries in `R` stay.
        Object.assign(R, reportsOf(REPORT_CARDS.map(({ k }) => k)));
      },
    },
    DodevaVhellFinancialReports: {
      whole,
      // Returns a new object with a fixed set of reports, unlike `build` above, which writes into
      // the one it is given.
      build: () => reportsOf(['coa', 'tb', 'pl', 'bs', 'gl', 'cf', 'cstmt', 'vstmt', 'tax-sum']),
    },
    DodevaVhellSettingsReports: {
      assetSchedule: (assets: readonly FixedAsset[], { currency }: RegisterGround) => assetSchedule(assets, currency),
      assetClasses: (assets: readonly FixedAsset[], { currency }: RegisterGround) => assetClasses(assets, currency),
      assetTotals: (assets: readonly FixedAsset[], ground: RegisterGround) =>
        assetTotals(assets, ground.currency).map(({ currency, cost, written }) => ({
          currency,
          costMinor: cost,
          accMinor: written,
        })),
      // The staff are picked for today's date on the device's side, so the same employees can give
      // another result on another day.
      payroll: (employees: readonly Employee[], { currency }: RegisterGround, isDeductionsOnly = false) =>
        (isDeductionsOnly ? payDeductions : paySettings)(staffOn(employees, shell.isoToday()), currency),
      payrollGross: (employees: readonly Employee[], { currency }: RegisterGround) =>
        grossPay(staffOn(employees, shell.isoToday()), currency),
      // Gross is put together here: a basic of 50000 and allowances of 10000 give 60000.
      // Deductions of 4000 go out beside it and are not subtracted.
      payrollTotals: (employees: readonly Employee[], ground: RegisterGround) =>
        payTotals(staffOn(employees, shell.isoToday()), ground.currency).map(
          ({ currency, basic, allowances, deductions }) => ({
            currency,
            gross: basic + allowances,
            deductions,
          }),
        ),
    },
    DodevaVhellBriefing: {
      body(_: unknown, answer: unknown) {
        const { dailyDate, pageOfLowStock, findsPage, merchantHasModule } = shell;
        const ground = { dailyDate, pageOfLowStock, findsPage, merchantHasModule, time: savedTime };
        // The answer is read in the currency the shell has at the time of the call. If reading it
        // fails, the failure reaches the caller and no markup is returned.
        return briefingMarkup(ground, readDailyBriefing(answer, S.cur)).join('');
      },
    },
    DodevaVhellManagementTrends: {
      html({ money }: { money(minor: bigint): string }, shown: ShownTrends) {
        const { range, currency, days, totalIn: incoming, totalOut: outgoing, flow, report } = shown;
        const [opening, closing] = [whole(flow.openingMinor), whole(flow.closingMinor)];
        const words = { currency, money, day: shell.dailyDate };
        // Two separate pieces, for the caller to place. Both get the same `words`, so they agree
        // on currency, number format and dates.
        return {
          cash: cashMarkup({ range, days, incoming, outgoing, opening, closing }, words),
          expense: expenseMarkup(report, words),
        };
      },
    },
  });
  return {};
}

/**
 * Worked out by the caller beforehand. The totals are not checked against the days or the flow
 * here, so all of them have to cover the same range and currency.
 */
interface ShownTrends {
  readonly range: Days;
  readonly currency: string;
  readonly days: TrendFigures['days'];
  readonly totalIn: bigint;
  readonly totalOut: bigint;
  readonly flow: ReturnType<CanonicalReader['cashFlow']>;
  readonly report: FinancialReport;
}
