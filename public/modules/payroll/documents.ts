/*
 * Turns posted payroll into a printed paper, a PDF or a CSV. Each press goes through one shared
 * `turns()` and then through the three steps handed to `issueDocument`: authorize, prepare and
 * issue. Preparing reads the entries again and returns only what the chosen form needs, and
 * issuing picks its way by which of these is there. Progress, result and failure are told in the
 * status line of the host where the press began.
 */
import { type Actions, actionButton } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import { isOffline } from '../../core/state.ts';
import { fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { deliverPdf, documentPlatform } from '../../services/document-delivery.ts';
import { downloadCSV } from '../../services/files/csv-exporter.ts';
import { issueDocument } from '../../services/papers/issue-document.ts';
import { payrollSlipModel, printPayrollModel, readPayrollCurrency } from '../../services/papers/payroll-document.ts';
import {
  type PayrollEntry,
  payrollRegisterCsvRows,
  payrollRegisterModel,
} from '../../services/papers/payroll-register.ts';
import { reviewedDocumentIdentity } from '../../services/papers/reviewed-letterhead.ts';
import { authorizeReportAction, reportSources } from '../../services/report-document-access.ts';
import { pageMoney } from '../../shared/money.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { turns } from '../../shared/turns.ts';

/** Payslips and the register on paper. What leaves the screen was read again and adds up. */

const isPhone = () => documentPlatform().native;

/** The phone shares a PDF; it has no printer of its own. */
export function documentButtons(of: 'payslip' | 'register', isOff = false): string {
  const print = actionButton('print', of === 'payslip' ? 'Print payslip' : 'Print register', {
    icon: 'printer',
    isOff,
  });
  const label = isPhone() ? 'Share payroll PDF' : 'Download payroll PDF';
  // On the phone the PDF button stands alone, and its label speaks of sharing.
  return (isPhone() ? '' : print) + actionButton('pdf', label, { icon: 'file', isOff });
}

/** The actions of these buttons. Within a payslip they get its id; elsewhere they are for the register. */
export function payrollDocuments(place: Place, readEntries: () => Promise<PayrollEntry[]>) {
  // Made once per call, so print, PDF and CSV share it, whichever host they are pressed in.
  const inTurn = turns();

  async function issue(as: 'print' | 'pdf' | 'csv', slipId: string, isCurrent: () => boolean): Promise<Phrase> {
    // A CSV is authorized as a file, just as a PDF is.
    return issueDocument({
      as: as === 'print' ? 'print' : 'file',
      // The register's sources are asked for a single payslip too. Whether the device is offline
      // is read at this moment, not when the buttons were drawn.
      authorize: (actions) =>
        authorizeReportAction(reportSources('payrollRegister'), actions, { isCurrent, offline: isOffline() }),
      async prepare() {
        const entries = await readEntries();
        // A run whose `payslips` is no list adds none, and the others still count.
        const slips = entries.flatMap(({ run }) => {
          const { payslips } = fieldsOf(run);
          return isList(payslips) ? payslips : [];
        });
        const currency = await readPayrollCurrency(slips, (path) => place.get(path));
        const money = pageMoney();
        // Returns before the letterhead is reviewed: a CSV has none, so it needs neither the
        // settings nor the note.
        if (as === 'csv') return { csv: payrollRegisterCsvRows(entries, currency, money) };
        const getSettings = () => place.get('/settings');
        const { identity, note } = await reviewedDocumentIdentity({ isCurrent, getSettings });
        if (note) place.toast(note);
        // A payslip is looked up in the first entry alone, so `readEntries` has to put its run
        // there. Without a slip id, or without entries, the register is built.
        const [first] = entries;
        const model =
          slipId && first
            ? payrollSlipModel(first.run, first.summary, slipId, currency, money, identity)
            : payrollRegisterModel(entries, currency, money, identity);
        if (as === 'print') return { model, identity };
        // Loaded only here, so printing and CSV don't fetch the PDF renderer.
        const { renderAccountingPdf } = await import('../../services/papers/accounting-pdf.ts');
        const name = slipId ? `Payslip_${fieldsOf(first?.run).run_no}_${slipId}` : 'Posted_payroll_register';
        // Anything but letters, digits, underscore and hyphen becomes an underscore: run "2025/03"
        // with slip "7" gives Payslip_2025_03_7.pdf.
        return { pdf: await renderAccountingPdf(model), name: `${name.replace(/[^\w-]/g, '_')}.pdf` };
      },
      async issue({ csv, model, identity, pdf, name = '' }): Promise<Phrase> {
        if (csv) {
          const isTaken = await downloadCSV('Posted_payroll_register', csv);
          return isTaken ? 'Payroll CSV prepared.' : 'Nothing was exported.';
        }
        if (model) {
          printPayrollModel(model, identity);
          return 'Payroll document prepared.';
        }
        const platform = documentPlatform();
        // By now there is neither CSV nor model, so `pdf` is there; the empty array only satisfies
        // the type.
        const { status } = await deliverPdf(pdf ?? new Uint8Array(), name, {
          platform,
          isCurrent,
          action: platform.native ? 'share' : 'download',
        });
        return status === 'canceled' ? 'Sharing canceled.' : 'Payroll PDF prepared.';
      },
    });
  }

  // The host is passed as a function and asked at each press, so a host that was drawn anew is
  // found.
  return (host: () => HTMLElement): Actions<string> => {
    const press = (as: 'print' | 'pdf' | 'csv') => async (slipId: string) => {
      const shown = host();
      const line = part(shown, '[data-document-status]');
      // Bound to the element of this press. Once it is taken out of the page, or the place is
      // left, later phrases are dropped.
      const isCurrent = () => shown.isConnected && place.active();
      const say = (phrase: Phrase, isFailure = false) => {
        if (!isCurrent()) return;
        // The role is set before the text, so that a screen reader announces a failure as an
        // alert.
        line.setAttribute('role', isFailure ? 'alert' : 'status');
        tell(line, phrase);
      };
      await inTurn(async () => {
        say('Preparing payroll document…');
        try {
          say(await issue(as, slipId, isCurrent));
        } catch (error) {
          say(reasonOf(error), true);
        }
      });
    };
    return { print: press('print'), pdf: press('pdf'), csv: press('csv') };
  };
}
