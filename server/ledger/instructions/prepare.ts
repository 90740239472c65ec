import { requestCapabilityKeys } from '../../../public/shared/business-capabilities.ts';
import type { Command } from '../../../public/shared/instructions/command.ts';
import { ASK_DIRECTION } from '../../../public/shared/instructions/money-command.ts';
import { type ReadingDay, readInstruction } from '../../../public/shared/instructions/read-instruction.ts';
import {
  type CommandInterpretation,
  type CommandReview,
  NON_POSTING,
  type PrepareRequest,
} from '../../../public/shared/instructions/review.ts';
import { type Operation, WORKFLOWS, type Workflow } from '../../../public/shared/instructions/workflows.ts';
import { worksAtCounter } from '../../../public/shared/roles.ts';
import { checkAccess, checkPolicy } from '../../business/access.ts';
import { openReview } from '../../http/command-reviews.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall, Route } from '../../http/route.ts';
import { APPOINTMENTS } from './appointments.ts';
import { ASSETS } from './assets.ts';
import { BOOKKEEPING } from './bookkeeping.ts';
import { BUDGETS } from './budgets.ts';
import { GOODS } from './goods.ts';
import { JOBS } from './jobs.ts';
import { JOURNALS } from './journals.ts';
import { DEBTS } from './loans.ts';
import { isOwnBank, isPaidByParty, isPaidUp, OWN_MONEY, paidOut } from './movements.ts';
import { OPENINGS, openedFor } from './openings.ts';
import { isOwnCommand, OWN_WORDS, readOwnWords } from './own-words.ts';
import { PARTIES } from './parties.ts';
import { PAYMENTS } from './payments.ts';
import { PAYROLL, paidToStaff } from './payroll.ts';
import { Preparation, type Preparer } from './preparation.ts';
import { PRODUCTION } from './production.ts';
import { QUESTIONS } from './questions.ts';
import { isPartyCalled, namesIn } from './records.ts';
import { rehearsePosting } from './rehearsal.ts';
import { RETURNS } from './returns.ts';
import { REVERSALS } from './reversals.ts';
import { TRADE } from './trade.ts';

/**
 * What people type and say goes two steps: a sentence becomes a command, which names everything in their words, and the
 * command becomes a draft of actual records, for the form that posts it. Nothing is posted here. An operation is one entry
 * of its family's table; what has none leads to the page that does it.
 */
const PREPARERS: Partial<Record<Operation, Preparer>> = {
  ...TRADE,
  ...PAYMENTS,
  ...OWN_MONEY,
  ...JOURNALS,
  ...PARTIES,
  ...GOODS,
  ...RETURNS,
  ...REVERSALS,
  ...BOOKKEEPING,
  ...ASSETS,
  ...BUDGETS,
  ...OPENINGS,
  ...PRODUCTION,
  ...APPOINTMENTS,
  ...JOBS,
  ...PAYROLL,
  ...DEBTS,
  ...QUESTIONS,
  ...OWN_WORDS,
};

export const PREPARED = Object.keys(PREPARERS);

/** Two minutes of speech. What is posted keeps no longer words either. */
const LONGEST = 2000;
const READS_TOO_LONG = 'This takes too long to read. Say it in fewer words, one thing at a time.';

export function interpret(call: ReadCall, text: string): CommandInterpretation {
  const own = readOwnWords(text);
  if (own) return { ...NON_POSTING, command: own };
  if (text.length > LONGEST) refuse(422, 'COMMAND_UNCLEAR', READS_TOO_LONG);
  checkCommands(call);
  const { command, question } = readInstruction(text, dayOf(call, text));
  if (!command) refuse(422, 'COMMAND_UNCLEAR', question);
  if (isPaidByParty(call, command)) refuse(422, 'COMMAND_UNCLEAR', ASK_DIRECTION);
  return { ...NON_POSTING, command: meantBy(call, command) };
}

/** A name tells what is meant, once it is known whose it is. */
const meantBy = (call: ReadCall, command: Command): Command =>
  soldAtCounter(call, openedFor(call, paidToStaff(call, paidOut(call, command))));

/** Cashiers see no accounts, and an invoice names some: theirs is a sale, on the customer's account unless they say how he paid. */
const soldAtCounter = ({ role }: ReadCall, command: Command): Command =>
  command.operation === 'invoice.create' && worksAtCounter(role)
    ? { ...command, operation: 'sale.create', payment_method: command.payment_method ?? 'credit' }
    : command;

const dayOf = (call: ReadCall, text: string): ReadingDay => ({
  today: call.today,
  currency: call.tenant.currency,
  timezone: call.tenant.timezone,
  names: namesIn(call, text),
  isOwnBank: (name) => isOwnBank(call, name),
  isParty: (name) => isPartyCalled(call, name),
  isPaidUp: (name) => isPaidUp(call, name),
});

/** `routes` are those to which the forms send what they post. */
export function prepareInstruction(call: Call, asked: PrepareRequest, routes: readonly Route[]): CommandReview {
  const command = { ...asked.command, memo: memoOf(call, asked.command) };
  const workflow = workflowOf(command);
  if (!isOwnCommand(command)) checkCommands(call);
  const preparer = PREPARERS[command.operation as Operation];
  const request = preparer?.request(command);
  if (request) checkAccess(call.tenant, call.role, ...paddedOf(request));

  const preparation = new Preparation(
    call,
    { ...asked, command },
    preparer ? workflow : { ...workflow, adapter: 'workflow' },
    (posting, { date, usual }) => rehearsePosting(routes, posting, { call, date, usual }),
  );
  const proposal = preparer?.prepare(preparation);
  const { requirements, entities, told, date, warnings, offered } = preparation;
  const isReady = proposal !== undefined && preparation.isComplete;
  const entry = isReady && proposal.posting ? preparation.rehearse(proposal.posting).entry : undefined;
  const isRead = preparation.workflow.adapter === 'report';
  return {
    ...NON_POSTING,
    status: isReady ? 'ready' : 'needs_clarification',
    command: { ...command, offered },
    entities,
    requirements,
    workflow: preparation.workflow,
    date,
    date_suggested: !command.date,
    currency: call.tenant.currency,
    ...told,
    ...(command.memo && { narration: command.memo }),
    ...(entry && {
      ...(proposal?.total
        ? { total: proposal.total }
        : entry.total_debit && { impact: { debit: entry.total_debit, credit: String(entry.total_credit) } }),
      suggested_entry: { ...entry, warnings: [...warnings, ...(entry.warnings ?? [])] },
    }),
    ...(isReady && { draft: proposal.draft }),
    ...(isReady && !isRead && { command_review_id: reviewOf(call, command) }),
  };
}

const reviewOf = ({ book, session, now }: Call, { operation }: Command): string =>
  book.transaction(() => openReview(book, session.personId, operation, now));

/** What is posted keeps the person's own words, as long as what they say of it still holds. */
function memoOf(call: ReadCall, command: Command): string | null {
  const { command: read } = readInstruction(command.memo ?? '', dayOf(call, command.memo ?? ''));
  return read && !isSaidBy(meantBy(call, read), command) ? null : command.memo;
}

/** Whether everything that was said stands there. More may have come to it. */
function isSaidBy(said: unknown, now: unknown): boolean {
  if (said === null || said === undefined) return true;
  if (typeof said !== 'object') return said === now;
  return Object.entries(said).every(
    ([name, value]) => NOT_COMPARED.has(name) || isSaidBy(value, (now as Record<string, unknown> | null)?.[name]),
  );
}
const NOT_COMPARED: ReadonlySet<string> = new Set(['operation', 'question', 'memo', 'reference', 'payment', 'offered']);

/** A business may do without typed and spoken commands, or keep them from some. */
const checkCommands = ({ tenant, role }: ReadCall) =>
  checkPolicy(tenant, role, requestCapabilityKeys('POST', '/ai-entry/commands', undefined));

function workflowOf({ operation }: Command): Workflow {
  if (Object.hasOwn(WORKFLOWS, operation)) return WORKFLOWS[operation as Operation];
  refuse(422, 'COMMAND_UNKNOWN', 'This instruction is not understood. Use the screen for it.');
}

const paddedOf = ([method, path, body = {}]: readonly [string, string, object?]) => [method, path, body] as const;
