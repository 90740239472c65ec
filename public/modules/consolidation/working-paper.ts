/*
 * Lets a person enter days and eliminations for a group, preview the report on them and save what
 * was previewed. A preview leaves its input and its report together in one variable, and typing in
 * the form clears that pair along with the drawn figures, so that savePaper gets figures and
 * entries that belong together. Eliminations live in boxes of their own, found through a map by
 * their element, while their order is that of the page. What is typed is also kept as a draft,
 * from which the form is filled when it is opened again.
 */
import { lineEditor } from '../../components/line-editor.ts';
import type { Page } from '../../components/page.ts';
import { busy } from '../../core/busy-button.ts';
import { element } from '../../core/element.ts';
import { part } from '../../core/part.ts';
import { personsPlace } from '../../core/persons-place.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import { showWrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { consolidationResultMatches } from '../../services/consolidation-result.ts';
import { plainMinor } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { enteredIn } from '../../services/reviews/entered-fields.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import { beginAgain, keepForm, tellUnfinished } from '../../services/reviews/kept-form.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Group, type GroupReport, readReport } from './group-rows.ts';
import { groupChoices } from './new-group.ts';
import { drawReport } from './report-view.ts';
import { SAVING, written, writtenField } from './review-texts.ts';

/**
 * Limits both the eliminations of a paper and the lines of one elimination.
 */
const MOST = 100;

interface EliminationLine {
  group_code: string;
  /** Decimal text in the group's currency. */
  debit: string;
  credit: string;
}

interface Elimination {
  readonly title: string;
  readonly reason: string;
  readonly lines: readonly EliminationLine[];
}

/**
 * Goes unchanged into the preview and later into the saved paper, so both requests speak of the
 * same entries.
 */
interface PaperInput {
  readonly from: string;
  readonly to: string;
  readonly eliminations: readonly Elimination[];
}

/** Adds up a group for some days, as often as it takes, until its figures can be kept. */
export async function reportEditor(
  page: Page,
  group: Group,
  { mayKeep, kept }: { readonly mayKeep: boolean; readonly kept: () => unknown },
): Promise<void> {
  const dialog = page.dialog();
  // A removed box keeps its entry here, which does no harm because the boxes are gathered from the
  // children of the host.
  const eliminations = new Map<Element, ReturnType<typeof eliminationBox>>();
  const draft = await keepForm<Elimination>('consolidation-paper-form', {
    of: group.id,
    isSent: false,
    // Uses entered and not read, so that half-finished eliminations can be kept without passing
    // any check. The host is assigned further down and is looked up when this runs.
    lines: () => [...host.children].flatMap((box) => eliminations.get(box)?.entered() ?? []),
  });
  const { el, close } = dialog.open(editorMarkup(group), {
    // With the form still in the page, the person closed the dialog and the draft is given up.
    // Otherwise it is left as it is, so that the work can be taken up again.
    onClose() {
      // A lock or another screen takes the dialog out of the page first.
      if (form.isConnected) void draft.keep(undefined);
    },
  });
  const form = part<HTMLFormElement>(el, 'form');
  const fields = part<HTMLFieldSetElement>(form, 'fieldset');
  const [host, status, result] = ['[data-eliminations]', '[data-review-status]', '[data-report]'].map((place) =>
    part(el, place),
  ) as [HTMLElement, HTMLElement, HTMLElement];
  const keep = part<HTMLButtonElement>(el, '[data-keep]');
  // Undefined while nothing is previewed or the preview is out of date; the click on the keep
  // button relies on that.
  let reviewed: { readonly input: PaperInput; readonly report: GroupReport } | undefined;

  const note = (phrase: Phrase, isFailure = false) => {
    // The role is set before the text, so that a failure is announced as an alert and progress as
    // a plain status.
    status.setAttribute('role', isFailure ? 'alert' : 'status');
    tell(status, phrase);
  };
  /** What is on the screen no longer belongs to what is typed. */
  const forget = () => {
    // The pair, the figures, the button and the message go together; leaving one behind would show
    // or save something that no longer matches the form.
    reviewed = undefined;
    result.replaceChildren();
    keep.disabled = true;
    status.replaceChildren();
  };
  // Has to run before the fieldset is disabled, because FormData leaves out disabled fields and
  // the days would then read as null. A line that fails its check throws here, before anything is
  // sent.
  const readInput = (): PaperInput => {
    const typed = new FormData(form);
    return {
      from: String(typed.get('from')),
      to: String(typed.get('to')),
      eliminations: [...host.children].flatMap((box) => eliminations.get(box)?.read() ?? []),
    };
  };

  async function read(input: PaperInput): Promise<GroupReport> {
    // Looked up in the dialog and not in the form, since the button stands outside the form and is
    // tied to it by id.
    const release = busy(part<HTMLButtonElement>(el, '[type="submit"]'));
    // Nothing can be typed while the books are read, so the report belongs to the input that was
    // sent. The submit handler also tests this flag and ignores a second submit meanwhile.
    fields.disabled = true;
    try {
      const path = `/consolidation/groups/${encodeURIComponent(group.id)}/preview`;
      return readReport(await dialog.postOnce(path, { ...input }, newRequestId()), group);
    } finally {
      fields.disabled = false;
      release();
    }
  }

  async function preview(): Promise<void> {
    forget();
    // Taken before the fields are disabled, which can cost the focused field its focus; it is
    // passed on when a wrong field has to be shown.
    const place = personsPlace();
    try {
      const input = readInput();
      note('Reading authorized source books…');
      const report = await read(input);
      drawReport(result, report);
      // Set after the report was read and drawn, so a failure on the way leaves nothing to keep
      // and the button off.
      reviewed = { input, report };
      keep.disabled = !mayKeep;
      note('Actual group report reconciles. Review sources and eliminations before saving.');
      result.scrollIntoView({ block: 'start' });
    } catch (error) {
      note(reasonOf(error), true);
      showWrongField(form, error, place);
    }
  }

  form.addEventListener('submit', (event) => {
    event.preventDefault();
    if (!fields.disabled && dialog.active()) void preview();
  });
  // Events of the fields bubble up to the form, so the boxes of the eliminations are covered
  // without listeners of their own.
  for (const change of ['input', 'change']) form.addEventListener(change, forget);
  form.addEventListener('input', () => {
    // The two days are handed over as fields. Inputs of the eliminations are in the same form but
    // reach the draft through its lines, so they are filtered out here.
    void draft.keep(enteredIn(form).filter(({ name }) => name === 'from' || name === 'to'));
  });
  const add = (before?: Elimination) => {
    // The last day is passed as a function, so that amounts are checked for the day entered at the
    // time of the check and not for the one when the box was made.
    const elimination = eliminationBox(group, () => String(new FormData(form).get('to')), before);
    eliminations.set(elimination.box, elimination);
    host.append(elimination.box);
    return elimination.box;
  };
  part(form, '[data-add]').addEventListener('click', () => {
    if (host.children.length === MOST) return;
    add().querySelector('input')?.focus();
    // A new box fires neither input nor change, so the old preview has to be dropped by hand.
    forget();
  });
  // The eliminations are not fixed fields of the form, so a box is built for each one before its
  // text can return.
  if (draft.before) {
    beginAgain(form, draft);
    for (const elimination of draft.before.lines) add(elimination);
    tellUnfinished(form, 'Consolidation working paper');
  }
  keep.addEventListener('click', () => {
    if (!reviewed || !dialog.active()) return;
    // Taken out now, so that the save dialog works with this pair even if reviewed is cleared
    // later.
    const { input, report } = reviewed;
    // What was written stays until the paper is kept: when a book has changed meanwhile, it is previewed again.
    savePaper(page, group, input, report, () => {
      close();
      return kept();
    });
  });
}

/** What two businesses of the group have between themselves: some lines whose sides are equal. */
function eliminationBox({ chart, currency }: Group, day: () => string, before?: Elimination) {
  const box = element('fieldset', { class: 'card dialog' });
  box.innerHTML = html`<legend>${inMarkup('Explicit elimination')}</legend>
    <label class="f">${inMarkup('Elimination title')}<input name="elimination_title" required maxlength="200" dir="auto" autocomplete="off"></label>
    ${safeHtml(writtenField('elimination_reason', 'Elimination basis'))}
    <div data-lines></div>
    <div class="card__actions">
      <button type="button" class="btn" data-add-line>${inMarkup('Add elimination line')}</button>
      <button type="button" class="btn btn--ghost" data-remove-elimination>${inMarkup('Remove elimination')}</button>
    </div>`;
  // Zero on both sides is a valid amount, so a person fills in just the side that is needed.
  const blank: EliminationLine = { group_code: '', debit: '0', credit: '0' };
  const offered = groupChoices(chart);
  // Called for its refusal; the result is not used, and the typed text is what gets sent.
  const amount = (text: string) => plainMinor(text, currency, 'Enter an exact nonnegative elimination amount.', day());
  // Begins with two lines and does not go below two, as an entry needs at least one account on
  // either side.
  const lines = lineEditor<EliminationLine>(part(box, '[data-lines]'), {
    name: 'Elimination line {number}',
    columns: [
      {
        label: 'Group account',
        field: 'group_code',
        choices: () => offered,
        check({ group_code }) {
          if (!group_code) throw new Error('Choose group account');
        },
      },
      { label: 'Debit', field: 'debit', check: ({ debit }) => amount(debit) },
      { label: 'Credit', field: 'credit', check: ({ credit }) => amount(credit) },
    ],
    lines: before?.lines ?? [blank, blank],
    remove: 'Remove line',
    least: 2,
  });
  part(box, '[data-add-line]').addEventListener('click', () => lines.all().length < MOST && lines.add(blank));
  part(box, '[data-remove-elimination]').addEventListener('click', () => {
    // Looked up before the removal, because a box outside the page has no form around it any more.
    const form = box.closest('form');
    box.remove();
    // Removing a box fires no event of its own. This one, sent to the form directly, drops the
    // preview and keeps the draft without the box.
    form?.dispatchEvent(new Event('input'));
    form?.querySelector<HTMLElement>('[data-add]')?.focus();
  });
  const field = (name: string) => part<HTMLInputElement>(box, `[name="${name}"]`);
  field('elimination_title').value = before?.title ?? '';
  field('elimination_reason').value = before?.reason ?? '';
  // Copies the fields of each line, so the result does not change when the editor does.
  const entered = (): Elimination => ({
    title: field('elimination_title').value.trim(),
    reason: field('elimination_reason').value.trim(),
    lines: lines.all().map(({ group_code, debit, credit }) => ({ group_code, debit, credit })),
  });
  return {
    box,
    entered,
    // The strict counterpart of entered: the lines are checked first, and a bad one throws before
    // anything is returned.
    read(): Elimination {
      lines.check();
      return entered();
    },
  };
}

/** Keeps the figures that were just reviewed, with the reason for them. The server refuses when a book has changed since. */
function savePaper(page: Page, group: Group, input: PaperInput, report: GroupReport, kept: () => unknown): void {
  const { title, currency } = group;
  // The digest of the report is part of the key, so a preview with another digest gets a held
  // record of its own.
  openHeldForm(page.dialog(), heldRecord(`consolidation-paper:${group.id}:${report.report_digest}`), {
    title: 'Save reviewed working paper',
    terms: '<div data-report></div>',
    fields: writtenField('reason', 'Review reason'),
    note: html`<p class="muted">${inMarkup('The saved paper keeps these dates, explicit eliminations and source/report fingerprints. It does not copy source ledgers or post to any entity. Changed source books require a fresh review.')}</p>`,
    texts: SAVING,
    // The figures are drawn again beside the reason, in the place that terms provides.
    ready: (form) => drawReport(part(form, '[data-report]'), report),
    // Carries the input as it was previewed along with both digests, by which the server can tell
    // whether the sources or the result are still the same.
    request: (typed) => ({
      path: `/consolidation/groups/${encodeURIComponent(group.id)}/papers`,
      body: {
        id: newRequestId(),
        ...input,
        reason: written(typed, 'reason'),
        expected_source_digest: report.source_digest,
        expected_report_digest: report.report_digest,
      },
    }),
    // Lists the eliminations line by line, for example 4000 · Dr 250 · Cr 0, so that the person
    // confirms the entries themselves and not just their titles.
    question: ({ body }) => ({
      title: 'Save reviewed working paper?',
      message: [
        `${title} · ${input.from} – ${input.to}`,
        `${currency} · ${report.sources.map(({ name }) => name).join(', ')}`,
        ...input.eliminations.flatMap((elimination) => [
          `${elimination.title} · ${elimination.reason}`,
          ...elimination.lines.map(({ group_code, debit, credit }) => `${group_code} · Dr ${debit} · Cr ${credit}`),
        ]),
        body.reason,
        say('Save operator review only. No entity ledger posting or statutory approval.'),
      ].join('\n'),
      confirmText: 'Confirm action',
    }),
    accepts: (answer, { path, body }) => consolidationResultMatches(path, body, answer),
    saved: () => ({ notice: 'Reviewed working paper saved', after: kept }),
  });
}

function editorMarkup({ title, currency }: Group): string {
  // The report starts by default on the first of the current month: the first seven characters of
  // today are year and month, and -01 is added.
  const today = fiscalToday();
  // The submit button stands below the report and outside the form, so its form attribute must
  // match the id working-paper. The keep button starts disabled because nothing has been
  // previewed.
  return html`<div class="dialog">
    <div class="dialog__head">
      <h2>${inMarkup('Consolidation working paper')}</h2>
      <button type="button" class="btn btn--ghost" data-close>${inMarkup('Close')}</button>
    </div>
    <p data-no-i18n>${title} · ${currency}</p>
    <form class="dialog" id="working-paper">
      <fieldset class="dialog">
        <div class="grid2">
          <label class="f">${inMarkup('Report starts')}<input type="date" name="from" required value="${today.slice(0, 7)}-01"></label>
          <label class="f">${inMarkup('Report ends')}<input type="date" name="to" required value="${today}"></label>
        </div>
        <div class="dialog" data-eliminations></div>
        <div class="card__actions"><button type="button" class="btn" data-add>${inMarkup('Add elimination')}</button></div>
      </fieldset>
      <p class="muted">${inMarkup('Eliminations affect this group working paper only. Each entry must balance exactly and include its source basis. No automatic intercompany matching or source posting.')}</p>
    </form>
    <div class="dialog" data-report></div>
    <div class="dialog__actions">
      <p role="status" data-review-status></p>
      <button type="button" class="btn" data-keep disabled>${inMarkup('Save reviewed working paper')}</button>
      <button type="submit" form="working-paper" class="btn btn--primary">${inMarkup('Preview actual group report')}</button>
    </div>
  </div>`;
}
