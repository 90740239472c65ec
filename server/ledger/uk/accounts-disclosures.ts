/*
 * Checks the notes of a draft against the topics of a catalogue, and turns notes into text.
 * checkDisclosures walks the catalogue, so a disclosure on a topic outside it goes unmentioned,
 * while notesOf walks the disclosures as given and validates nothing. What the ledger holds comes
 * in only through the isHeld callback. The shape of a note's data is told by the keys it carries.
 */
import type { AccountsDraft, Disclosure } from '../../../public/shared/uk/accounts-data.ts';
import { pounds } from './accounts-books.ts';
import { type Catalogue, predicateOf, type Topic } from './accounts-catalogue.ts';

/** What is missing of the notes, or contradicts itself, in sentences. */
export function checkDisclosures(
  { topics }: Catalogue,
  { disclosures, facts }: Pick<AccountsDraft, 'disclosures' | 'facts'>,
  /** Whether the ledger has something that this note is about. */
  isHeld: (topic: Topic) => boolean,
): string[] {
  // Each topic yields at most one sentence, because the first check that fails returns.
  return topics.flatMap((one) => {
    const { topic } = one;
    const given = disclosures.find((disclosure) => disclosure.topic === topic);
    const predicate = predicateOf(one);
    // A fact that is absent or null means not assessed, which differs from false: false is an
    // answer and goes on to the checks below.
    const applies = predicate === undefined ? true : (facts[predicate] ?? null);
    if (applies === null) return [`whether ${topic} applies is not assessed`];
    if (!given || given.state === 'unknown') return [`disclosure of ${topic} is not provided`];
    if (!applies && isHeld(one)) return [`${topic} is said not to apply and the ledger holds some`];
    // Equal in two cases: the topic applies but is marked not_applicable, or it doesn't apply but
    // has another state, such as nil.
    if (applies === (given.state === 'not_applicable')) {
      return [`disclosure of ${topic} contradicts whether it applies`];
    }
    if (given.state === 'nil' && !predicate) return [`disclosure of ${topic} cannot be nil`];
    // Only populated notes need data; nil and not_applicable need a reason that isn't blank.
    if (given.state !== 'populated') return given.reason?.trim() ? [] : [`disclosure of ${topic} has no reason`];
    return isEmpty(given.data) ? [`disclosure of ${topic} says nothing`] : [];
  });
}

const isEmpty = (data: Disclosure['data']): boolean => {
  if (!data) return true;
  if ('narrative' in data) return data.narrative.trim() === '' && data.amounts.length === 0;
  // Data without a narrative or advances, such as an employee average of 0, counts as said.
  return 'advances' in data && data.advances.length + data.guarantees.length === 0;
};

/** The notes as they are read: what was provided, and what was reviewed as nil. */
export const notesOf = (disclosures: readonly Disclosure[]) =>
  disclosures.flatMap(({ topic, state, data, reason }) => {
    // A topic marked not_applicable gets no text at all.
    if (state === 'nil') return [{ topic, text: `Nil. ${reason ?? ''}`.trim() }];
    return state === 'populated' && data ? [{ topic, text: textOf(data) }] : [];
  });

function textOf(data: NonNullable<Disclosure['data']>): string {
  // Amounts arrive as strings of whole pence: '12345' becomes GBP 123.45.
  const money = (minor: string) => pounds(BigInt(minor));
  if ('average_employees' in data) return `Average number of employees: ${data.average_employees}.`;
  if ('business_purpose' in data) return `${data.nature}\nBusiness purpose: ${data.business_purpose}`;
  if ('total_minor' in data) {
    const parts = [
      `Total: ${money(data.total_minor)}`,
      `of which pensions ${money(data.pension_minor)}`,
      `group undertakings ${money(data.group_minor)}`,
      `participating interests ${money(data.participating_interests_minor)}`,
    ];
    // An empty security text is dropped, so no blank line trails.
    return [`${parts.join(', ')}.`, data.security].filter(Boolean).join('\n');
  }
  if ('advances' in data) {
    return [
      ...data.advances.map((one) =>
        [
          `${one.director_reference}: advance of ${money(one.amount_minor)} at ${one.interest_rate}%`,
          `repaid ${money(one.repaid_minor)}, written off ${money(one.written_off_minor)}`,
          `waived ${money(one.waived_minor)}. ${one.conditions}`,
        ].join(', '),
      ),
      ...data.guarantees.map((one) =>
        [
          `${one.director_reference}: guarantee of at most ${money(one.maximum_liability_minor)}`,
          `paid ${money(one.paid_minor)}, incurred ${money(one.liability_incurred_minor)}. ${one.terms}`,
        ].join(', '),
      ),
    ].join('\n');
  }
  const amounts = data.amounts.map(({ caption, amount_minor }) => `${caption}: ${money(amount_minor)}`);
  return [data.narrative, ...amounts].filter(Boolean).join('\n');
}
