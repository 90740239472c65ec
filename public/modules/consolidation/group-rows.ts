/*
 * Turns untyped answers about consolidation into typed records, or refuses them with a sentence
 * that fits what was asked for. Checks of single fields are put into tables, tables into record
 * readers and those into list readers, and the row types are derived from the readers, so that a
 * changed table changes its type too. Entities have to be read before a group, whose members get
 * their names from them, and a group before a report, which is read with the group at hand.
 */
import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import {
  type FieldTable,
  fieldsOf,
  isCurrencyCode,
  isIdentityText,
  isList,
  isOneOf,
  isText,
  listOf,
  must,
  recordOf,
  refuse,
} from '../../services/answers/answer-reading.ts';
import { type ConsolidationGroup, readConsolidationReport } from '../../services/consolidation-result.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { validators } from '../../services/response-validators.ts';

/**
 * Sent with a new group and demanded of each group that is read, so both directions hang on this
 * one value.
 */
export const POLICY = 'wholly_owned_same_currency';

const UNAVAILABLE = 'Consolidation data is unavailable.';
const NO_GROUPS = 'Consolidation groups are unavailable.';
const NO_CONFIGURATION = 'The saved group configuration is unavailable.';

const identity = must(isIdentityText, UNAVAILABLE);

/**
 * The sentence given is for a bad record; an answer that is no list at all is refused with
 * UNAVAILABLE.
 */
const rowsOf = <Table extends FieldTable>(table: Table, sentence = UNAVAILABLE) =>
  listOf(recordOf(table, sentence), UNAVAILABLE);

/** A business in which the person may read reports. */
export const readEntities = rowsOf({
  tenant_id: identity,
  name: identity,
  currency: must(isCurrencyCode, UNAVAILABLE),
});
export type Entity = ReturnType<typeof readEntities>[number];

const account = { code: identity, name: must(isText, UNAVAILABLE), type: identity };
const readAccounts = rowsOf(account);
/**
 * The accounts of a business need their id, since mappings point at it. Accounts in the chart of a
 * group are known by their code.
 */
const readOwnAccounts = rowsOf({ ...account, id: identity });
export type GroupAccount = ReturnType<typeof readAccounts>[number];

export const readChart = (answer: unknown, entity: Entity) => ({
  ...entity,
  accounts: readOwnAccounts(validators.requiredObject(answer, 'GET entity chart', ['accounts']).accounts),
});
export type EntityChart = ReturnType<typeof readChart>;

const group = {
  id: must(isDocumentId as (value: unknown) => value is string, NO_GROUPS),
  title: must(isText, NO_GROUPS),
  currency: must(isCurrencyCode, NO_GROUPS),
  policy: must(isOneOf(POLICY), NO_GROUPS),
};
export const readGroups = rowsOf(group, NO_GROUPS);

/**
 * Mappings are checked for being a list and no further; the view of a group shows how many there
 * are.
 */
const readMembers = rowsOf({ tenant_id: identity, mappings: must(isList, NO_CONFIGURATION) }, NO_CONFIGURATION);

/** A group with the names that its businesses have now. */
export function readGroup(answer: unknown, entities: readonly Entity[]) {
  const fields = fieldsOf(answer);
  // The lists are checked before the return below reads them. Since refuse does not return,
  // fields.chart and fields.members count as lists from here on.
  if (!isDocumentId(fields.id) || !isList(fields.members) || !isList(fields.chart)) refuse(NO_CONFIGURATION);
  // One member whose tenant_id is not among the entities refuses the whole group, so no group is
  // shown with a nameless business.
  return {
    ...recordOf({ ...group, ownership_basis: must(isText, NO_CONFIGURATION) }, NO_CONFIGURATION)(answer),
    chart: readAccounts(fields.chart),
    members: readMembers(fields.members).map((member) => ({
      ...member,
      name:
        entities.find(({ tenant_id }) => tenant_id === member.tenant_id)?.name ??
        refuse('Current source entity names are unavailable.'),
    })),
  };
}
export type Group = ReturnType<typeof readGroup>;

const day = must((value): value is string => isCalendarDay(value), UNAVAILABLE);

export const readPapers = rowsOf({ id: identity, from_date: day, to_date: day, reason: must(isText, UNAVAILABLE) });

const readDays = recordOf({ from: day, to: day }, UNAVAILABLE);

/** The figures of a group with their days. */
export const readReport = (answer: unknown, of: ConsolidationGroup) => ({
  ...readConsolidationReport(answer, of),
  ...readDays(answer),
  currency: of.currency,
});
/**
 * The currency is spread last and comes from the group, so it replaces one that the answer may
 * have brought.
 */
export type GroupReport = ReturnType<typeof readReport>;

/**
 * A saved paper wraps its report beside the paper record, while a preview is the bare report; both
 * end in readReport and have the same shape afterwards.
 */
export function readPaper(answer: unknown, of: Group) {
  const { paper, report } = validators.requiredObject(answer, 'GET working paper', ['paper', 'report']);
  const { reason } = recordOf({ reason: must(isText, UNAVAILABLE) }, UNAVAILABLE)(paper);
  return { reason, report: readReport(report, of) };
}
