/*
 * Joins four sheets into one string, in a fixed order. Three are made here at load as frames with
 * ids, and the voice sheet is imported ready-made.
 */
import { voiceSheet } from '../commands/shell-qv-sheet.ts';
import { answers, button, count, mainButton, option, sheet, sub } from './parts.ts';

/** The sheets of the daily work. They belong to the frame, and nobody sees them before signing in. */
export const workSheets = () => [create, voiceSheet, connection, form].join('');

/**
 * Both containers start bare: buildActions in shell-build-actions.ts fills them by these ids and
 * also rewrites the title and the lead. Renaming an id here breaks it there.
 */
const create = sheet(
  'createSheet',
  { title: 'Create new', lead: sub('', 'createSub') },
  '<div class="entry-tiles" id="entryTiles"></div><div class="qgrid" id="qgrid"></div>',
);

const connection = sheet(
  'connSheet',
  { title: 'Connected to server', titleId: 'connH', lead: sub('', 'connP') },
  `${count('pendCount2', 'records pending upload', 'Queued while offline')}
  ${option('Auto-upload on reconnect', 'Push queued records when the network returns', { toggle: 'autoUp' })}
  ${answers(button('Go offline', 'id="toggleConn"'), mainButton('Upload now', 'id="pushNow2"'))}`,
);

const form = sheet(
  'formSheet',
  { title: '', titleId: 'formT', lead: sub('', 'formS') },
  `<div id="formBody"></div>
  <button type="button" class="btn btn--ghost form-cancel" data-close>Cancel</button>
  ${answers(mainButton('Save', 'id="formSave"'))}`,
);
