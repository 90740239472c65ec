/*
 * Gives the page on which people see what waits for upload, switch the connection and look after
 * the copy on this device. The page function joins three blocks, two of which are made once at
 * load and stand further down. What is written here is only the first state: counts and standings
 * carry ids under which scripts can put the current words. The list of kept records starts hidden.
 */
import { BACKUP_LIMITS } from '../../shared/backup-limits.ts';
import { icons } from './icons.ts';
import { alternatives, answers, block, button, count, lines, mainButton, option, page } from './parts.ts';

/** What is on its way to the server, how the book lies on this device, and who may open it. */
export const syncPage = () =>
  page(
    'sync',
    { title: 'Sync & Backup', subtitle: 'Offline records, server upload, import & restore' },
    '<section id="keptList" class="note warn" hidden></section>',
    block(
      'Connection',
      '',
      `${alternatives('conn', 'Connection', [
        ['cOn', 'online', 'Online', 'Live server'],
        ['cOff', 'offline', 'Offline', 'Local only'],
      ])}
      <p class="hint" id="connNow"></p>`,
    ),
    block('Pending Upload', 'Records created offline that have not reached the server.', pendingUpload),
    block('Data', 'Take a copy out, bring a copy in, or roll back.', data),
  );

/**
 * The connection sheet in work-sheets.ts offers the same count, upload button and autoUp toggle.
 * Its ids end in 2, as in pendCount2 and pushNow2, because an id may occur only once on a page;
 * the toggle name is shared, so both switches stand for one setting.
 */
const pendingUpload = `
  ${count('pendCount', 'records waiting', 'nothing waiting', 'pendBreak')}
  ${option('Auto-upload when back online', 'As soon as there is a connection, it is uploaded by itself', {
    toggle: 'autoUp',
    icon: icons.upload,
  })}
  ${option('Get the news when back online', 'What others entered comes to this device by itself', {
    toggle: 'autoPull',
    icon: icons.download,
  })}
  ${mainButton('Upload now', 'id="pushNow"')}
  ${button('Sync Conflicts', 'data-go="conflicts"')}`;

/** How something stands, in words that are kept current. */
const standing = (title: string, statusId: string, status: string, icon = '') =>
  `<div class="standing" data-i18n-auto>${icon}${lines(title, status, { line: statusId })}</div>`;

/**
 * Most standings are followed by the button that changes what they report, so the pairs should
 * move together. Their words are placeholders until a check has run. The buttons lockNow and
 * keptDl start under the hide class, and the file input is hidden too, which leaves impAll as the
 * visible way to an import.
 */
const data = `
  ${standing('Offline storage', 'storeStat', 'Checking…', icons.archive)}
  ${button('Keep my books on this device', 'id="storeAsk"')}
  ${standing('Book lock', 'lockStat', 'Checking…')}
  ${button('Set a PIN for this device', 'id="lockSet"')}
  <button type="button" class="btn hide" id="lockNow">Lock the books now</button>
  ${standing('Password', 'passStat', 'Your own, for signing in on any device')}
  ${button('Change Password', 'id="passChange"')}
  ${standing('Recovery codes', 'codesStat', 'Sign in to check')}
  ${button('Issue new recovery codes', 'id="codesNew"')}
  ${standing('Two-step sign-in', 'mfaStat', 'Sign in to check')}
  ${button('Turn on two-step sign-in', 'id="mfaToggle"')}
  ${standing('Signed in on other devices', 'sessStat', 'Sign in to check')}
  ${button('Sign out everywhere else', 'id="sessEnd"')}
  ${answers(button('Export data', 'id="expAll"'), button('Import data', 'id="impAll"'))}
  <p class="hint">${BACKUP_LIMITS}</p>
  <input type="file" id="impFile" accept="application/json,.json" hidden>
  <button type="button" class="btn hide" id="keptDl">Download records kept from a rebuild</button>
  <p class="hint" id="keptStat" role="status" aria-live="polite"></p>
  ${standing('Bring back a backup', 'lastSnap', 'Choose a backup file to check before restoring')}
  <div id="backupReview" aria-live="polite"></div>
  ${standing('Cloud backups', 'cloudBackupStatus', 'Sign in to check stored backups')}
  ${answers(button('Check backups', 'id="backupRefresh"'), button('Save cloud backup', 'id="backupCreate"'))}`;
