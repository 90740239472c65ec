/*
 * Runs the dialog in which a compliance case is started or moved to its next stage, and posts that
 * stage to the server. The form that matches the chosen kind decides which stages and fields are
 * drawn. `record` freezes them into an intent and posts it under the intent's own id, so a retry
 * sends the same thing again. The functions inside `openCase` share `version`, `intent` and
 * `isSaving`, and any change to the draft has to call `drop`, or the old intent would go out. An
 * existing case also gets actions to compare versions, view its history and, for a request for
 * access to contact details, prepare an export.
 */
import { element } from '../../core/element.ts';
import { tell } from '../../core/phrases.ts';
import { confirm } from '../../core/questions.ts';
import { ApiError } from '../../shared/api-error.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { postOnceToServer } from '../api.ts';
import { type ComplianceCaseVersion, type ComplianceWorkflowForm, readLatest, textOf } from './case-answers.ts';
import { type CaseFields, choiceOf, drawFields, optionsOf, partyName } from './case-fields.ts';
import {
  labelled,
  openDialog,
  openPreview,
  readable,
  type Workspace,
  type WorkspaceDialog,
} from './workspace-dialog.ts';

/** What a case is started with from something that was just read. */
export interface CasePreset {
  readonly kind: string;
  readonly data: Readonly<Record<string, unknown>>;
}

/** A stage as it is sent. It is made once, and goes out again unchanged until somebody changes a field. */
interface CaseStageIntent {
  readonly id: string;
  readonly case_id: string;
  readonly kind: string;
  /**
   * The revision on which this stage builds, or 0 for a case that doesn't exist yet.
   */
  readonly expected_revision: number;
  readonly state: string;
  readonly data: Readonly<Record<string, unknown>>;
}

export interface CaseOptions {
  readonly forms: readonly ComplianceWorkflowForm[];
  readonly row?: ComplianceCaseVersion;
  readonly preset?: CasePreset;
  recorded(): unknown;
}

const CLOSED = 'This case is closed. Its history is retained; start a separate case for a new request.';

/** Opens a case for its next stage, or a new one. */
export function openCase(workspace: Workspace, { forms, row, preset, recorded }: CaseOptions): void {
  const { random } = workspace.platform;
  const dialog = openDialog(workspace, row ? 'Review compliance record' : 'Start a compliance workflow', {
    // A function and not a value, since `isSaving` is declared further down. Reading it while
    // `openDialog` is still running would throw.
    isBusy: () => isSaving,
  });
  const { status } = dialog;
  // Starts as the given row but moves on to the latest version after a comparison. Code that needs
  // the current revision has to read this and not `row`.
  let version = row;
  let intent: CaseStageIntent | undefined;
  let isSaving = false;
  let fields: CaseFields | undefined;
  let stages: HTMLSelectElement | undefined;

  // Forgets the prepared intent, so that the next attempt builds a new one with a new id. While
  // saving it is kept, because it is on its way and a retry must match it.
  const drop = () => {
    if (!isSaving) intent = undefined;
  };
  const kinds = labelled(workspace, dialog.fields, 'Workflow', choiceOf(forms.map(({ kind, label }) => [kind, label])));
  const area = element('div', { class: 'compliance-fields' });
  dialog.fields.append(area);
  const form = () => forms.find(({ kind }) => kind === kinds.value);
  // A new case can only enter its initial state. An existing one gets the successors of its
  // current state; the list is empty when the case is closed or its state isn't in the form.
  const nextStages = (): readonly string[] => {
    const known = form();
    if (!version || !known) return known ? [known.initial_state] : [];
    return known.states.find(({ state }) => state === version?.state)?.next ?? [];
  };

  function offerStages(): void {
    const next = nextStages();
    stages?.replaceChildren(...optionsOf(next.map((state) => [state, readable(state)])));
    // `save` is declared below, so this function mustn't run before that line.
    save.disabled = next.length === 0;
  }

  function draw(): void {
    drop();
    area.replaceChildren();
    const known = form();
    if (!known) {
      fields = stages = undefined;
      save.disabled = true;
      tell(status, 'This workflow is unavailable. Refresh the workspace.');
      return;
    }
    stages = labelled(workspace, area, 'Next recorded stage', element('select', {}));
    offerStages();
    // The recorded payload goes before a preset, and a preset counts only for its own kind.
    // Whoever switches to another workflow starts with empty fields.
    const data = version?.payload ?? (preset?.kind === known.kind ? preset.data : {});
    fields = drawFields({ workspace, dialog, area, isCase: row !== undefined, changed: drop }, known.fields, data);
  }

  const save = dialog.act('Record stage', record, 'btn--primary');
  kinds.value = row?.kind ?? preset?.kind ?? forms[0]?.kind ?? '';
  kinds.disabled = row !== undefined;
  kinds.addEventListener('change', draw);
  // Typing in any field bubbles up to here and drops the intent, so an edited draft isn't sent
  // under the id of the old one.
  dialog.fields.addEventListener('input', drop);
  tell(
    status,
    row && nextStages().length === 0
      ? CLOSED
      : 'Record actual facts and references. Files are hashed locally and never uploaded. Privacy exports cover the stored party profile only; notifications and tax returns are not sent.',
  );
  // Drawn last, when `save` exists and the kind is chosen. Its message about an unavailable
  // workflow then replaces the general one above.
  draw();

  /** Null where nothing can be recorded. */
  function intentOf(): CaseStageIntent | null {
    if (!stages?.value || !fields) return null;
    // A new case gets its case id here as well. Because the intent is kept after a failure, a
    // retry names the same case and doesn't start a second one.
    return {
      id: random.uuid(),
      case_id: version?.case_id ?? random.uuid(),
      kind: kinds.value,
      expected_revision: version?.revision ?? 0,
      state: stages.value,
      data: fields.read(),
    };
  }

  async function record(): Promise<void> {
    if (isSaving) return;
    // The intent of a failed attempt goes before a new one. The server may have recorded it
    // although the answer was lost, and the same id lets the two be recognised as one.
    const sent = intent ?? intentOf();
    if (!sent) return;
    intent = sent;
    isSaving = true;
    // What is typed now wouldn't be part of what goes out.
    dialog.fields.disabled = true;
    try {
      const isErasure = erases(sent);
      // Declining leaves through `finally`, which unlocks the form. Nothing has been sent by then.
      if (isErasure && !(await isSure(String(sent.data.party_id)))) return;
      // The question takes time, and the dialog may have been closed meanwhile. In that case
      // nothing is sent.
      if (!dialog.current()) return;
      const path = isErasure
        ? `/compliance/cases/${encodeURIComponent(sent.case_id)}/erase-contact`
        : '/compliance/cases';
      await postOnceToServer(path, sent, sent.id, { signal: dialog.signal });
      if (!dialog.current()) return;
      globalThis.ZarlenDismissal?.markClean(dialog.el);
      dialog.close();
      await recorded();
    } catch (error) {
      if (dialog.current()) tell(status, meaningOf(error), reasonOf(error));
    } finally {
      // Runs after success, refusal and failure alike. Without it the form would stay locked, and
      // `drop` would go on keeping the old intent.
      isSaving = false;
      dialog.fields.disabled = false;
    }
  }

  /** The name comes from the server, by the very id whose details go. */
  async function isSure(partyId: string): Promise<boolean> {
    const name = await partyName(dialog, partyId);
    return confirm({
      title: 'Erase contact details?',
      message: [
        '{name}: Open balances and legal holds will be checked. Issued names and tax evidence remain.',
        { name },
      ],
      confirmText: 'Erase contact details',
    });
  }

  if (!row) return;
  const path = `/compliance/cases/${encodeURIComponent(row.case_id)}`;

  dialog.act('Compare latest version', async () => {
    const answer = await dialog.get(path);
    const latest = readLatest(answer);
    // Adopts the latest version without drawing the fields anew, so the edits stay. If the draft
    // began at revision 3 and the server is at 5, the next intent expects 5. The stages are
    // offered again, since the state may have changed too.
    const keep = () => {
      if (!dialog.current()) return;
      version = latest;
      drop();
      offerStages();
      const isClosed = nextStages().length === 0;
      tell(
        status,
        isClosed ? CLOSED : 'Latest version selected after review. Your fields are retained; choose the next stage.',
      );
    };
    openPreview(workspace, {
      title: 'Latest case version',
      kind: 'case-comparison',
      value: fieldsOf(answer).latest,
      uses: [{ label: 'Keep edits using latest version', run: keep, closes: true }],
    });
  });

  dialog.act('View history', () => showHistory(dialog, 0));
  // Shows one page of the history after the given revision. A numeric `next_revision` gives the
  // preview a way on to the next page, requested through that preview and not through the first
  // dialog; without the number there is none.
  async function showHistory(from: WorkspaceDialog, after: number): Promise<void> {
    const value = await from.get(`${path}?after_revision=${after}`);
    const next = fieldsOf(value).next_revision;
    openPreview(workspace, {
      title: 'Operating case history',
      kind: 'case-history',
      value,
      next: typeof next === 'number' && ((preview) => showHistory(preview, next)),
    });
  }

  // Leaves early for other cases, so an action meant for all of them has to be added above this
  // line.
  if (row.kind !== 'privacy_request' || row.payload.request_type !== 'access_contact') return;
  dialog.act('Prepare profile export', async () => {
    const value = await dialog.get(`${path}/export`);
    // Read before the preview opens, so an answer without a digest fails here and can't be offered
    // for use.
    const digest = textOf(value, 'export_digest');
    const take = () => {
      if (!dialog.current()) return;
      fields?.fill('export_digest', digest);
      // The digest changes the draft, so an intent made before it must not be sent again.
      drop();
      tell(
        status,
        'Export digest selected. Deliver the file separately and record the actual delivery reference before marking fulfilment.',
      );
    };
    openPreview(workspace, {
      title: 'Scoped party profile export',
      kind: 'party-profile',
      value,
      uses: [{ label: 'Use export digest in this draft', run: take, closes: true }],
    });
  });
}

/**
 * All three must hold. An erasure request at an earlier stage goes through the ordinary path and
 * needs no confirmation.
 */
const erases = ({ kind, state, data }: CaseStageIntent): boolean =>
  kind === 'privacy_request' && state === 'fulfilled' && data.request_type === 'erase_contact';

const REFUSED: readonly unknown[] = [400, 422, 'COMPLIANCE_IDENTITY', 'COMPLIANCE_POLICY_OVERLAP'];

/** What a failure means for the person who fills in the form; the server's own words follow. */
function meaningOf(error: unknown): string {
  // An error of another kind has neither code nor status and falls through to the last sentence.
  // There it is open whether the server recorded the stage, so the advice is to retry with the
  // same intent.
  const { code, status } = error instanceof ApiError ? error : {};
  if (code === 'COMPLIANCE_STALE') {
    return 'The record changed. Your fields are retained. Compare the latest version before choosing a new stage.';
  }
  if (code === 'STEP_UP_REQUIRED' || code === 'STEP_UP_CANCELLED') {
    return 'Confirm your identity using the app sign-in controls, then retry this same draft.';
  }
  // Tested after the particular codes, because a stale version or a missing sign-in step that came
  // with status 400 or 422 would otherwise be told as a plain refusal.
  if (REFUSED.includes(status) || REFUSED.includes(code)) return 'The stage was refused. Your fields are retained.';
  return 'The stage was not confirmed. Your fields are retained; retry with the same intent.';
}
