/*
 * Takes a party out of the lists and brings it back, and counts either as done only when the
 * answer names the same id and the new state. archiveModal leaves the course of the save to its
 * dialog. restoreParty answers with a boolean instead, so that the list of archived parties and
 * the form for a new party can both use it. The list reads itself again after a confirmed return
 * and then calls `changed` for whoever opened it.
 */
import { rowAction, rowActions } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRecordView } from '../../components/record-view.ts';
import { inMarkup } from '../../core/phrases.ts';
import { isOffline } from '../../core/state.ts';
import { html } from '../../core.ts';
import { fieldsOf, refuse } from '../../services/answers/answer-reading.ts';
import type { PartyKind } from '../../services/party-contract.ts';
import { validators } from '../../services/response-validators.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { CFG, partyPath } from './party-kind.ts';

/** Takes a party out of lists and choices. Its documents keep it. */
export function archiveModal(
  place: Place,
  kind: PartyKind,
  { id, name }: Readonly<Record<'id' | 'name', string>>,
  changed: () => unknown,
  meaning = ARCHIVED,
): void {
  const { one, type } = CFG[kind];
  const dialog = place.dialog();
  openRecordDialog(dialog, {
    isNew: false,
    title: `Archive ${type}?`,
    fields: html`<p>${inMarkup([meaning, { name }])}</p><p>${inMarkup(IN_LIST_TWICE)}</p>`,
    submit: 'Archive',
    ends: { leave: 'Cancel' },
    // The dialog has no fields to read, so this step serves to stop the save while there is no
    // connection.
    bodyOf() {
      if (isOffline()) refuse('Connect to save this party.');
    },
    // That `del` came back isn't enough: unless the answer says exactly true for this id, the
    // refusal keeps the dialog from reporting success.
    async save() {
      const answer = fieldsOf(await dialog.del(partyPath(kind, id)));
      if (answer.id !== id || answer.archived !== true) refuse('Archive was not confirmed');
    },
    saved: `${one} archived`,
    changed,
  });
}

/**
 * The default for `meaning`. A caller's own text may use {name} as well, since archiveModal fills
 * it in either way.
 */
const ARCHIVED =
  '{name} will be hidden from lists and pickers. Past documents and the statement keep it. Settle any balance first.';
/** Money that never came would put right nothing. */
const IN_LIST_TWICE = 'If they are in your list twice, press “Edit” and write 0 for what was owed at the start.';

/**
 * Plain text throughout: a missing phone becomes empty here and is shown as a dash.
 */
interface Archived {
  readonly id: string;
  readonly name: string;
  readonly phone: string;
}

/** Those who were archived, each with the way back. */
export async function archivedModal(place: Place, kind: PartyKind, changed: () => unknown): Promise<void> {
  const dialog = place.dialog();
  // Serves the first drawing and the one after a restore. The path is given to the check as well,
  // as a label for the answer being checked.
  const read = async () => {
    const path = `/${kind}/archived`;
    const rows = validators.array(await dialog.get(path), `GET ${path}`).map(fieldsOf);
    return rows.map(
      ({ id, name, phone }): Archived => ({
        id: String(id),
        name: String(name),
        phone: String(phone ?? ''),
      }),
    );
  };
  // Read before the view is opened, so a failed request rejects here and no empty list is shown.
  let rows = await read();
  // Set when the view calls `draw(host)`. The inner `draw` writes into it and must not run
  // earlier.
  let body: HTMLElement;
  // Draws what `rows` holds at that moment, so restoring the last party turns the table into the
  // text for none.
  const draw = () => {
    if (rows.length > 0) archivedTable.draw(body, { rows });
    else body.innerHTML = html`<p class="muted">${inMarkup(CFG[kind].none)}</p>`;
  };
  openRecordView(dialog, {
    title: `Archived ${kind}`,
    draw(host) {
      body = host;
      draw();
    },
    actions: {
      async restore(id) {
        if (!(await restoreParty(dialog, kind, id))) return;
        // Reads the list again instead of dropping one row, which also shows what others have
        // changed. `changed` comes last, when this list is up to date.
        rows = await read();
        draw();
        await changed();
      },
    },
  });
}

const archivedTable = recordTable<Archived>('Archived', [
  { title: 'Name', cell: ({ name }) => name },
  { title: 'Phone', cell: ({ phone }) => phone || '—', isCode: true },
  { title: 'Actions', cell: () => rowActions(rowAction('restore', 'Restore')) },
]);

/** Brings an archived party back into lists and choices. Tells the person how it went. */
export async function restoreParty(
  { post, toast }: Pick<Place, 'post' | 'toast'>,
  kind: PartyKind,
  id: string,
): Promise<boolean> {
  // A failed request becomes a message and false, so callers need no catch and decide by the
  // boolean whether to go on.
  try {
    const answer = fieldsOf(await post(partyPath(kind, id, '/restore'), {}));
    const isRestored = answer.id === id && answer.archived === false;
    if (isRestored) toast(`${CFG[kind].one} restored`);
    return isRestored;
  } catch (error) {
    toast(reasonOf(error), 'err');
    return false;
  }
}
