/*
 * Prepares drafts for adding, changing and archiving customers and suppliers. Both kinds share the
 * same two builders, with the type choosing the endpoint and the `kind` of the draft. Adding
 * requires a name that is not taken, while the other actions first have to find the party.
 */
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { findDuplicates, type PartyType, readParty, tellProfile } from '../parties.ts';
import type { Preparer } from './preparation.ts';
import { findParty } from './records.ts';

/** Customers and suppliers who are new, change or go. */
export const PARTIES = {
  'customer.create': added('customer'),
  'supplier.create': added('supplier'),
  'customer.update': known('customer', 'update'),
  'supplier.update': known('supplier', 'update'),
  'customer.archive': known('customer', 'archive'),
  'supplier.archive': known('supplier', 'archive'),
} satisfies Partial<Record<Operation, Preparer>>;

function added(type: PartyType): Preparer {
  return {
    request: () => ['POST', `/${type}s`],
    prepare(preparation) {
      const { party_name, contacts } = preparation.command;
      // A name of spaces alone counts as none.
      const name = party_name?.trim();
      if (!name) return preparation.need('Say the name.');
      if (findDuplicates(preparation.call, type, { name }).matches.length > 0) {
        return preparation.need(
          'There is somebody of this name already. Write what tells them apart, such as the place.',
        );
      }
      return {
        draft: {
          kind: `${type}s`,
          action: 'create',
          name,
          ...(contacts?.phone && { contacts: { phone: contacts.phone } }),
        },
      };
    },
  };
}

function known(type: PartyType, action: 'update' | 'archive'): Preparer {
  return {
    request: () => [action === 'update' ? 'PUT' : 'DELETE', `/${type}s/-`],
    prepare(preparation) {
      const party = findParty(preparation, type);
      if (!party) return undefined;
      // The revision read here goes into the draft as the expected one, so the draft says which
      // state of the party it was made from.
      const { revision } = tellProfile(preparation.call, readParty(preparation.call, party.id, type));
      const { phone } = preparation.command.contacts ?? {};
      const known = { kind: `${type}s`, action, id: party.id, name: party.name, expected_revision: revision } as const;
      // A phone number matters for an update only; archiving ignores it. An update without one has
      // no `changes` at all.
      return { draft: { ...known, ...(phone && action === 'update' && { changes: { phone } }) } };
    },
  };
}
