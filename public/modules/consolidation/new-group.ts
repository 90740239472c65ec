/*
 * Makes a new consolidation group in two dialogs: the first chooses the businesses, the second
 * maps their accounts to the chart of the group. The charts of the chosen businesses are read
 * before the first dialog closes and are handed to the second, which proposes mappings, lets them
 * be changed one business at a time and sends everything as one request. Charts, members,
 * proposals and editors are matched by position, so their order must stay the same throughout.
 * Mappings are taken from an editor once it has been drawn and from the proposals until then.
 */
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Dialog, Page } from '../../components/page.ts';
import { busy } from '../../core/busy-button.ts';
import { element } from '../../core/element.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say, tell } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { consolidationResultMatches } from '../../services/consolidation-result.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { accountTitle } from '../../services/ledger/account-name.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Entity, type EntityChart, type GroupAccount, POLICY, readChart, readEntities } from './group-rows.ts';
import { SAVING, written, writtenField } from './review-texts.ts';

/** So many businesses make a group. */
export const LEAST = 2;
/**
 * The error in chooseEntities spells out both limits, so a change here or to LEAST needs a change
 * of that sentence.
 */
const MOST = 20;

/** Begins a new group: which businesses belong to it. The one that is open always does, and coordinates it. */
export async function chooseEntities(page: Page, saved: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const entities = readEntities(await dialog.get('/consolidation/entities'));
  // The button on the page is off when too few entities are known, but it stays on when they could
  // not be read, so they are counted again here.
  if (entities.length < LEAST) {
    throw new Error('Current report access to at least two separate entities is required.');
  }
  const { el, close } = dialog.open(chooserMarkup(entities));
  const form = part<HTMLFormElement>(el, 'form');
  const problem = part(form, '.report-error');
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    // Boxes are named by position, which works because chooserMarkup drew the same array in the
    // same order. The checked property is read directly, since FormData would leave out the
    // disabled box of the coordinator.
    const chosen = entities.filter((_, at) => part<HTMLInputElement>(form, `[name="entity-${at}"]`).checked);
    const release = busy(part<HTMLButtonElement>(form, '[type="submit"]'));
    try {
      if (chosen.length < LEAST || chosen.length > MOST) throw new Error('Choose 2 to 20 distinct entities.');
      // One chart that cannot be read fails them all, and the dialog stays open with the reason
      // and the choice that was made.
      const charts = await readCharts(dialog, chosen);
      const coordinator = charts.find(({ tenant_id }) => tenant_id === coordinatorId());
      if (!coordinator) throw new Error('Include the coordinator entity.');
      // Closed only now that the charts are at hand, because they are requested through this
      // dialog.
      close();
      await groupEditor(page, charts, coordinator, saved);
    } catch (error) {
      problem.hidden = false;
      tell(problem, reasonOf(error));
    } finally {
      release();
    }
  });
}

/**
 * Asked anew at each call. Without a session context it is undefined, no chart matches, and
 * chooseEntities refuses to go on.
 */
const coordinatorId = () => globalThis.ZarlenTenantSession?.context()?.tenantId;

/**
 * The requests run together, yet Promise.all returns the charts in the order of the entities, on
 * which the positions in groupEditor rest.
 */
const readCharts = (dialog: Dialog, entities: readonly Entity[]): Promise<EntityChart[]> =>
  Promise.all(
    entities.map(async (entity) => {
      const path = `/consolidation/entities/${encodeURIComponent(entity.tenant_id)}/chart`;
      return readChart(await dialog.get(path), entity);
    }),
  );

function chooserMarkup(entities: readonly Entity[]): string {
  const boxes = entities.map(({ tenant_id, name, currency }, at) => {
    const isCoordinator = tenant_id === coordinatorId();
    // The coordinator is ticked and locked, a business in the same currency is free to tick, and
    // another is locked unticked. With EUR as the summary currency, a EUR business can be chosen
    // and a USD one cannot.
    const state = isCoordinator ? 'checked disabled' : currency === summaryCurrency() ? '' : 'disabled';
    return html`<label class="check"><input type="checkbox" name="entity-${at}" ${safeHtml(state)}><span data-no-i18n>${name} · ${currency}</span></label>`;
  });
  return html`<form class="dialog">
    <div class="dialog__head">
      <h2>${inMarkup('Choose separate entities')}</h2>
      <button type="button" class="btn btn--ghost" data-close>${inMarkup('Close')}</button>
    </div>
    <p>${inMarkup('Only entities you can currently report on are listed. Same functional currency and explicit full ownership are required.')}</p>
    ${safeHtml(boxes.join(''))}
    <p class="report-error" role="alert" hidden></p>
    <div class="dialog__actions"><button type="submit" class="btn btn--primary">${inMarkup('Review source mappings')}</button></div>
  </form>`;
}

/** An account of a business, and which account of the group it stands for: none while the code is empty. */
interface Mapping {
  readonly account_id: string;
  /**
   * Text for display, made of code and name; the account itself is identified by account_id.
   */
  readonly name: string;
  /**
   * Limits the choices to group accounts of the same type.
   */
  readonly type: string;
  /**
   * The one field that is not readonly, being the one that the column of choices writes to.
   */
  group_code: string;
}

/** What a group is made of, as it is sent. */
type GroupBody = {
  readonly id: string;
  readonly title: string;
  readonly policy: string;
  readonly ownership_basis: string;
  readonly chart: readonly GroupAccount[];
  readonly members: readonly {
    readonly tenant_id: string;
    /**
     * Hundredths of a percent: 10,000 stands for full ownership, the one share that groupEditor
     * sends.
     */
    readonly ownership_bps: number;
    readonly mappings: readonly { readonly account_id: string; readonly group_code: string }[];
  }[];
};

interface GroupRequest extends ReviewedRequest {
  readonly body: GroupBody;
}

/** Settles once for all how the accounts of each business stand in the group, which has the chart of the coordinator. */
async function groupEditor(
  page: Page,
  charts: readonly EntityChart[],
  coordinator: EntityChart,
  saved: () => unknown,
): Promise<void> {
  const members = charts.map(({ tenant_id }) => tenant_id);
  // Sorted, so that the same businesses in another order find the same held record and draft. The
  // copy matters: sort works in place and would otherwise move members out of step with charts.
  const key = [...members].sort().join(':');
  const record = heldRecord<GroupRequest>(`consolidation-group:${key}`);
  const sent = record.intent?.body;
  const draft = await keepForm<GroupBody['members'][number]>('consolidation-group-form', {
    of: key,
    isSent: sent !== undefined,
    // Wrapped in an arrow because mapped is a constant declared further down; naming it here
    // directly would throw.
    lines: () => mapped(),
  });
  // A body that was already sent brings its own chart, since its mappings name codes from that
  // one. Otherwise the accounts of the coordinator are copied without their id, which has no place
  // in the chart of a group.
  const chart = sent?.chart ?? coordinator.accounts.map(({ code, name, type }) => ({ code, name, type }));
  // What was sent goes before what was kept as a draft, and both go before a fresh match by code
  // and type.
  const proposals = charts.map((entity) => proposed(entity, chart, sent?.members ?? draft.before?.lines));
  // Filled as businesses are shown, so a position without an entry is one whose accounts nobody
  // has looked at yet.
  const editors = new Map<number, LineEditor<Mapping>>();
  // Businesses that were not visited still count, with their proposals. Accounts without a group
  // code are dropped: of three accounts with the codes 1000, none and 2000, two mappings are sent.
  const mapped = (): GroupBody['members'] =>
    members.map((tenant_id, at) => ({
      tenant_id,
      ownership_bps: 10_000,
      mappings: (editors.get(at)?.all() ?? proposals[at] ?? [])
        .filter(({ group_code }) => group_code !== '')
        .map(({ account_id, group_code }) => ({ account_id, group_code })),
    }));

  openHeldForm(page.dialog(), record, {
    title: 'New consolidation group',
    draft,
    fields: fieldsMarkup(),
    texts: SAVING,
    // The braceless arrow stores the editor under the position of its business, which is how
    // mapped finds it later.
    ready: (form) =>
      showInTurn(form, charts, (at, host) => editors.set(at, mappingEditor(host, proposals[at] ?? [], chart))),
    // Called with the typed form, this takes the mappings as they stand at that moment. The title
    // is trimmed here, while the ownership basis is trimmed and measured by written.
    request: (typed) => ({
      path: '/consolidation/groups',
      body: {
        id: newRequestId(),
        title: String(typed.get('title')).trim(),
        policy: POLICY,
        ownership_basis: written(typed, 'ownership_basis'),
        chart,
        members: mapped(),
      },
    }),
    // Worded from the body and not from the form, so that the question shows what is to be sent.
    // The counts are therefore those left after accounts without a group code were dropped.
    question: ({ body }) => ({
      title: 'New consolidation group?',
      message: [
        `${body.title} · ${summaryCurrency()}`,
        body.ownership_basis,
        ...body.members.map(({ mappings }, at) =>
          say([
            '{business} · {count} explicit account mappings',
            { business: charts[at]?.name ?? '', count: mappings.length },
          ]),
        ),
        say(
          'Full ownership; same functional currency. Save immutable configuration only. No journal or source book changes.',
        ),
      ].join('\n'),
      confirmText: 'Confirm action',
    }),
    // The answer is judged against the path and body of this very request, not merely by its form.
    accepts: (answer, { path, body }) => consolidationResultMatches(path, body, answer),
    saved: () => ({ notice: 'Consolidation group saved', after: saved }),
  });
}

/** As it was sent or entered before, or else the account of the same code and type. */
function proposed(
  { tenant_id, accounts }: EntityChart,
  chart: readonly GroupAccount[],
  before: GroupBody['members'] | undefined,
): Mapping[] {
  // An earlier entry for this business is taken as complete. An account missing from it was left
  // without a group code, so it comes back empty and is not matched afresh.
  const mappings = before?.find((member) => member.tenant_id === tenant_id)?.mappings;
  return accounts.map(({ id, code, name, type }) => {
    // Code and type must both agree. Account 4000 of type income finds 4000 in the chart if that
    // is income too; were it an expense there, nothing would be proposed.
    const group_code = mappings
      ? mappings.find(({ account_id }) => account_id === id)?.group_code
      : chart.find((one) => one.code === code && one.type === type)?.code;
    return { account_id: id, name: `${code} · ${name}`, type, group_code: group_code ?? '' };
  });
}

const mappingEditor = (host: HTMLElement, lines: readonly Mapping[], chart: readonly GroupAccount[]) =>
  lineEditor<Mapping>(host, {
    name: 'Account {number}',
    columns: [
      { label: 'Account', show: ({ name }) => name, isText: true },
      {
        label: 'Group account',
        field: 'group_code',
        // Offering the same type alone keeps, say, an asset from being mapped to a liability by
        // hand.
        choices: ({ type }) => groupChoices(chart.filter((one) => one.type === type)),
      },
    ],
    lines,
  });

/**
 * The first choice has an empty code. For a mapping that means the account is left out; the lines
 * of an elimination refuse it in their check.
 */
export const groupChoices = (accounts: readonly GroupAccount[]) => [
  ['', say('Choose group account')] as const,
  ...accounts.map((account) => [account.code, accountTitle(account)] as const),
];

/** The accounts of one business at a time. Those of the others are drawn when somebody comes to them. */
function showInTurn(
  form: HTMLFormElement,
  charts: readonly EntityChart[],
  draw: (at: number, host: HTMLElement) => void,
): void {
  const [host, where] = [part(form, '[data-mappings]'), part(form, '[data-entity]')];
  const [before, after] = ['before', 'after'].map((name) => part<HTMLButtonElement>(form, `[data-entity-${name}]`)) as [
    HTMLButtonElement,
    HTMLButtonElement,
  ];
  // The sections stay in the form and are merely hidden, so that going back and forth loses
  // nothing that was chosen.
  const sections = charts.map(() => element('div', { hidden: '' }));
  let shown = 0;
  const show = (at: number) => {
    shown = at;
    const section = sections[at];
    // A section without children has not been shown yet, so draw runs once for each business.
    // Drawing again would put a new editor with the old proposals in place of the choices made.
    if (section && !section.hasChildNodes()) {
      const editor = element('div', {});
      section.append(editor);
      draw(at, editor);
    }
    sections.forEach((one, index) => {
      one.hidden = index !== at;
    });
    // Switching off the buttons at both ends keeps shown - 1 and shown + 1 within the charts. With
    // three businesses, the last one reads 3 / 3 and has no next.
    before.disabled = at === 0;
    after.disabled = at === charts.length - 1;
    where.textContent = `${charts[at]?.name} · ${charts[at]?.currency} · ${at + 1} / ${charts.length}`;
  };
  host.append(...sections);
  before.addEventListener('click', () => show(shown - 1));
  after.addEventListener('click', () => show(shown + 1));
  // Draws the first business at once; the remaining ones wait for the buttons.
  show(0);
}

/**
 * The data attributes below are the places that showInTurn looks up: the host of the sections, the
 * two buttons and the line that names the business.
 */
const fieldsMarkup =
  () => html`<label class="f">${inMarkup('Group title')}<input name="title" required maxlength="200" dir="auto" autocomplete="off"></label>
  ${safeHtml(writtenField('ownership_basis', 'Ownership basis'))}
  <p>${inMarkup('Confirm that these are separate wholly owned legal entities sharing one functional currency. Other ownership, acquisition and currency translation policies are unsupported. This declaration is not independently verified.')}</p>
  <p class="note">${inMarkup('Review every proposed mapping. The group chart uses the coordinator chart. Add required accounts there before creating this immutable configuration.')}</p>
  <div class="card__actions">
    <button type="button" class="btn" data-entity-before>${inMarkup('Previous entity')}</button>
    <button type="button" class="btn" data-entity-after>${inMarkup('Next entity')}</button>
    <b data-entity data-no-i18n role="status"></b>
  </div>
  <div data-mappings></div>`;
