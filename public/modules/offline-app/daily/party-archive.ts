/*
 * Registers two actions of the daily pages: one opens the dialog that archives a single party, the
 * other the list of those already archived. Both check the text their button gives them, load the
 * dialogs on demand and pass on the same follow-up, which closes the sheets and fetches news.
 */
import { anyPlace, fromServer } from '../../../components/page.ts';
import type { PartyKind } from '../../../services/party-contract.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';

const ARCHIVED =
  '{name} is no longer offered in choices, and marked as archived in the list. Past documents and the statement keep it. Settle any balance first.';

/** Takes customers and suppliers out of use, and back. The server knows whether one still owes, so it decides. */
export function installPartyArchive(shell: Shell): object {
  const changed = () => {
    shell.closeSheets();
    return shell.takeNews();
  };
  // Button values are plain text. This check narrows them to a key that may be used to look into
  // `shell.D`.
  const isKind = (kind: string): kind is PartyKind => kind === 'customers' || kind === 'suppliers';

  Object.assign(shell.DAILY_ACTIONS_STATE, {
    async 'archive-party'(value) {
      const [kind = '', id] = value.split('/');
      const party = isKind(kind) ? shell.D[kind].find(({ uid }) => uid === id) : undefined;
      // The value looks like "customers/abc". Without the part after the slash, `id` is undefined
      // and could match a party that has no `uid` yet; testing `party.uid` stops that case too.
      if (!isKind(kind) || !party?.uid) return;
      const { archiveModal } = await import('../../parties/party-archive.ts');
      archiveModal(anyPlace(fromServer()), kind, { id: party.uid, name: party.n }, changed, ARCHIVED);
    },
    async 'archived-parties'(kind) {
      if (!isKind(kind)) return;
      const { archivedModal } = await import('../../parties/party-archive.ts');
      // A failure to open the list is told in a toast instead of leaving a rejected promise.
      await archivedModal(anyPlace(fromServer()), kind, changed).catch((error) => shell.toast(reasonOf(error)));
    },
  } satisfies DailyActions);
  return {};
}
