/*
 * Lists the recorded revisions of a company in the work area and draws each with the same readout
 * that shows current declarations. The paging is left to listHistory, which gets the address of a
 * page and the function that draws a row. Each revision is drawn from the profile in its own row,
 * so later changes do not alter how it looks.
 */
import { element } from '../../core/element.ts';
import type { Fields } from '../answers/answer-reading.ts';
import { drawReadout, readable, type UKFoundationReadout } from './company-readout.ts';
import { listHistory } from './recorded-history.ts';
import type { UKFrame } from './workspace-frame.ts';

/** Every declaration of a company, from the first on, as it stood then. */
export async function drawCompanyHistory(frame: UKFrame, path: string): Promise<void> {
  const loading = frame.note(frame.work, 'Loading immutable UK history…');
  const page = element('section', {}, element('h4', {}, 'Immutable UK change history'));
  frame.work.append(page);
  try {
    // Without a revision to continue from, the address has no query; after revision 40 it ends in
    // "?after_revision=40".
    await listHistory(frame, page, {
      path: (after) => `${path}/history${after ? `?after_revision=${after}` : ''}`,
      row: (parent, row) => drawRevision(frame, parent, row),
      empty: 'No UK change is recorded yet.',
      more: 'Load later history',
      failed: 'History is unavailable.',
    });
  } finally {
    // Runs on failure too, so the loading note never stays behind; an error still reaches the
    // caller.
    loading.remove();
  }
}

function drawRevision(frame: UKFrame, parent: HTMLElement, row: Fields): void {
  const { revision, section, effective_from, reason, entered_by, entered_at, profile } = row;
  const known = profile as UKFoundationReadout['profile'];
  // Looked up among the periods of this revision's own profile. Where no id matches, the readout
  // gets null and says "Not declared".
  const period = known.reporting.periods.find(({ id }) => id === known.reporting.current_period_id);
  const readout = element('div', {});
  drawReadout(readout, {
    configured: true,
    revision: Number(revision),
    profile: known,
    readiness: {
      accounts_period: period ?? null,
      missing_prerequisites: [],
      warnings: ['Historical declared evidence. It is not the latest version or a statutory approval.'],
    },
  });
  frame.entry(
    parent,
    `Revision ${revision} · ${readable(section)} · ${effective_from}`,
    element('p', {}, String(reason)),
    element('p', { class: 'muted' }, `Recorded by ${entered_by} at ${londonTime(entered_at)}`),
    readout,
  );
}

/**
 * The zone is fixed, so readers elsewhere see the same time: 12:00 UTC in July reads 13:00.
 */
const londonTime = (moment: unknown): string =>
  new Date(String(moment)).toLocaleString('en-GB', {
    dateStyle: 'medium',
    timeStyle: 'short',
    timeZone: 'Europe/London',
  });
