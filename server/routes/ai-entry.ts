/*
 * Turns typed instructions into drafts and prepared entries. The text goes to `interpret` or
 * `describeEntry`, and a chosen command goes to `prepareInstruction`, together with the flattened
 * list of routes that post such entries. That list is made of the route modules' own exports, so a
 * new kind of form has to be added there before its route can be found in it. The two reading
 * routes answer with fixed values that tell pages what is on offer.
 */
import { LONGEST_INSTRUCTION } from '../../packages/shared/text-lengths.ts';
import type { CommandCatalogue } from '../../public/shared/instructions/review.ts';
import { oneOf, optional, record, text } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { describeEntry } from '../ledger/instructions/entry-draft.ts';
import { interpret, PREPARED, prepareInstruction } from '../ledger/instructions/prepare.ts';
import { prepareRequest } from '../ledger/instructions/read-command.ts';
import appointments from './appointments.ts';
import cashbook from './cashbook.ts';
import expenses from './expenses.ts';
import fixedAssets from './fixed-assets.ts';
import jobs from './jobs.ts';
import journal from './journal.ts';
import openingBalances from './opening-balances.ts';
import adjustments from './party-adjustments.ts';
import payments from './payments.ts';
import payroll from './payroll.ts';
import payrollAdvances from './payroll-advances.ts';
import purchases from './purchases.ts';
import returns from './returns.ts';
import sales from './sales.ts';
import stockAdjustments from './stock-adjustments.ts';
import stockTransfers from './stock-transfers.ts';

/** The routes to which the forms of instructions post. */
const POSTING = [
  appointments,
  cashbook,
  expenses,
  jobs,
  fixedAssets,
  journal,
  openingBalances,
  adjustments,
  payments,
  payroll,
  payrollAdvances,
  purchases,
  returns,
  sales,
  stockAdjustments,
  stockTransfers,
].flat();

/**
 * Shared by the three posts below. They prepare or describe an entry, and run without the
 * transaction of the book that a route otherwise gets.
 */
const BRIEF = { isBrief: true, ownWrites: true } as const;
/**
 * At least one character, so an empty instruction is refused before anything tries to read it. The
 * upper limit comes from the shared package.
 */
const words = text(LONGEST_INSTRUCTION, { min: 1 });

/** Typed and spoken entries. No provider writes speech down for this server, and the pages offer other ways. */
export default defineRoutes(
  get('/ai-entry/capabilities', () => ({ external_transcription: false, reason: 'AI_NOT_CONFIGURED' })),

  get(
    '/ai-entry/commands',
    { who: 'session' },
    (): CommandCatalogue => ({
      version: 1,
      operations: PREPARED,
      provider_available: false,
    }),
  ),

  // `interpret` and `prepareInstruction` check the rights themselves.
  post(
    '/ai-entry/commands',
    { ...BRIEF, who: 'session', body: record({ text: words, mode: optional(oneOf('deterministic')) }) },
    (call) => interpret(call, call.body.text),
  ),

  post('/ai-entry/interpret', { ...BRIEF, body: record({ text: words }) }, (call) => ({
    draft: describeEntry(call, call.body.text),
  })),

  post('/ai-entry/commands/prepare', { ...BRIEF, who: 'session', body: prepareRequest }, (call) =>
    prepareInstruction(call, call.body, POSTING),
  ),
);
