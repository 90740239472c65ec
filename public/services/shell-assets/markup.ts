import { SKIP_BUTTON } from '../shell-accessibility/pages.ts';
import { accountSheets } from './account-sheets.ts';
import { counterPage } from './counter-page.ts';
import { dailyPages } from './daily-pages.ts';
import { figurePages } from './figures.ts';
import { accountDrawer, bottomBar, menu, topBar } from './frame.ts';
import { registers } from './registers.ts';
import { settingsPage } from './settings-page.ts';
import { signInScreen } from './sign-in.ts';
import { syncPage } from './sync-page.ts';
import { workSheets } from './work-sheets.ts';

/**
 * Every fixed screen of the shell. It starts locked: the sign-in screen and the sheets of the account stand outside the
 * application, which stays out of sight with all that belongs to it.
 */
export function shellMarkup(version = ''): string {
  const release = releaseLabel(version);
  const markup = `
    <div class="shell locked" id="dodevaVhell">
      ${signInScreen(release)}
      ${accountSheets()}
      <div class="app">
        ${SKIP_BUTTON}
        ${topBar()}
        <div class="body">
          <div class="scrim" id="scrim"></div>
          ${menu(release)}
          ${accountDrawer()}
          <main class="main" id="main">
            ${figurePages()}${registers()}${syncPage()}${settingsPage()}${counterPage()}${dailyPages()}
          </main>
        </div>
        ${bottomBar()}
        ${workSheets()}
        <div class="toast" id="toast" role="status"></div>
      </div>
    </div>`;
  return withoutLineBreaks(markup);
}

/** A letter and the version, as far as it can stand in markup. */
function releaseLabel(version: string) {
  return `v${version.replace(/[^A-Za-z0-9.+-]/g, '')}`;
}

/** They are there for who reads this code. Between two elements they would be blanks on the page. */
function withoutLineBreaks(markup: string) {
  return markup
    .replace(/>\s*\n\s*/g, '>')
    .replace(/\s*\n\s*</g, '<')
    .replace(/\s*\n\s*/g, ' ');
}
