/*
 * Reads and changes the profile of a UK company and pages through its history. The handlers call
 * `needUK` first, and both ways of writing share one reader and end in `changeCompany`.
 */
import { digits, optional, record } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, get, post, put } from '../http/route.ts';
import {
  changeCompany,
  companyChange,
  companyHistory,
  readCompanyProfile,
  taxReferenceMigration,
} from '../ledger/uk/company.ts';
import { needUK } from '../ledger/uk/evidence.ts';

/** What a company in the United Kingdom declares of itself, with its sources. Nothing is filed from here. */

export const migrations = [taxReferenceMigration];

export default defineRoutes(
  get('/compliance/uk-company', (call) => {
    needUK(call);
    return readCompanyProfile(call);
  }),
  get('/compliance/uk-company/history', { query: record({ after_revision: optional(digits()) }) }, (call) => {
    needUK(call);
    return companyHistory(call, call.query.after_revision);
  }),

  post('/compliance/uk-company', { body: companyChange }, (call) => {
    needUK(call);
    // Only the first declaration by POST asks for `enable`; a PUT with the same body goes straight
    // to `changeCompany`.
    if (!call.body.enable) refuse(422, 'UK_PROFILE_ENABLE', 'The UK company profile has to be enabled explicitly.');
    return changeCompany(call, call.body);
  }),
  put('/compliance/uk-company', { body: companyChange }, (call) => {
    needUK(call);
    return changeCompany(call, call.body);
  }),
);
