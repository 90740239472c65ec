import { element } from '../../core/element.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf, isCount, isDigest, isFilledList, isList, sameId } from '../answers/answer-reading.ts';
import { inWords } from './fields.ts';
import { reviewedRules, SOURCE_RULES } from './vat-rules.ts';
import { keptLine, lineFacts, SOURCE_SUPPLY, supplyFacts } from './vat-supply.ts';
import type { VatView } from './vat-view.ts';

/** A posted document as its VAT evidence sees it. */
interface UKVATSourceRead {
  readonly revision: number;
  readonly source_digest: string;
  readonly event: Fields;
  readonly line_keys: readonly Fields[];
  /** What was recorded last. */
  readonly payload: Fields;
  /** What follows from other evidence, so that nobody has to review it. */
  readonly derived: Fields;
}

/** Shows the VAT evidence of a posted document, by its journal entry. */
export async function showSource(view: VatView, id: string): Promise<void> {
  const isShown = view.begin();
  view.show('Loading original posted source…');
  const path = `/compliance/uk-vat/sources/${encodeURIComponent(id)}`;
  try {
    const source = readSource(await view.get(path), id);
    if (!isShown()) return;
    // What belongs to no document, such as a journal that takes another one back, has its evidence there.
    if (source.line_keys.length === 0) view.showJournal(id);
    else if (source.derived.kind === 'return_reversal') view.show(...reversedReturn(view, source));
    else if (source.payload.source_kind === 'partial_return') view.show(...goodsReturn(view, source));
    else view.show(evidenceForm(view, source, { path, isShown }));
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
  { revision, source_digest, event, line_keys: lines, payload }: UKVATSourceRead,
  { path, isShown }: { readonly path: string; isShown(): boolean },
): HTMLFormElement {
  const kept = fieldsOf(view.unsaved(path)?.data ?? payload);
  const { form, save } = view.form({
    kind: 'source',
    path,
    revision,
    label: 'Save VAT source',
    read: () => ({
      data: { source_digest, ...facts(), lines: said.map(({ key, read }) => ({ line_key: key, ...read() })) },
    }),
  });
  form.append(heading(`Source ${event.document_no || event.family}`));
  view.note(form, `Accounting date: ${event.accounting_date} · original journal ${event.entry_id}`);
  const supply = supplyFacts(view, SOURCE_SUPPLY, view.grid(form), {
    ...kept,
    invoice_date: kept.invoice_date ?? event.document_date,
  });
  const facts = supply.explain(form);
  const said = lines.map(({ line_key: key, index, row }) => {
    const number = Number(index) + 1;
    const { original_net_minor, line_net, line_tax, accounts } = fieldsOf(row);
    const group = view.section(form, `Original source line ${number}`);
    if (accounts) view.note(group, String(accounts));
    view.note(
      group,
      `Base ${view.amount(original_net_minor ?? line_net)} · recoverable/output tax ${view.amount(line_tax)}`,
    );
    const known = keptLine(kept, 'line_key', key);
    return { key, ...lineFacts(view, SOURCE_SUPPLY, view.grid(group), `Line ${number}`, known) };
  });
  const rules = reviewedRules(view, SOURCE_RULES, {
    day: () => supply.taxPoint.value,
    selects: () => said.map(({ rule }) => rule),
    isShown,
  });
  supply.taxPoint.addEventListener('change', rules.forget);
  form.append(rules.button);
  view.note(
    form,
    'Unknown, international, NI, reverse-charge, import, mixed and restricted-recovery cases may be retained as drafts. A draft is excluded from the reviewed totals and blocks a complete working.',
  );
  form.append(element('div', { class: 'toolbar' }, save, toWorking(view)));
  return form;
}

function readSource(answer: unknown, id: string): UKVATSourceRead {
  const { revision, source_digest, event, line_keys, evidence, derived_evidence: derived } = fieldsOf(answer);
  const isAsked = isCount(revision) && isDigest(source_digest) && sameId(fieldsOf(event).entry_id, id);
  if (!isAsked || !isList(line_keys)) throw new Error('The original posted source cannot be verified.');
  return {
    revision,
    source_digest,
    event: fieldsOf(event),
    line_keys: line_keys.map(fieldsOf),
    payload: fieldsOf(fieldsOf(evidence).payload),
    derived: fieldsOf(derived),
  };
}

function rowsOf(value: unknown): Fields[] {
  if (!isFilledList(value)) throw new Error('The retained VAT evidence cannot be verified.');
  return value.map(fieldsOf);
}
