import { digits, Misfit, optional, record, text } from '../http/read.ts';
import { defineRoutes, get, type Reader } from '../http/route.ts';
import { evidenceHistory, needUK, tellEvidence, ukEvidenceMigration } from '../ledger/uk/evidence.ts';

/** What a business in the United Kingdom keeps about its VAT. Nothing is filed from here. */

export const migrations = [ukEvidenceMigration];

/** The streams of this workspace; the others tell theirs in their own way. */
const vatStream: Reader<string> = (value) => {
  const stream = text(200)(value).trim();
  if (!/^(profile$|source:|review:)/.test(stream))
    throw new Misfit('must be "profile", or begin with "source:" or "review:"');
  return stream;
};

const page = record({ stream: vatStream, after_revision: optional(digits()) });

export default defineRoutes(
  get('/compliance/uk-vat/history', { query: page }, (call) => {
    needUK(call);
    return tellEvidence(evidenceHistory(call, call.query.stream, call.query.after_revision));
  }),
);
