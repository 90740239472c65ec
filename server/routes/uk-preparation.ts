/*
 * Serves the year-end cases of a company, its accounts and its Corporation Tax, through one set of
 * handlers. `casesAt` builds the routes that both kinds share, and the steps peculiar to a kind
 * are added beside it. Handlers get their period from `periodOf`, which also checks that the
 * business is in the UK.
 */
import { EXPORT_FORMATS, EXPORT_SCOPES } from '../../public/shared/uk/preparation-steps.ts';
import { digits, id, oneOf, optional, readBody, record } from '../http/read.ts';
import { defineRoutes, get, post, type ReadCall, type Route } from '../http/route.ts';
import { ACCOUNTS } from '../ledger/uk/accounts.ts';
import { CORPORATION_TAX } from '../ledger/uk/ct.ts';
import { evidenceBody, needUK } from '../ledger/uk/evidence.ts';
import { caseHistory, readCase, saveDraft } from '../ledger/uk/preparation.ts';
import { exportCase, ukExportsMigration } from '../ledger/uk/preparation-export.ts';
import type { PreparationKind } from '../ledger/uk/preparation-kind.ts';
import { provideTax, recordStage, reviewTax, settleTax } from '../ledger/uk/preparation-steps.ts';

/** The year-end preparation of a UK company: one case for each declared period. Nothing is filed from here. */

export const migrations = [ukExportsMigration];

/**
 * Both paths end in `:period`, the parameter that `periodOf` reads. `casesAt` accepts just these
 * two.
 */
const PACKAGES = '/compliance/uk-accounts/packages/:period';
const COMPUTATIONS = '/compliance/uk-ct/computations/:period';

const page = record({ after_revision: optional(digits()) });
/**
 * Revisions count from 1 here, and a missing one is passed on as undefined for `exportCase` to
 * settle.
 */
const copy = record({
  format: oneOf(...EXPORT_FORMATS),
  scope: oneOf(...EXPORT_SCOPES),
  revision: optional(digits({ min: 1 })),
});

const body = { body: evidenceBody };

/** The declared period that an address names. */
function periodOf(call: ReadCall & { readonly params: { readonly period: string } }): string {
  // The check sits here because `periodOf(call)` is an argument in the handlers: it is evaluated,
  // and may refuse, before the ledger function begins.
  needUK(call);
  // The address is checked with the same reader as an id in a body. Lower case makes two spellings
  // of one id name the same case.
  return readBody(id, call.params.period).toLowerCase();
}

/** What both kinds of case have. */
const casesAt = (path: typeof PACKAGES | typeof COMPUTATIONS, kind: PreparationKind): Route[] => [
  get(path, (call) => readCase(call, kind, periodOf(call))),
  get(`${path}/history`, { query: page }, (call) => caseHistory(call, kind, periodOf(call), call.query.after_revision)),
  get(`${path}/export`, { query: copy }, (call) => exportCase(call, kind, periodOf(call), call.query)),
  post(path, body, (call) => saveDraft(call, kind, periodOf(call), call.body)),
];

/**
 * A company's accounts move on through one route for transitions, whereas its tax has a route for
 * each of review, provision and settlement.
 */
export default defineRoutes(
  ...casesAt(PACKAGES, ACCOUNTS),
  post(`${PACKAGES}/transitions`, body, (call) => recordStage(call, ACCOUNTS, periodOf(call), call.body)),

  ...casesAt(COMPUTATIONS, CORPORATION_TAX),
  post(`${COMPUTATIONS}/review`, body, (call) => reviewTax(call, CORPORATION_TAX, periodOf(call), call.body)),
  post(`${COMPUTATIONS}/post-provision`, body, (call) => provideTax(call, CORPORATION_TAX, periodOf(call), call.body)),
  post(`${COMPUTATIONS}/settlements`, body, (call) => settleTax(call, CORPORATION_TAX, periodOf(call), call.body)),
);
