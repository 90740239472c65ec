import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { exponentOf } from '../../../packages/shared/currency.ts';
import { decimalsIn } from '../../../packages/shared/exact-text.ts';
import { plainSentence, positive, spokenNumbers } from '../../../public/shared/instructions/amounts.ts';
import type { Command } from '../../../public/shared/instructions/command.ts';
import { FEW } from '../../../public/shared/instructions/counted-things.ts';
import type { AnyDraft } from '../../../public/shared/instructions/drafts.ts';
import type {
  CommandReview,
  PrepareRequest,
  ReviewEntity,
  Selections,
  SuggestedEntry,
} from '../../../public/shared/instructions/review.ts';
import { UNIT_WORDS } from '../../../public/shared/instructions/words.ts';
import type { Workflow } from '../../../public/shared/instructions/workflows.ts';
import { plainDigits } from '../../../public/shared/search-text.ts';
import type { ReadCall } from '../../http/route.ts';
import { type Found, findNamed, type Named } from './names.ts';
import { shareOf } from './units.ts';

/** How an operation is prepared, in a family's table: `{ 'expense.create': { request, prepare } }`. */
export interface Preparer {
  /** What it leads to. Whoever may not send this gets no draft, nor any of the business's names. */
  request(command: Command): readonly [method: string, path: string, body?: object] | undefined;
  /** Makes the proposal; nothing while the person still has something to say. */
  prepare(preparation: Preparation): Proposal | undefined;
}

export interface Proposal {
  readonly draft: AnyDraft;
  /** The write that its form will send, as far as it is known. It is rehearsed for the entry that it brings. */
  readonly posting?: Posting | undefined;
  /** The amount with its tax, where the entry moves more than that. */
  readonly total?: string | undefined;
}

/** What posting something would bring, by the very route to which the form will send it. */
export interface Rehearsed {
  readonly entry: SuggestedEntry;
  /** What the route answered; nothing where it refused. */
  readonly answer?: unknown;
}

export interface Posting {
  /** POST, unless something else is said. */
  readonly method?: string;
  readonly path: string;
  readonly params?: Readonly<Record<string, string>>;
  readonly body: object;
}

/** A record that has to be found for a command. */
export interface Wanted<Row> {
  /** The name under which the person's choice comes back. */
  readonly key: string;
  readonly kind: Kind;
  /** What the person called it. */
  readonly said: string | null | undefined;
  readonly rows: readonly Row[];
  /** Records of another kind that a part of a name may mean as well. */
  readonly others?: () => readonly Named[];
  /** What is meant where nothing is said. */
  readonly usual?: Row | undefined;
  /** The words for which the person chooses the record, where nothing is looked for by them. */
  readonly words?: string | null | undefined;
  readonly side?: ReviewEntity['side'];
  readonly amount?: ReviewEntity['amount'];
}

/** What has to be found, with what is said where nothing is named and where nothing has the name. */
const KINDS = {
  Customer: [
    'Choose the customer.',
    'No customer has exactly this name. Choose or correct it, or add the customer first.',
  ],
  Supplier: [
    'Choose the supplier.',
    'No supplier has exactly this name. Choose or correct it, or add the supplier first.',
  ],
  Party: ['Choose the customer or supplier.', 'No customer or supplier has exactly this name. Choose or correct it.'],
  Record: [
    'Choose whose ledger it is.',
    'No customer, supplier, product or account has exactly this name. Choose or correct it.',
  ],
  'Product or service': [
    'Choose the product or service.',
    'No product or service has exactly this name. Choose or correct it, or add it first.',
  ],
  Product: ['Choose the product.', 'No product has exactly this name. Choose or correct it, or add it first.'],
  Location: ['Choose the location.', 'No location has exactly this name. Choose or correct it.'],
  'Cash or bank account': [
    'Choose the cash or bank account.',
    'No cash or bank account has exactly this name. Choose or correct it.',
  ],
  'Expense account': [
    'Choose the expense account.',
    'No expense account has exactly this name. Choose what the money was spent on.',
  ],
  Account: ['Choose the account.', 'No account has exactly this name. Choose or correct it.'],
  Document: ['Choose the document.', 'This party has no such open document. Choose one, or keep it on account.'],
  Sale: ['Choose the sale.', 'There is no such posted sale. Choose it, or correct its number.'],
  Purchase: ['Choose the purchase.', 'There is no such posted purchase. Choose it, or correct its number.'],
  'Stock adjustment': [
    'Choose the stock adjustment.',
    'There is no such stock adjustment. Choose it, or correct its number.',
  ],
  'Stock transfer': [
    'Choose the stock transfer.',
    'There is no such stock transfer. Choose it, or correct its number.',
  ],
  'Bank movement': ['Choose the bank movement.', 'There is no such bank movement. Choose it, or correct its number.'],
  'Journal entry': [
    'Choose the journal entry.',
    'There is no such entry written by hand. Choose it, or correct its number.',
  ],
  'Bill of materials': [
    'Choose what is to be made.',
    'No active bill of materials makes this. Choose or correct it, or add one under Manufacturing first.',
  ],
  'Production order': [
    'Choose the production order.',
    'There is no such open production order. Choose it, or correct its number.',
  ],
  'Purchase order': [
    'Choose the purchase order.',
    'There is no such open purchase order. Choose it, or correct its number.',
  ],
  Service: ['Choose the service.', 'No service has exactly this name. Choose or correct it, or add it first.'],
  'Staff member': [
    'Choose who does it.',
    'Nobody of this name takes appointments. Choose or correct it, or add them first.',
  ],
  Appointment: [
    'Choose the appointment.',
    'There is no such open appointment. Choose it, or correct its customer, day or number.',
  ],
  Job: ['Choose the job.', 'There is no such open job. Choose it, or correct its number.'],
  'Completed job': [
    'Choose the job.',
    'There is no such completed job without an invoice. Choose it, or complete the job first.',
  ],
  'Production completion': [
    'Choose which finished goods go back.',
    'There are no such finished goods. Choose them, or correct the number of the order.',
  ],
  'BOM version': [
    'Choose the bill of materials.',
    'There is no such bill of materials. Choose it, or correct its name.',
  ],
  'Draft BOM': [
    'Choose the bill of materials.',
    'There is no draft of such a bill of materials. Choose one, or make a new revision first.',
  ],
  'Fixed asset': [
    'Choose the asset.',
    'No asset that is in use has this name. Choose or correct it, or take it into the register first.',
  ],
  'Budget version': ['Choose the budget version.', 'There is no such budget version. Choose it.'],
  Employee: [
    'Choose the employee.',
    'Nobody who works here has exactly this name. Choose or correct it, or add them under Payroll first.',
  ],
  'Employee advance': ['Choose the advance.', 'There is no such advance. Choose it, or correct its number.'],
  'Loan and interest': [
    'Choose what was paid in all, with the interest.',
    'Choose what was paid in all, with the interest.',
  ],
  Price: ['Choose whether that is the price of one, or of all.', 'Choose whether that is the price of one, or of all.'],
  'Payroll run': [
    'Choose the payroll run.',
    'There is no such posted run with wages to pay. Choose it, or correct its number.',
  ],
  Period: ['Choose the period.', 'No open period has this name. Choose or correct it.'],
} as const satisfies Readonly<Record<string, readonly [missing: string, unknown: string]>>;
export type Kind = keyof typeof KINDS;

const UNIT_BEHIND = new RegExp(`^(.*\\d) ?(${UNIT_WORDS})$`);

/** How long a list may be that is offered whole. */
const SHORT_LIST = 60;

/** What is being made of one command: what was found, and what the person still has to say. */
export class Preparation {
  readonly call: ReadCall;
  readonly command: Command;
  readonly date: string;
  readonly entities: ReviewEntity[] = [];
  /** What was offered, for the next preparation of the command. */
  readonly offered: Record<string, string> = {};
  readonly requirements: string[] = [];
  /** What doesn't keep the draft from its form, but should be looked at. */
  readonly warnings: string[] = [];
  /** What the review tells besides. */
  readonly told: Partial<CommandReview> = {};
  /** Records that nobody named: they are what is usual. */
  readonly usual = new Set<string>();
  /** The form that finishes the command. It may be another than the usual one. */
  workflow: Workflow;
  readonly rehearse: (posting: Posting) => Rehearsed;
  private readonly selections: Selections;

  constructor(
    call: ReadCall,
    { command, selections }: PrepareRequest,
    workflow: Workflow,
    rehearse: (posting: Posting, preparation: Preparation) => Rehearsed,
  ) {
    this.call = call;
    this.command = command;
    this.selections = selections;
    this.workflow = workflow;
    this.rehearse = (posting) => rehearse(posting, this);
    this.date = command.date ?? call.today;
    if (!isCalendarDay(this.date)) this.need('Write the date as year, month and day, such as 2026-03-31.');
    // Whoever had it prepared as paid ahead has answered what kind of expense it is.
    if (command.question && command.operation !== 'expense.prepaid') this.need(command.question);
  }

  /** Notes what the person has to do before there is a draft. */
  need(requirement: string): undefined {
    if (!this.requirements.includes(requirement)) this.requirements.push(requirement);
    return undefined;
  }

  get isComplete(): boolean {
    return this.requirements.length === 0;
  }

  /** The record that the person chose or named. Where several fit, or none, they are asked. */
  find<Row extends Named>(wanted: Wanted<Row>): Row | undefined {
    const { key, kind, said, rows, others, usual, words = said, side, amount } = wanted;
    const [missing, unknown] = KINDS[kind];
    const found: Found<Row> = said ? findNamed(said, rows) : { likely: [], meant: usual };
    const { likely } = found;
    const isDoubtful = said && found.meant && !found.isWhole && others && isWritten(findNamed(said, others()));
    const [meant, guess] = isDoubtful ? [undefined, found.meant] : [found.meant, found.guess];
    const rest = rows.length <= SHORT_LIST ? rows : [];
    // Its page adds the first one.
    if (rows.length === 0) this.workflow = { ...this.workflow, adapter: 'workflow' };
    const candidates = [...new Set([...likely, ...(meant ? [meant] : []), ...rest])];
    // Whoever writes another name after choosing means the name.
    const wasOffered = this.command.offered?.[key] ?? words ?? '';
    const chosen = wasOffered === (words ?? '') ? rows.find(({ id }) => id === this.selections[key]) : undefined;
    const record = chosen ?? meant;
    this.offered[key] = words ?? '';
    this.entities.push({
      key,
      name: kind,
      ...(side && { side }),
      ...(amount && { amount }),
      default: (record ?? guess)?.id ?? null,
      candidates: (record && !candidates.includes(record) ? [record, ...candidates] : candidates).map(
        ({ id, name, secondary }) => ({ id, label: name, ...(secondary && { secondary }) }),
      ),
    });
    if (!record && guess)
      return this.need('Check whether the chosen record is the one that you mean, then validate it.');
    if (!record) return this.need(said && likely.length < 2 ? unknown : missing);
    if (!chosen && !said) this.usual.add(record.id);
    return record;
  }

  /** An amount of money above zero, as its fields take it. */
  amount(said: string | null | undefined, missing = 'Say the amount.'): string | undefined {
    if (!said) return this.need(missing);
    const amount = figureIn(said);
    if (!amount) return this.need('Write the amount as one figure above zero, such as 1500.');
    const decimals = exponentOf(this.call.tenant.currency);
    // "15.000" is a slip for 15,000 as often.
    if (decimalsIn(amount) > decimals) return this.need('The amount has too many decimals.');
    return amount;
  }

  /** What may be zero, or be left out. */
  figure(said: string | null | undefined): string | null {
    if (!said) return null;
    const plain = plainDigits(said).trim();
    return /^0+(?:\.0+)?$/.test(plain)
      ? '0'
      : (figureIn(said) ?? this.need('Write discounts and taxes as figures, such as 17.') ?? null);
  }

  /** "5 bags" or "100 gram": so many of what the product is counted in. */
  quantity(
    said: string | null | undefined,
    product?: Named,
    { isPriced, isAlone }: { isPriced?: boolean; isAlone?: boolean } = {},
  ): string | undefined {
    const [, number = said ?? '', unit = ''] = UNIT_BEHIND.exec(plainSentence(said ?? '')) ?? [];
    const count = figureIn(number);
    if (!count) return this.need('Say the quantity of each line as one figure above zero.');
    const mayBeMoney = isAlone && Number(count) >= FEW;
    const share = product ? shareOf(unit, { name: product.name, unit: this.unitOf(product), isPriced, mayBeMoney }) : 1;
    if (typeof share === 'string') return this.need(share);
    return share === 1 ? count : String(Number((Number(count) * share).toFixed(6)));
  }

  private unitOf({ id }: Named): string | null {
    const unit = this.call.book.get('SELECT unit FROM server_products WHERE id = ?', [id])?.unit;
    return unit ? String(unit) : null;
  }
}

/** Whether the words stand in a name, and are no guess. */
const isWritten = ({ likely, guess }: Found<Named>) => likely.length > 0 && !guess;

/** People type into the fields of a draft as they speak: "15 hazar", "1,50,000". */
export function figureIn(said: string): string | null {
  const { text } = spokenNumbers(plainSentence(said));
  return positive(text.replace(/^(?:rs\.?|pkr|rupees)\s+|\s+(?:rs\.?|pkr|rupees?|rupay)$/g, ''));
}
