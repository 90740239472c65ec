/*
 * Posts a draft invoice or bill together with the VAT facts of each of its lines. The first view
 * lists GBP drafts of one type and opens the chosen one; the second reads that draft, checks it
 * and draws one group of fields per document line. The document's amounts are only displayed, and
 * what is sent holds the supply facts plus, for each line, its id and the answers given. Reviewed
 * rules depend on the tax point, so changing that date makes the loaded rules void.
 */
import { element } from '../../core/element.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf, isFilledList, isList, isText, sameId } from '../answers/answer-reading.ts';
import { offerChoices } from './offer-choices.ts';
import { DRAFT_RULES, reviewedRules } from './vat-rules.ts';
import { DRAFT_SUPPLY, keptLine, lineFacts, supplyFacts } from './vat-supply.ts';
import type { VatView } from './vat-view.ts';

type Family = 'invoices' | 'bills';

/** Chooses the draft of an invoice or a bill that is posted with its VAT evidence. */
export async function postingForm(view: VatView): Promise<void> {
  const isShown = view.begin();
  const form = element('form', { 'data-no-draft': '' });
  const type = view.select(form, 'Draft document type', [
    ['invoices', 'Customer invoice'],
    ['bills', 'Supplier bill'],
  ]);
  const draft = view.select(form, 'Draft document', []);
  const review = element('button', { type: 'submit', class: 'btn btn--primary' }, 'Review draft VAT evidence');
  const notice = view.note(form, '');
  form.append(review);
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    // `draftForm` handles its own loading errors, so its promise needn't be awaited here.
    if (draft.value) void draftForm(view, familyOf(type.value), draft.value);
  });
  type.addEventListener('change', load);
  view.show(form);
  await load();

  async function load(): Promise<void> {
    // The type is remembered for this request. If it changes from invoices to bills before the
    // answer comes, the invoices are dropped and the load for bills fills the list.
    const family = type.value;
    const isLatest = () => isShown() && type.value === family;
    // Both stay disabled after a failure; changing the type starts another load.
    draft.disabled = review.disabled = true;
    notice.textContent = 'Loading unposted documents from the current business…';
    try {
      const answer = await view.get(`/${family}?status=draft&limit=100`);
      if (!isLatest()) return;
      // The answer may be the list itself or an object with the list under `rows`; anything else
      // is refused.
      const rows = isList(answer) ? answer : fieldsOf(answer).rows;
      if (!isList(rows)) throw new Error('The document list cannot be verified.');
      // Checked again here although the request asks for drafts, and it is the only place where
      // the list is limited to GBP.
      const drafts = rows.map(fieldsOf).filter(({ status, currency }) => status === 'draft' && currency === 'GBP');
      offerChoices(draft, [
        ['', 'Choose an unposted GBP document'],
        ...drafts.map((row) => [String(row.id), nameOf(row)] as const),
      ]);
      notice.textContent =
        drafts.length > 0
          ? 'Review the original draft and every VAT classification before posting. Only the returned page of drafts is listed.'
          : 'No unposted GBP documents in this page. Create an invoice or bill draft first.';
      draft.disabled = review.disabled = false;
      view.lock();
    } catch (error) {
      if (isLatest()) notice.textContent = `Drafts unavailable. ${reasonOf(error)}`;
    }
  }
}

/**
 * Narrows the select's plain string to the two families; whatever isn't 'bills' counts as
 * invoices.
 */
const familyOf = (value: string): Family => (value === 'bills' ? 'bills' : 'invoices');

/**
 * Uses the first name that is there: a bill with number 'B-12' and no supplier name reads 'B-12 ·
 * Draft', and a document without a number shows its id.
 */
function nameOf(row: Fields): string {
  const number = row.invoice_number ?? row.bill_number ?? row.id;
  return `${number} · ${row.customer_name ?? row.supplier_name ?? 'Draft'}`;
}

/** Posts one draft with what was reviewed of its lines. */
export async function draftForm(view: VatView, family: Family, id: string): Promise<void> {
  const isShown = view.begin();
  // A function, because the error view and the form each need a button of their own.
  const another = () => view.button('Choose another draft', () => view.choose('posting'));
  view.show('Loading original draft lines and revision…');
  // The stem of two addresses: `/draft` is read, and `/post` both receives the form and identifies
  // its unsaved answers.
  const path = `/compliance/uk-vat/${family}/${encodeURIComponent(id)}`;
  try {
    const draft = readDraft(await view.get(`${path}/draft`), id);
    // Drawing happens inside the `try`, so an error thrown while the form is built is also shown
    // as an unavailable draft.
    if (isShown()) draw(draft);
  } catch (error) {
    if (isShown()) view.show(element('p', {}, `Original draft unavailable. ${reasonOf(error)}`), another());
  }

  function draw({ revision, document_number: number, total_minor: total, invoice_date, lines }: Draft): void {
    const kept = fieldsOf(view.unsaved(`${path}/post`)?.data);
    const { form, save } = view.form({
      kind: 'posting',
      path: `${path}/post`,
      revision: String(revision),
      label: 'Post with VAT evidence',
      // Runs only on saving, when `facts` and `said` below have been set. Each line's id is joined
      // to its answers, so the server needn't rely on their order.
      read: () => ({ data: { ...facts(), lines: said.map(({ key, read }) => ({ ...key, ...read() })) } }),
      anew: { label: 'Open the latest draft', draw: () => draftForm(view, family, id) },
    });
    form.append(element('h3', {}, `Post ${number} with VAT evidence`));
    view.note(
      form,
      `Original draft revision ${revision} · total ${view.amount(total)}. The journal and VAT evidence commit together. Unsupported classifications leave the document unposted.`,
    );
    // The draft's date comes last in the spread and so replaces one from unsaved answers. It is
    // read-only below, because it belongs to the document.
    const supply = supplyFacts(view, DRAFT_SUPPLY, view.grid(form), { ...kept, invoice_date });
    supply.date.readOnly = true;
    const facts = supply.explain(form);
    const said = lines.map((line, at) => {
      const key = { document_line_id: line.document_line_id };
      const group = view.section(form, `Original document line ${at + 1}`);
      view.note(group, `${line.description} · quantity ${line.quantity}`);
      view.note(group, `Net ${view.amount(line.net_minor)} · posted VAT ${view.amount(line.tax_minor)}`);
      // Unsaved answers are found by the line's id and not by its position, so they stay with
      // their line if the order differs.
      const known = keptLine(kept, 'document_line_id', line.document_line_id);
      return { key, ...lineFacts(view, DRAFT_SUPPLY, view.grid(group), `Line ${at + 1}`, known) };
    });
    const rules = reviewedRules(view, DRAFT_RULES, {
      // Read through a function, so the rules are requested for the tax point as it stands then,
      // not as it was when the form was drawn.
      day: () => supply.taxPoint.value,
      selects: () => said.map(({ rule }) => rule),
      isShown,
    });
    // Rules loaded for the former tax point may not apply on the new one, so they have to be
    // loaded again.
    supply.taxPoint.addEventListener('change', rules.forget);
    form.append(element('div', { class: 'toolbar' }, rules.button, save, another()));
    view.show(form);
  }
}

interface Draft extends Fields {
  readonly lines: readonly Fields[];
}

/**
 * Refuses an answer that is about another document, is no longer a draft, isn't in GBP or has no
 * lines. The other fields pass through unchecked.
 */
function readDraft(answer: unknown, id: string): Draft {
  const draft = fieldsOf(answer);
  const { status, document_id, currency, lines } = draft;
  const isAsked = status === 'draft' && isText(document_id) && sameId(document_id, id) && currency === 'GBP';
  if (!isAsked || !isFilledList(lines)) throw new Error('The original document draft cannot be verified.');
  return { ...draft, lines: lines.map(fieldsOf) };
}
