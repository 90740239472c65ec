/*
 * Draws the projects page: a head with two buttons, a place for offline changes and a paged list
 * of project cards. The permissions are awaited first because they decide whether the button for a
 * new project is off. Then the markup is written, and only after that are the list and the actions
 * attached to it. Creating a project, opening one and the offline changes all get the list's own
 * reload, so one register serves them all.
 */
import { actionButton, rowAction, serveActions } from '../components/actions.ts';
import { showOfflineChanges } from '../components/offline-changes.ts';
import { definePage } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { readPermissions } from '../components/permissions.ts';
import { recordCards } from '../components/record-cards.ts';
import { openRegister, type Register, readListPage, unavailable } from '../components/register.ts';
import { part } from '../core/part.ts';
import { inMarkup } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { createProject } from './projects/create-project.ts';
import { projectDetail } from './projects/project-detail.ts';
import { modeWord, type ProjectRow, rateOf, readProjects, stateBadge } from './projects/rows.ts';

/** Work for customers that is billed by its time or for one fee. */
export const projectsPage = definePage(async (page) => {
  const { root } = page;
  const may = await readPermissions(page);
  const head = pageHead({
    title: 'Projects',
    about: 'Tasks, approved time and separately reviewed billing. Connect to manage project work.',
    buttons:
      actionButton('new', 'New project', {
        icon: 'plus',
        isMain: true,
        isOff: !may('project.manage', 'service.view', 'customer.view'),
      }) + actionButton('refresh', 'Refresh', { icon: 'refresh' }),
  });
  // Has to come before the register is opened: the list section is looked up in this markup.
  root.innerHTML = html`${safeHtml(head)}<div data-offline></div><section data-list></section>`;

  // The open action names this constant inside its own initialiser. That works because the arrow
  // reads it only when a card is opened, after the assignment.
  const projects: Register = openRegister(page, part(root, '[data-list]'), {
    read: (number) => readListPage(page, '/projects', number, readProjects),
    draw: CARDS.draw,
    empty: () => ({ icon: 'receipt', title: 'No projects on this page.' }),
    failure: unavailable('receipt', 'Project data is unavailable.'),
    actions: { open: ({ id }) => projectDetail(page, id, may, projects.reload) },
  });
  serveActions(page, root, { new: () => createProject(page, projects.reload), refresh: projects.reload });
  showOfflineChanges(page, { project: 'new' }, projects.reload);
  await projects.load();
});

/**
 * Stands below its use. The page's callback reaches it only after an await, when the whole module
 * has been evaluated.
 */
const CARDS = recordCards<ProjectRow>((project) => ({
  title: project.title,
  lines: [
    [project.customer_name, stateBadge(project.status)],
    [inMarkup(modeWord(project.billing_mode)), rateOf(project)],
  ],
  buttons: rowAction('open', 'Open project', { hint: ['Open project: {name}', { name: project.title }] }),
}));
