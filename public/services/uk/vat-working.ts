/*
 * Prepares the VAT working of a period and draws it with the exceptions, the boxes and the
 * evidence behind them. A submit runs `load`, which reads the period, has `drawWorking` build the
 * page and adds the form for a review if there are no exceptions. The buttons in the results carry
 * an entry id as data, and one listener on the results opens the evidence for it. Two things are
 * shared: `period`, which belongs to the caller and is updated on each preparation, and
 * `unreviewed`, the queue of sources handed on when one of them is opened. Reading and drawing
 * succeed together or give way to a message.
 */
import { busy } from '../../core/busy-button.ts';
import { element } from '../../core/element.ts';
import { writeRows } from '../../core/long-list.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf, isPresent } from '../answers/answer-reading.ts';
import { inWords } from './fields.ts';
import { linesOfBox, nameOf, readWorking, reviewRevision, type UKVATWorking, workingRows } from './vat-answers.ts';
import { ADJUSTMENTS } from './vat-journal-policies.ts';
import { CHANGED, workingPapers } from './vat-print.ts';
import type { VatView } from './vat-view.ts';

type Period = { readonly from: string; readonly to: string };

/**
 * The order is the numbering: the label at index 4 becomes `box5` with number 5. The name is the
 * key into the server's figures and the number is what people see, so a label that is moved would
 * stand beside the wrong amount.
 */
const BOXES = [
  'VAT due on outputs',
  'VAT due on NI acquisitions',
  'Total VAT due',
  'Recoverable input VAT',
  'Net VAT',
  'Outputs excluding VAT',
  'Inputs excluding VAT',
  'NI goods dispatched to EU',
  'Goods acquired into NI from EU',
].map((label, at) => ({ name: `box${at + 1}`, number: at + 1, label }));

/**
 * The one code whose entries form the queue of sources to review one after the other.
 */
const NO_SOURCE = 'UK_VAT_SOURCE_EVIDENCE_REQUIRED';
/**
 * Gets a sentence of its own in the list, where other codes are just put into words.
 */
const NO_EVIDENCE = 'UK_VAT_NON_DOCUMENT_SOURCE_REVIEW_REQUIRED';
/** What is found about a journal, and settled by evidence about that journal. */
const ABOUT_JOURNALS: readonly unknown[] = [
  NO_EVIDENCE,
  'UK_VAT_JOURNAL_EVIDENCE_REQUIRED',
  'UK_VAT_EXCLUSION_PROOF_REQUIRED',
  'UK_VAT_ADJUSTMENT_POLICY_UNSUPPORTED',
  'UK_VAT_DEBT_ADJUSTMENT_NOT_IN_SCHEME',
];

/**
 * Has a remedy but no button: something has to be posted, and no evidence of the entry settles it.
 */
const OPEN_DEPOSIT = 'UK_VAT_DEPOSIT_TAX_POINT_UNSUPPORTED';
/**
 * Leads to the journal view although it isn't among the codes about journals, so each place that
 * picks a button has to name it.
 */
const OPEN_PAYMENT = 'UK_VAT_PAYMENT_WITHOUT_DOCUMENT';
/** What has to be posted before the exception goes. */
const REMEDIES: ReadonlyMap<unknown, string | undefined> = new Map([
  [
    OPEN_DEPOSIT,
    'VAT on a deposit is due on the day it is paid. Invoice the deposit on that day and set the payment against that invoice.',
  ],
  [
    OPEN_PAYMENT,
    'In this scheme VAT counts when it is paid. Set the payment against the documents that it settles. If it settles an opening balance whose VAT was declared before, record that as a non-supply exclusion.',
  ],
  ['UK_VAT_PROFILE_REQUIRED', 'Record the VAT profile first, effective from the first day of this period or earlier.'],
  [
    'UK_VAT_SCHEME_CHANGES_IN_PERIOD',
    'Prepare the days before the change and those from it on apart. If the scheme was declared from a wrong day, record the VAT profile once more with the right one and tick that the last declaration was a mistake.',
  ],
  ['UK_VAT_REGISTRATION_STARTS_IN_PERIOD', 'Prepare the period from that day on.'],
  ['UK_VAT_REGISTRATION_ENDS_IN_PERIOD', 'Prepare the period until that day.'],
  ['UK_VAT_ANNUAL_PERIOD_REQUIRED', 'Under annual accounting, prepare a whole year of twelve months.'],
  [
    'UK_VAT_SCHEME_TURNOVER_EXCEEDED',
    'The expected turnover is above the limit of this scheme. Record the VAT profile with the scheme that takes its place.',
  ],
  ['UK_VAT_REVERSE_CHARGE_JOURNAL_REQUIRED', ADJUSTMENTS.get('reverse_charge')?.note],
  ['UK_VAT_PARTIAL_EXEMPTION_JOURNAL_REQUIRED', ADJUSTMENTS.get('partial_exemption')?.note],
  ['UK_VAT_FLAT_RATE_JOURNAL_REQUIRED', ADJUSTMENTS.get('flat_rate')?.note],
  ['UK_VAT_FLAT_RATE_INPUT_COST_JOURNAL_REQUIRED', ADJUSTMENTS.get('flat_rate_input_cost')?.note],
  ['UK_VAT_BAD_DEBT_REPAYMENT_REQUIRED', ADJUSTMENTS.get('bad_debt_relief_repayment')?.note],
  ['UK_VAT_UNPAID_SUPPLIER_REPAYMENT_REQUIRED', ADJUSTMENTS.get('unpaid_supplier_repayment')?.note],
  ['UK_VAT_UNPAID_SUPPLIER_RECLAIM_REQUIRED', ADJUSTMENTS.get('unpaid_supplier_reclaim')?.note],
]);

/** Prepares the nine boxes of a period. `period` outlives the form: it is that of the last preparation. */
export function workingForm(view: VatView, period: { from: string; to: string }): void {
  const form = element('form', { 'data-no-draft': '' });
  const days = view.grid(form);
  const from = view.field(days, 'VAT period start', 'date', period.from, true);
  const to = view.field(days, 'VAT period end', 'date', period.to, true);
  const prepare = element('button', { type: 'submit', class: 'btn btn--primary' }, 'Prepare VAT working');
  const results = element('section', { class: 'uk-results' });
  // Set by each preparation that succeeds and read by the click listener below. It keeps the order
  // of the exceptions.
  let unreviewed: readonly string[] = [];
  form.append(prepare);
  // The browser's own submit would load another page. `load` needs no waiting for, as it reports
  // failures of reading and drawing itself.
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    void load();
  });
  // One listener for all buttons, since the rows of long lists are written as HTML text and would
  // lose listeners of their own.
  results.addEventListener('click', ({ target }) => {
    // The click may hit something inside the button, hence `closest`. Outside of a button both
    // names stay undefined and nothing happens.
    const { source, journal } = (target instanceof Element && target.closest('button')?.dataset) || {};
    // Hands on what comes after the clicked source. With `['a', 'b', 'c']` and `b`, the index 1
    // gives `slice(2)`, so `['c']` follows. A source that isn't in the queue gives -1 + 1 = 0,
    // which falls back to the length, so nothing follows.
    if (source) view.showSource(source, unreviewed.slice(unreviewed.indexOf(source) + 1 || unreviewed.length));
    if (journal) view.showJournal(journal);
  });
  view.show(form, results);

  async function load(): Promise<void> {
    const isLatest = view.begin();
    // Changes the caller's object in place; a new object would not outlive the form.
    Object.assign(period, { from: from.value, to: to.value });
    // A copy, because `period` changes with the next preparation while the papers and the review
    // drawn from this one still have to speak of these days.
    const asked: Period = { ...period };
    const release = busy(prepare);
    results.replaceChildren('Loading canonical sources and GL reconciliation…');
    try {
      const working = await readPeriod(view, asked);
      if (!isLatest()) return;
      const isComplete = working.exceptions.length === 0;
      // Made into strings because the listener looks up the id from a data attribute, which is a
      // string, and `indexOf` compares strictly.
      unreviewed = working.exceptions.flatMap(({ code, entry_id: entry }) => (code === NO_SOURCE ? String(entry) : []));
      // All of it or nothing: a figure that can't be read stops the drawing.
      results.replaceChildren(
        ...drawWorking(view, asked, working),
        ...(isComplete ? [reviewForm(view, asked, working)] : []),
      );
      view.say(
        isComplete
          ? 'VAT working prepared from the main book. Filing is unavailable.'
          : 'VAT working is incomplete. Review all source exceptions.',
      );
    } catch (error) {
      // A failure of an earlier preparation must not replace the results of a later one.
      if (!isLatest()) return;
      results.replaceChildren(`VAT working unavailable. ${reasonOf(error)}`);
      view.say('VAT working unavailable. No zero balances have been substituted.');
    } finally {
      // Runs on the early returns too, so an overtaken preparation still gives back its hold on
      // the button.
      release();
      // The review form came in through `replaceChildren` and not through `view.show`, which does
      // its own locking, so the lock has to be asked for here.
      if (view.active()) view.lock();
    }
  }
}

/**
 * The first drawing, the printed papers and the review all read through here, so each gets its
 * working by way of `readWorking`.
 */
const readPeriod = async (view: VatView, { from, to }: Period): Promise<UKVATWorking> =>
  readWorking(await view.get(`/compliance/uk-vat/working?${new URLSearchParams({ from, to })}`));

function drawWorking(view: VatView, period: Period, working: UKVATWorking): Node[] {
  // The formatted amounts are thrown away; what counts is that an unreadable one throws now. Rows
  // of a long list can be drawn later, when the catch in `load` no longer hears of it.
  for (const { net_minor: net, tax_minor: tax } of working.sources) [net, tax].forEach(view.amount);
  const isComplete = working.exceptions.length === 0;
  // Says the same in the heading and on the printed papers.
  const state = isComplete
    ? 'Working only — filing unavailable'
    : 'Incomplete working — unreviewed sources are excluded';
  return [
    heading(state),
    line(
      isComplete
        ? 'No exceptions were found by this working. Review source evidence separately; no filing service is connected.'
        : 'These are provisional included-source totals, not a complete return. Resolve every exception before recording a review.',
    ),
    ...(isComplete ? [] : [exceptionList(view, working)]),
    boxTable(view, working),
    workingPapers(view, {
      period,
      digest: working.working_digest,
      // Reads the same days once more, so that the papers can be held against what the server has
      // now.
      latest: () => readPeriod(view, period),
      boxes: BOXES,
      stateOf: ({ recorded_review: review }) => `${state}. ${reviewState(review)}`,
    }),
    reconciliation(view, working),
    element('div', {}, ...BOXES.map(({ name, number }) => drilldown(view, working, name, number))),
    ...coverage(working),
    ...annualAccounting(view, working.annual_accounting),
    ...badDebtRelief(view, working.bad_debt_relief),
    ...journalEvidence(view, working),
    line(reviewState(working.recorded_review)),
  ];
}

/**
 * Gives each exception its facts, at most one button and, where one is known, what to do about it.
 * Whether the button opens a source or a journal depends on the code; without an entry there is no
 * button.
 */
function exceptionList(view: VatView, working: UKVATWorking): HTMLElement {
  return longList('ul', working.exceptions, (exception) => {
    const { code, accounting_date: day, entry_id: entry, required_minor: required, posted_minor: posted } = exception;
    const words =
      code === NO_EVIDENCE
        ? 'A journal has no supported supply or non-supply evidence. Review the original journal; its VAT treatment has not been assumed.'
        : inWords(code);
    // The name is left out of the facts of a source, because its button already carries it.
    const isSource = entry && code !== OPEN_DEPOSIT && code !== OPEN_PAYMENT && !ABOUT_JOURNALS.includes(code);
    const facts = [
      words,
      ...(day ? [String(day)] : []),
      ...(entry ? [`journal ${entry}`] : []),
      ...(isSource ? [] : nameIn(working, entry)),
      // Whoever has to post the journal needs the exact amount.
      ...(isPresent(required) ? [`required ${view.amount(required)}`] : []),
      ...(isPresent(posted) ? [`posted ${view.amount(posted)}`] : []),
    ];
    const item = element('li', {}, facts.join(' · '));
    if (entry && (code === OPEN_PAYMENT || ABOUT_JOURNALS.includes(code))) {
      item.append(' ', evidenceButton('journal', `Resolve journal evidence ${entry}`, entry));
    } else if (isSource) {
      item.append(' ', evidenceButton('source', `Review ${nameOf(working, entry)}`, entry));
    }
    // Codes without an entry give nothing, and so does an entry whose note wasn't found among the
    // adjustments.
    const remedy = REMEDIES.get(code);
    if (remedy) item.append(element('p', { class: 'hint' }, remedy));
    return item;
  });
}

/**
 * Draws the boxes in the order of `BOXES`. Box 5 also says which way the net amount goes, if the
 * server gave a direction.
 */
function boxTable(view: VatView, { boxes_minor: boxes, direction }: UKVATWorking): HTMLElement {
  const rows = BOXES.map(
    ({ name, number, label }) =>
      [`${number} · ${label}${number === 5 ? ` ${direction ?? ''}` : ''}`, view.amount(boxes[name])] as const,
  );
  const table = view.table(element('div', {}), 'Nine-box VAT working · GBP', rows);
  // Goes by position, so row 0 becomes `box1`. `table.rows` counts head rows too, which means that
  // this holds as long as the table has exactly one row per box. It is spread first because an
  // `HTMLCollection` has no `entries`.
  for (const [at, row] of [...table.rows].entries()) row.dataset.vatBox = `box${at + 1}`;
  return table;
}

/**
 * Sets the ledger by accounting date beside the differences that come from tax points. The
 * ledger's own keys are in camel case, unlike the other figures of the working.
 */
function reconciliation(view: VatView, { accounting, timing_difference_minor: timing }: UKVATWorking): HTMLElement {
  const { outputTaxMinor, inputTaxMinor } = fieldsOf(fieldsOf(accounting).ledger);
  const { output, input } = fieldsOf(timing);
  return line(
    `Accounting-date GL: output ${view.amount(outputTaxMinor)} · input ${view.amount(inputTaxMinor)}. ` +
      `Tax-point timing differences: output ${view.amount(output)} · input ${view.amount(input)}.`,
  );
}

/**
 * Lists the sources counted in one box, each with a button to its evidence. `review` is made once
 * for the list, so the journals aren't gathered anew for each row.
 */
function drilldown(view: VatView, working: UKVATWorking, box: string, number: number): HTMLElement {
  const review = evidenceButtons(working);
  const lines = linesOfBox(working, box);
  const list = longList('div', lines, (source) => {
    const { entry_id: entry, treatment, tax_point: point, net_minor: net, tax_minor: tax } = source;
    const reversal = source.derived_reversal_of ? 'Reversal of original credit · ' : '';
    return element(
      'p',
      {},
      [
        `${reversal}${inWords(treatment)} · tax point ${point} · base ${view.amount(net)} · VAT ${view.amount(tax)}`,
        ...nameIn(working, entry),
      ].join(' · '),
      ' ',
      review(entry),
    );
  });
  const none = 'No included source lines in this box. Check exceptions for excluded or unresolved sources.';
  return folded(`Box ${number} source drilldown`, lines.length > 0 ? list : line(none));
}

/**
 * Names each covered entry with a button to its evidence. An entry without a name of its own shows
 * just the button, which has the id in it.
 */
function coverage(working: UKVATWorking): Node[] {
  if (working.coverage.length === 0) return [];
  const review = evidenceButtons(working);
  const sources = longList('div', working.coverage, ({ entry_id: entry }) =>
    element('p', {}, ...nameIn(working, entry), ' ', review(entry)),
  );
  return [heading('Retained source coverage'), sources];
}

/**
 * Gives nothing where the working has no annual accounting, so the heading goes too.
 */
function annualAccounting(view: VatView, value: unknown): Node[] {
  if (!isPresent(value)) return [];
  const year = fieldsOf(value);
  const balance = view.amount(year.balancing_minor);
  // The sign becomes words: `-1250` is shown as the amount of `1250` back, while `1250` and `0`
  // are to pay. It is cut off as text, so the figure isn't calculated with.
  const owed = String(year.balancing_minor).startsWith('-')
    ? `${view.amount(String(year.balancing_minor).slice(1))} back from HMRC`
    : `${balance} to pay`;
  return [
    heading('Annual accounting'),
    line(
      `Accounting year ${year.year_start} to ${year.year_end} · estimated VAT ${view.amount(year.estimated_liability_minor)} · ${year.payment_frequency} interim payments`,
    ),
    ...workingRows(year.interim_payments).map(({ due_date: due, amount_minor: amount }) =>
      line(`Due ${due} · ${view.amount(amount)}`),
    ),
    line(
      `Paid on account ${view.amount(year.interim_total_minor)} · balance with the return ${owed} · return due by ${year.return_due}`,
    ),
    line(
      'Interim payments shown are the scheme’s schedule from your estimate; payments actually made are not read from your bank.',
    ),
  ];
}

/**
 * Shows the totals and then, for each document, how its relief and repayment came about. Without
 * documents the whole part is left out, totals included.
 */
function badDebtRelief(view: VatView, value: unknown): Node[] {
  if (!isPresent(value)) return [];
  // Two opposite flows: relief is claimed in box 4, and what has to be given back after a later
  // payment goes into box 1.
  const { box4_minor: relief, box1_minor: repaid, documents } = fieldsOf(value);
  const rows = workingRows(documents);
  if (rows.length === 0) return [];
  return [
    heading('Bad debt relief'),
    line(`Box 4 relief ${view.amount(relief)} · Box 1 repayments ${view.amount(repaid)}`),
    ...rows.map((row) =>
      line(
        [
          `${row.family} ${row.document_id}`,
          ...(row.document_no ? [String(row.document_no)] : []),
          `supplied ${row.tax_point}`,
          `due ${row.due_date}`,
          `VAT ${view.amount(row.vat_minor)}`,
          `claimed ${row.claim_date} on ${view.amount(row.outstanding_at_claim_minor)} unpaid`,
          `relief ${view.amount(row.relief_minor)}`,
          `paid since ${view.amount(row.paid_after_claim_minor)}`,
          `repaid ${view.amount(row.repaid_minor)} of ${view.amount(row.repayment_required_minor)}`,
        ].join(' · '),
      ),
    ),
  ];
}

/**
 * The evidence may be missing from the working altogether, which counts as none.
 */
function journalEvidence(view: VatView, working: UKVATWorking): Node[] {
  const rows = optionalRows(working.journal_evidence);
  if (rows.length === 0) return [];
  return [
    heading('Journal adjustments and non-supply evidence'),
    ...rows.map((row) => journalEntry(view, working, row)),
  ];
}

/**
 * Draws one piece of journal evidence, folded under its kind, policy and day. The original supply
 * and the effect on the boxes are there just for those that have them; the button to the evidence
 * itself comes last.
 */
function journalEntry(view: VatView, working: UKVATWorking, row: Fields): HTMLElement {
  const { entry_id: entry, original_entry_id: original, effect } = row;
  const entries: Node[] = [
    line(`Reviewer ${row.reviewer} · ${row.reason}`),
    line(`Evidence ${row.evidence_id} · ${row.source_reference} · SHA-256 ${row.evidence_sha256}`),
  ];
  // This button opens a source and not a journal, because the original is the supply that the
  // journal refers to.
  if (isPresent(original)) {
    entries.push(
      line(
        [
          `Original journal ${original} · Original evidence ${row.original_evidence_id}`,
          ...nameIn(working, original),
        ].join(' · '),
      ),
      evidenceButton('source', `Review original supply ${original}`, original),
    );
  }
  // The accounts go through the same lookup of names as the entries do.
  if (isPresent(effect)) {
    const {
      amount_minor: amount,
      from_account_id: from,
      to_account_id: to,
      box_delta_minor: change,
    } = fieldsOf(effect);
    entries.push(
      line(`Control transfer ${view.amount(amount)} · from ${nameOf(working, from)} · to ${nameOf(working, to)}`),
      line(
        `VAT box change ${view.amount(change)}. This reclassifies controls and does not change the original supply.`,
      ),
    );
  }
  return folded(
    `${inWords(row.source_kind)} · ${inWords(row.policy)} · ${row.effective_date}`,
    ...entries,
    evidenceButton('journal', `Review journal evidence ${entry}`, entry),
  );
}

/**
 * Tells three states apart: no review, a current one and a stale one. Anything but an exact `true`
 * in `current` reads as stale, so a review isn't taken for current by mistake.
 */
function reviewState(recorded: unknown): string {
  if (!isPresent(recorded)) return 'No review is recorded for this exact working.';
  return fieldsOf(recorded).current === true
    ? 'A business review is recorded for this exact working. It is not independent approval.'
    : 'The earlier review is stale. Reconcile the changed sources and record a new review.';
}

/** Records that somebody reviewed this very working. */
function reviewForm(view: VatView, period: Period, working: UKVATWorking): HTMLElement {
  // Ties the review to these very figures: it is sent along, and compared when a newer revision
  // turns up.
  const { working_digest } = working;
  const path = '/compliance/uk-vat/reviews';
  const unsaved = fieldsOf(view.unsaved(path)?.data);
  // The path is the same for all periods, so unsaved input could come from another one. It is used
  // again only if both days match; otherwise the form starts empty.
  const kept = unsaved.from === period.from && unsaved.to === period.to ? unsaved : {};
  const { form, save } = view.form({
    kind: 'review',
    path,
    revision: reviewRevision(working),
    label: 'Record period review',
    // The fields are set up further down, after the form that holds them exists. This has to run
    // on sending, not before.
    read: () => ({
      data: {
        ...period,
        working_digest,
        reviewer: reviewer.value.trim(),
        qualification: qualification.value.trim(),
        ...evidence(),
      },
    }),
    // A newer review of the same figures can be followed by this one. Other figures have to be looked at first.
    async latest() {
      // Runs when the revision is out of date. With the same digest just the review has moved on,
      // and its new revision is given back. With another digest the figures themselves differ, and
      // the error keeps this review from being put on them.
      const latest = await readPeriod(view, period);
      if (latest.working_digest !== working_digest) {
        throw new Error(CHANGED);
      }
      return { revision: reviewRevision(latest), shown: latest.recorded_review };
    },
  });
  const who = view.grid(form);
  const reviewer = view.field(who, 'VAT reviewer', 'text', kept.reviewer, true);
  const qualification = view.field(who, 'Reviewer qualification/role', 'text', kept.qualification, true);
  const evidence = view.evidence(form, 'VAT review', kept);
  form.append(save);
  return form;
}

const heading = (text: string) => element('h3', {}, text);
const line = (text: string) => element('p', {}, text);
const folded = (title: string, ...content: Node[]) => element('details', {}, element('summary', {}, title), ...content);

/** Opens the evidence of an entry: a journal's own, or that of the document behind it. */
function evidenceButtons({ exceptions, journal_evidence: evidence }: UKVATWorking) {
  // Entries with journal evidence recorded, and those where an exception asks for it. All others
  // are taken for documents.
  const journals = new Set([
    ...optionalRows(evidence).map(({ entry_id: entry }) => entry),
    ...exceptions.filter(({ code }) => ABOUT_JOURNALS.includes(code)).map(({ entry_id: entry }) => entry),
  ]);
  // Compares ids exactly as the server sent them, without turning them into strings; the same id
  // as a number and as text would not match.
  return (entry: unknown) =>
    journals.has(entry)
      ? evidenceButton('journal', `Review journal evidence ${entry}`, entry)
      : evidenceButton('source', `Review source ${entry}`, entry);
}

/** The results hear it, as the lines of a long list come and go. */
const evidenceButton = (kind: 'source' | 'journal', label: string, entry: unknown) =>
  element('button', { type: 'button', class: 'btn', [`data-${kind}`]: String(entry) }, label);

/** A quarter may have thousands of documents. */
function longList(tag: 'ul' | 'div', rows: readonly Fields[], draw: (row: Fields) => HTMLElement): HTMLElement {
  // The list is put into a wrapper before it is filled, and the wrapper is what callers get.
  // Whatever is set beside the list while it is written stays with it.
  const list = element(tag, { class: 'uk-lines' });
  const place = element('div', {}, list);
  // Rows are handed over as text, so listeners and properties set in `draw` are lost. What a row
  // needs has to be in its attributes, as with the evidence buttons.
  writeRows(list, rows, (row) => draw(row).outerHTML);
  return place;
}

/** What people know it by, where it has such a name beside its id. */
function nameIn(working: UKVATWorking, id: unknown): string[] {
  // Gives a list of one or none, to be spread into the facts. An id `e1` known as `INV-7` gives
  // `['INV-7']`; if the lookup gives back `e1` itself, or there is no id, nothing is added.
  const name = nameOf(working, id);
  return id && name !== id ? [name] : [];
}

/**
 * Missing means no rows, but a value that is there still has to pass `workingRows`.
 */
const optionalRows = (value: unknown): Fields[] => (isPresent(value) ? workingRows(value) : []);
