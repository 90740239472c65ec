/*
 * Fetches the VAT evidence of one posted entry and draws the view that fits it. The answer is
 * checked and narrowed by `readSource` first, and then its content decides: an entry without lines
 * goes to the journal view, evidence that follows from another document is shown as plain text,
 * and the rest gets a form. The form starts from what was typed before, what the books know or
 * what was recorded, and its save can lead on to the next entry of a queue. Answers that don't fit
 * throw, and `showSource` turns that into a message with a way back.
 */
import { element } from '../../core/element.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf, isCount, isDigest, isFilledList, isList, sameId } from '../answers/answer-reading.ts';
import { inWords } from './fields.ts';
import { reviewedRules, SOURCE_RULES } from './vat-rules.ts';
import { keptLine, lineFacts, SOURCE_SUPPLY, supplyFacts } from './vat-supply.ts';
import type { VatView } from './vat-view.ts';

/** A posted document as its VAT evidence sees it. */
interface UKVATSourceRead {
  /**
   * Goes back with the form, as the revision it was drawn from.
   */
  readonly revision: number;
  /**
   * Sent along with the data, so that what is saved names the exact source it was judged by.
   */
  readonly source_digest: string;
  readonly event: Fields;
  /**
   * One for each line of the document: its `line_key`, its zero-based `index` and the posted
   * `row`. Empty where no document stands behind the entry.
   */
  readonly line_keys: readonly Fields[];
  /** What was recorded last. */
  readonly payload: Fields;
  /** Before that: what the books know of it. */
  readonly known: Fields;
  /** What follows from other evidence, so that nobody has to review it. */
  readonly derived: Fields;
}

/** Shows the VAT evidence of a posted document, by its journal entry. Once it is reviewed, the `following` ones come by themselves. */
export async function showSource(view: VatView, id: string, following: readonly string[] = []): Promise<void> {
  // Asked again after the wait, on success and on failure, so that a late answer doesn't draw over
  // what the person has opened since.
  const isShown = view.begin();
  view.show('Loading original posted source…');
  // Also the key under which the form finds its unsaved input, so reading, saving and restoring
  // have to use the same path.
  const path = `/compliance/uk-vat/sources/${encodeURIComponent(id)}`;
  try {
    const source = readSource(await view.get(path), id);
    if (!isShown()) return;
    // What belongs to no document, such as a journal that takes another one back, has its evidence there.
    if (source.line_keys.length === 0) view.showJournal(id);
    else if (source.derived.kind === 'return_reversal') view.show(...reversedReturn(view, source));
    else if (source.payload.source_kind === 'partial_return') view.show(...goodsReturn(view, source));
    else view.show(evidenceForm(view, source, { path, following, isShown }));
  } catch (error) {
    if (!isShown()) return;
    view.show(element('p', {}, `Original source unavailable. ${reasonOf(error)}`), toWorking(view));
    view.say('VAT source unavailable; no values were substituted.');
  }
}

const heading = (text: string) => element('h3', {}, text);
const line = (text: string) => element('p', {}, text);
const toWorking = (view: VatView) => view.button('Back to VAT working', () => view.choose('working'));

/** A credit that was taken back: it follows from the credit, and nothing is to be reviewed. */
function reversedReturn(view: VatView, { derived }: UKVATSourceRead): Node[] {
  // The array is complete before `show` gets it. If `rowsOf` throws, the error reaches the catch
  // in `showSource` and no half of the evidence is seen.
  return [
    heading('Reversal of the original goods credit'),
    line(`Effective VAT date ${derived.tax_point} · Original credit date ${derived.invoice_date}`),
    line(
      'These figures reverse the exact original credit. They are digitally linked to its retained evidence; no new review or tax rate has been invented.',
    ),
    ...rowsOf(derived.lines).map(({ treatment, net_minor: net, tax_minor: tax }) =>
      line(`${inWords(treatment)} · reinstated net ${view.amount(net)} · VAT ${view.amount(tax)}`),
    ),
    view.button('Review original goods credit', () => view.showSource(String(derived.original_entry_id))),
    toWorking(view),
  ];
}

/** Goods that came back inherit all from their sale. */
function goodsReturn(view: VatView, { event, payload }: UKVATSourceRead): Node[] {
  return [
    heading(`Original goods return ${event.document_no ?? ''}`.trim()),
    line(`Credit date ${payload.invoice_date} · VAT tax point ${payload.tax_point}`),
    line(
      'This credit inherits its original sale treatment, rate, discount and control account. Its posted quantities and amounts are immutable.',
    ),
    ...rowsOf(payload.lines).map(({ return_basis: basis, treatment, net_minor: net, tax_minor: tax }) =>
      line(
        `Returned quantity ${fieldsOf(basis).quantity} · ${inWords(treatment)} · net ${view.amount(net)} · VAT ${view.amount(tax)}`,
      ),
    ),
    line(`${payload.reason} · ${payload.source_reference}`),
    toWorking(view),
  ];
}

function evidenceForm(
  view: VatView,
  { revision, source_digest, event, line_keys: lines, payload, known: books }: UKVATSourceRead,
  { path, following, isShown }: { readonly path: string; readonly following: readonly string[]; isShown(): boolean },
): HTMLFormElement {
  // What was typed and not yet saved goes first, then what the books know, then what was recorded
  // last. With unsaved input the form doesn't count as filled in, even if the books have lines,
  // because the person has already worked on it.
  const unsaved = view.unsaved(path)?.data;
  const isFilledIn = !unsaved && isList(books.lines);
  const kept = fieldsOf(unsaved ?? (isFilledIn ? books : payload));
  // With `['b', 'c']` the next is `b`, and `['c']` is handed on to it. An empty queue leaves
  // `next` undefined.
  const [next, ...rest] = following;
  const { form, save } = view.form({
    kind: 'source',
    path,
    revision,
    label: 'Save VAT source',
    // `facts` and `said` are constants set further down. That works because this runs when the
    // form is sent; a call while the form is still being drawn would throw.
    read: () => ({
      data: { source_digest, ...facts(), lines: said.map(({ key, read }) => ({ line_key: key, ...read() })) },
    }),
    isFilledIn,
    // A draft doesn't move on. After a reviewed source the next of the queue opens; at the end of
    // the queue, a form filled in from the books goes back to the working, and another one names
    // no next view.
    next({ status }) {
      if (status !== 'reviewed') return;
      if (next) return showSource(view, next, rest);
      if (isFilledIn) return view.choose('working');
    },
  });
  form.append(heading(`Source ${event.document_no || event.family}`));
  view.note(form, `Accounting date: ${event.accounting_date} · original journal ${event.entry_id}`);
  // The buttons have one place: right below the summary if the books filled the form in, otherwise
  // in the toolbar at the very end.
  const fields = isFilledIn
    ? filledIn(view, form, { lines, kept, hasNext: Boolean(next), buttons: [save, toWorking(view)] })
    : form;
  // The document date stands in where no invoice date was kept. An empty string that was kept
  // stays empty, since `??` replaces just null and undefined.
  const supply = supplyFacts(view, SOURCE_SUPPLY, view.grid(fields), {
    ...kept,
    invoice_date: kept.invoice_date ?? event.document_date,
  });
  // Appends the reason and the evidence here, so it has to come before the loop to keep them above
  // the lines.
  const facts = supply.explain(fields);
  const said = lines.map(({ line_key: key, index, row }) => {
    const number = Number(index) + 1;
    // The base shown is `original_net_minor` where there is one, even if it is zero, and
    // `line_net` otherwise.
    const { original_net_minor, line_net, line_tax, accounts } = fieldsOf(row);
    const group = view.section(fields, `Original source line ${number}`);
    if (accounts) view.note(group, String(accounts));
    view.note(
      group,
      `Base ${view.amount(original_net_minor ?? line_net)} · recoverable/output tax ${view.amount(line_tax)}`,
    );
    // Matched by key and not by position. A line without a match starts with the treatment
    // `unknown`.
    const known = keptLine(kept, 'line_key', key);
    return { key, ...lineFacts(view, SOURCE_SUPPLY, view.grid(group), `Line ${number}`, known) };
  });
  // Day and selects are passed as functions, so they are read when asked for and follow what the
  // person has changed since the drawing.
  const rules = reviewedRules(view, SOURCE_RULES, {
    day: () => supply.taxPoint.value,
    selects: () => said.map(({ rule }) => rule),
    isShown,
  });
  supply.taxPoint.addEventListener('change', rules.forget);
  fields.append(rules.button);
  view.note(
    fields,
    'Unknown, international, NI, reverse-charge, import, mixed and restricted-recovery cases may be retained as drafts. A draft is excluded from the reviewed totals and blocks a complete working.',
  );
  if (!isFilledIn) form.append(element('div', { class: 'toolbar' }, save, toWorking(view)));
  return form;
}

interface FilledIn {
  readonly lines: readonly Fields[];
  readonly kept: Fields;
  readonly hasNext: boolean;
  /**
   * The order counts: the first one is marked for the focus.
   */
  readonly buttons: readonly HTMLButtonElement[];
}

/** Says in short what the books have filled in, with the buttons right below. Gives the place of the fields themselves. */
function filledIn(view: VatView, form: HTMLFormElement, { lines, kept, hasNext, buttons }: FilledIn): HTMLElement {
  // Net and tax stand behind the spread, so the posted amounts win over any of the same name in
  // what was kept.
  const told = lines.map(({ line_key: key, row }): Fields => {
    const { line_net: net, line_tax: tax } = fieldsOf(row);
    return { ...keptLine(kept, 'line_key', key), net, tax };
  });
  // One line without a treatment is enough to change the note and to open the fold. The list isn't
  // empty here, as `showSource` sends entries without lines elsewhere.
  const isKnown = told.every(({ treatment }) => treatment);
  for (const { what, treatment, net, tax } of told) {
    const words = [what, `${view.amount(net)} + VAT ${view.amount(tax)}`, inWords(treatment ?? 'treatment unknown')];
    form.append(line(words.filter(Boolean).join(' · ')));
  }
  view.note(
    form,
    isKnown
      ? `Filled in from the books. If it is right, save it${hasNext ? '; the next one follows' : ''}.`
      : 'Filled in from the books, as far as they know. Choose the treatment of each line, then save.',
  );
  buttons[0]?.setAttribute('autofocus', '');
  // The caller puts the fields into this fold. Its listener has to capture, because `invalid`
  // doesn't bubble up from a field.
  const fields = element('details', {}, element('summary', {}, 'All that is recorded'));
  fields.open = !isKnown;
  // A field that needs something can't be shown while it is folded away.
  fields.addEventListener('invalid', () => (fields.open = true), true);
  form.append(element('div', { class: 'toolbar' }, ...buttons), fields);
  return fields;
}

/**
 * Throws unless revision and digest have the right form, the entry is the one asked for and the
 * lines are a list. Evidence, known and derived values are not tested here; the views that list
 * their lines do that with `rowsOf`.
 */
function readSource(answer: unknown, id: string): UKVATSourceRead {
  const { revision, source_digest, event, line_keys, evidence, known, derived_evidence: derived } = fieldsOf(answer);
  const isAsked = isCount(revision) && isDigest(source_digest) && sameId(fieldsOf(event).entry_id, id);
  if (!isAsked || !isList(line_keys)) throw new Error('The original posted source cannot be verified.');
  return {
    revision,
    source_digest,
    event: fieldsOf(event),
    line_keys: line_keys.map(fieldsOf),
    payload: fieldsOf(fieldsOf(evidence).payload),
    known: fieldsOf(known),
    derived: fieldsOf(derived),
  };
}

/**
 * For the views that can't be edited: missing lines are an error there, not an empty view.
 */
function rowsOf(value: unknown): Fields[] {
  if (!isFilledList(value)) throw new Error('The retained VAT evidence cannot be verified.');
  return value.map(fieldsOf);
}
