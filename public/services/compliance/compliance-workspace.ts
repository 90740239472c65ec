/*
 * Builds the compliance card in a host element: a toolbar, a status line and a paged list of
 * recorded cases. Mounting stops early without a card or without the right to set taxes; otherwise
 * it loads the forms, then the first page of cases, then the buttons that depend on the country.
 * Requests made through `workspace.get` are checked against the current business before and after.
 * The dialogs ask the server for a working and open it as a preview, and two of them can carry its
 * digest into a new case through `cases.start`.
 */
import { element } from '../../core/element.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { getFromServer } from '../api.ts';
import type { SearchResultRow } from '../search/header-search-records.ts';
import { factsOf, maySetTaxes, openTaxCard, pressing } from '../taxes/tax-settings-card.ts';
import { type ComplianceCaseVersion, type ComplianceWorkflowForm, readCasePage, readForms } from './case-answers.ts';
import { type CasePreset, openCase } from './case-dialog.ts';
import { ownWords, searchField } from './record-search.ts';
import { ukPanels } from './uk-panels.ts';
import {
  dateField,
  openDialog,
  openPreview,
  readable,
  type Workspace,
  type WorkspaceDialog,
} from './workspace-dialog.ts';

const CASES_ON_A_PAGE = 25;

/** What an owner or admin prepares and records to account for the business. Nothing is filed or sent from here. */
export async function mountComplianceWorkspace(
  host: HTMLElement | null,
  platform: Platform = browserPlatform(),
): Promise<void> {
  const card = host && openTaxCard(host, 'Compliance workspace', platform);
  if (!card) return;
  host.append(
    element(
      'p',
      { class: 'muted' },
      'Prepare statements, review country profiles and manage privacy or filing evidence. Recorded reviews do not certify compliance. Evidence files stay on this device; only their digests and references are recorded.',
    ),
  );
  // Stops before the toolbar is built and before anything is asked of the server.
  if (!maySetTaxes()) {
    host.append(element('p', {}, 'Ask an owner or admin to manage operating records.'));
    return;
  }

  /** The business has changed without a word: the card begins anew, if the person wants it. */
  function needActive(): void {
    // An inactive card always ends in the error below, so the caller never goes on with an answer.
    // The notice is added only while the card's signal is not aborted and the host is still on the
    // page. `card?.` is needed because a hoisted function doesn't keep the narrowing from the
    // check above.
    if (card?.active()) return;
    if (card && host && !card.signal.aborted && host.isConnected) {
      card.dispose();
      const words = 'The business or screen changed while loading. Reload the workspace in the current business.';
      host.append(
        element('p', { role: 'status' }, words),
        pressing('Reload compliance workspace', () => {
          host.replaceChildren();
          void mountComplianceWorkspace(host, platform);
        }),
      );
    }
    throw new Error('The business or session changed.');
  }

  const workspace: Workspace = {
    platform,
    signal: card.signal,
    active: card.active,
    // Checked twice: first so that nothing is asked for a business that has been left, then so
    // that an answer arriving after a switch is thrown away. A caller may pass a signal of its
    // own; otherwise the request ends with the card.
    async get(path, signal = card.signal) {
      needActive();
      const answer = await getFromServer(path, { signal });
      needActive();
      return answer;
    },
  };
  const status = element('p', { role: 'status' });
  const list = element('ul', { class: 'tax-rows compliance-cases' });
  const cases = caseList(workspace, status, list);
  const uk = ukPanels(workspace);
  host.append(
    status,
    element(
      'div',
      { class: 'toolbar' },
      ...uk.buttons,
      pressing('Comparative statements', () => prepareStatements(workspace, cases.start)),
      pressing('Country tax working', () => prepareTaxWorking(workspace, cases.start)),
      pressing('Start workflow', () => cases.start()),
      pressing('Refresh cases', () => void cases.load()),
      pressing('Document preflight', () => reviewDocument(workspace)),
      pressing('Retention plan', () => reviewRetention(workspace)),
    ),
    list,
  );
  // `open` reports its own failures and doesn't throw for them, so the country's buttons are still
  // looked up when the cases can't be read.
  await cases.open();
  try {
    await uk.show();
  } catch (error) {
    if (!workspace.active()) return;
    // A paragraph of its own, so that the message about the cases in `status` stays readable.
    const problem = element('p', { role: 'status' });
    tell(problem, 'Country-specific company settings are unavailable.', reasonOf(error));
    host.append(problem);
  }
}

/** The recorded cases, the latest first. */
function caseList(workspace: Workspace, status: HTMLElement, list: HTMLElement) {
  // Empty means not loaded yet: `start` then refuses, and a refresh fetches the forms before the
  // cases.
  let forms: readonly ComplianceWorkflowForm[] = [];
  let isLoading = false;

  async function open(): Promise<void> {
    tell(status, 'Loading operating workflows…');
    try {
      forms = readForms(await workspace.get('/compliance/forms'));
    } catch (error) {
      if (workspace.active()) tell(status, 'Compliance workflows unavailable.', reasonOf(error));
      // Without forms no cases are asked for; "Refresh cases" tries both again.
      return;
    }
    await load();
  }

  /** False where the page couldn't be read. */
  async function load(cursor?: string): Promise<boolean> {
    // One page at a time, or two answers could mix in the list. The mark is set before the first
    // `await`, so a second click can't slip in between, and `finally` lifts it after a failure
    // too.
    if (isLoading || !workspace.active()) return false;
    isLoading = true;
    tell(status, 'Loading compliance cases…');
    try {
      const query = new URLSearchParams({ limit: String(CASES_ON_A_PAGE), ...(cursor && { cursor }) });
      const { rows, next } = readCasePage(await workspace.get(`/compliance/cases?${query}`));
      // Emptied only once the new first page has been read and understood: a failed refresh leaves
      // the old rows standing. With a cursor, the rows are added below instead.
      if (!cursor) list.replaceChildren();
      list.append(...rows.map(lineOf));
      if (next) list.append(moreAfter(next));
      tell(
        status,
        rows.length > 0
          ? 'Business-recorded evidence; independent approval remains unverified.'
          : 'No operating cases are recorded in this page. Start a workflow to record actual facts.',
      );
      return true;
    } catch (error) {
      if (workspace.active()) tell(status, 'Cases unavailable.', reasonOf(error));
      return false;
    } finally {
      isLoading = false;
    }
  }

  function moreAfter(cursor: string): HTMLElement {
    const more = element('li', {});
    more.append(
      pressing('Load more cases', () => {
        if (isLoading) return;
        // Taken away before loading, so that the new rows follow directly on the old ones and the
        // same page can't be asked for twice.
        more.remove();
        void load(cursor).then((isRead) => {
          // What failed can be asked for again.
          if (!isRead) list.append(more);
        });
      }),
    );
    return more;
  }

  function lineOf(row: ComplianceCaseVersion): HTMLElement {
    const { legal_hold, due_on, assessment_due_at } = row.payload;
    // Kinds of case name their period differently: the tax working below starts a case with
    // `period_start` and `period_end`, the statements with `from` and `to`. The second pair steps
    // in only where the first is `undefined`.
    const { period_start: from = row.payload.from, period_end: to = row.payload.to } = row.payload;
    // A kind without a form is still listed, under a readable form of its own name.
    const facts: Phrase[] = [
      forms.find(({ kind }) => kind === row.kind)?.label ?? readable(row.kind),
      readable(row.state),
      ['version {revision}', { revision: row.revision }],
    ];
    if (legal_hold) facts.push('Legal hold active');
    if (due_on) facts.push(['Response due {date}', { date: String(due_on) }]);
    if (assessment_due_at) facts.push(['Assessment due {date}', { date: inUTC(String(assessment_due_at)) }]);
    if (from && to) facts.push(['{from} to {to}', { from: String(from), to: String(to) }]);
    const line = factsOf('li', ...facts);
    if (row.party_name) line.append(' · ', ownWords(row.party_name));
    // `forms` is looked up at the click, so the dialog gets the forms as they are then. `load`
    // goes along as `recorded`, the way back to a fresh list.
    line.append(pressing('Open record', () => openCase(workspace, { forms, row, recorded: load })));
    return line;
  }

  function start(preset?: CasePreset): void {
    if (forms.length === 0) {
      tell(status, 'Load the operating workflows before starting a case.');
      return;
    }
    openCase(workspace, { forms, ...(preset && { preset }), recorded: load });
  }

  // The outer `load` takes no cursor and so begins again with the first page.
  return { open, load: () => (forms.length > 0 ? load() : open()), start };
}

/** "2026-03-12T10:20:30.000Z" as its form shows it, to the minute. */
const inUTC = (moment: string) => moment.replace(/T(\d\d:\d\d).*Z$/, ' $1 UTC');

type StartCase = (preset: CasePreset) => void;

/**
 * The keys of the object become the names of the parameters, so renaming one changes the request.
 * Two dates give "from=2026-01-01&to=2026-03-31"; an empty field is sent as an empty value.
 */
const query = (fields: Readonly<Record<string, HTMLInputElement>>) =>
  new URLSearchParams(Object.entries(fields).map(([name, { value }]) => [name, value]));

function prepareStatements(workspace: Workspace, start: StartCase): void {
  const dialog = openDialog(workspace, 'Comparative financial statements');
  const periods = {
    from: dateField(workspace, dialog.fields, 'Current period start'),
    to: dateField(workspace, dialog.fields, 'Current period end'),
    compare_from: dateField(workspace, dialog.fields, 'Earlier period start'),
    compare_to: dateField(workspace, dialog.fields, 'Earlier period end'),
  };
  tell(
    dialog.status,
    'Choose complete, non-overlapping periods. This prepares a technical package with disclosure topics; statutory approval remains unverified.',
  );
  const prepare = async () => {
    const value = await dialog.get(`/reports/financial-statements?${query(periods)}`);
    const { current, comparative, review_digest } = fieldsOf(value);
    const [now, before] = [fieldsOf(current), fieldsOf(comparative)];
    // Taken from the answer and not from the date fields: those can be changed while the request
    // runs, and the periods must belong to the digest beside them.
    const data = {
      from: now.from,
      to: now.to,
      compare_from: before.from,
      compare_to: before.to,
      report_digest: review_digest,
    };
    dialog.close();
    openPreview(workspace, {
      title: 'Financial statements and disclosure review',
      kind: 'financial-statements',
      value,
      uses: [{ label: 'Start statement review', run: () => start({ kind: 'accounting_review', data }) }],
    });
  };
  dialog.act('Prepare statements', prepare, 'btn--primary');
}

function prepareTaxWorking(workspace: Workspace, start: StartCase): void {
  const dialog = openDialog(workspace, 'Country tax working');
  const period = {
    from: dateField(workspace, dialog.fields, 'Period start'),
    to: dateField(workspace, dialog.fields, 'Period end'),
  };
  const prepare = async () => {
    const value = await dialog.get(`/compliance/tax-working?${query(period)}`);
    const { country_code, from, to, working_digest, report } = fieldsOf(value);
    // The answer's `from` and `to` are renamed to the keys that a filing case uses for its period.
    const data = { country_code, period_start: from, period_end: to, working_digest };
    const evidence = { label: 'Prepare filing evidence', run: () => start({ kind: 'filing_evidence', data }) };
    openPreview(workspace, {
      title: 'Country tax working paper',
      kind: 'country-tax-working',
      value,
      uses: fieldsOf(report).reconciled === true ? [evidence] : [],
    });
  };
  dialog.act('Prepare working', prepare, 'btn--primary');
}

function reviewRetention(workspace: Workspace): void {
  const title = 'Contact retention review';
  const dialog = openDialog(workspace, title);
  const day = dateField(workspace, dialog.fields, 'As of date');
  // Calls itself for each further page. The first request goes through the form's dialog, a later
  // one through the preview it was asked from. `asOf` is handed along, so all pages are about the
  // same day even if the field has changed since.
  const read = async (from: WorkspaceDialog, asOf: string, cursor?: string): Promise<void> => {
    const asked = new URLSearchParams({ as_of: asOf, ...(cursor && { cursor }) });
    const value = await from.get(`/compliance/retention-plan?${asked}`);
    const { next_cursor: next } = fieldsOf(value);
    openPreview(workspace, {
      title,
      kind: 'retention-plan',
      value,
      next: typeof next === 'string' && ((preview) => read(preview, asOf, next)),
    });
  };
  dialog.act('Prepare review', () => read(dialog, day.value), 'btn--primary');
}

function reviewDocument(workspace: Workspace): void {
  const title = 'Country document preflight';
  const dialog = openDialog(workspace, title);
  let chosen: SearchResultRow | undefined;
  searchField(workspace, dialog, dialog.fields, {
    label: 'Find an invoice or supplier bill by number or party',
    kinds: ['invoices', 'bills'],
    noneFound: 'No matching invoice or bill.',
    about: ({ kind }) => factsOf('span', readable(kind)),
    choose(row) {
      chosen = row;
      // `review` is declared further down. That works because the search field calls `choose` only
      // on typing or on a click, never while it is being built. Typing passes nothing, so the
      // button is locked until a new match is chosen.
      review.disabled = !row;
    },
  });
  const check = async () => {
    if (!chosen) return;
    const value = await dialog.get(`/compliance/documents/${chosen.kind}/${encodeURIComponent(chosen.id)}`);
    openPreview(workspace, { title, kind: 'document-preflight', value });
  };
  const review = dialog.act('Review selected document', check, 'btn--primary');
  // Nothing is chosen at first, and `choose` has not run yet, so the button has to be locked by
  // hand.
  review.disabled = true;
}
