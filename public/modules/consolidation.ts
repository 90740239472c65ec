/*
 * Builds the screen that lists consolidation groups and opens one of them in a dialog with its
 * saved working papers. Permissions and the list of entities are read first, because both decide
 * what the head of the page offers; the register then loads the groups page by page and turns rows
 * into cards. Opening a group reads it again by its id, and from that dialog a saved paper can be
 * shown or a new one begun. The reload of the register is handed down as a callback, so that a
 * paper kept several dialogs deeper can refresh the list.
 */
import { actionButton, rowAction, serveActions } from '../components/actions.ts';
import { definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { type Permits, readPermissions } from '../components/permissions.ts';
import { recordCards } from '../components/record-cards.ts';
import { factList, openRecordView } from '../components/record-view.ts';
import { openRegister, type Register, readListPage, unavailable } from '../components/register.ts';
import { element } from '../core/element.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, say } from '../core/phrases.ts';
import { html, isOffline, safeHtml } from '../core.ts';
import { readEntities, readGroup, readGroups, readPaper, readPapers } from './consolidation/group-rows.ts';
import { chooseEntities, LEAST } from './consolidation/new-group.ts';
import { drawReport } from './consolidation/report-view.ts';
import { reportEditor } from './consolidation/working-paper.ts';

/** Businesses whose books are added up, and what was made of them. Nothing here posts to any of them. */
export const consolidationPage = definePage(async (page) => {
  const { root } = page;
  // Both reads run at once. A failed request for the entities becomes undefined and the page still
  // opens; an answer that readEntities refuses does reject, since the second argument of then
  // covers the request alone.
  const [held, entities] = await Promise.all([
    readPermissions(page),
    page.get('/consolidation/entities').then(readEntities, () => undefined),
  ]);
  // With one entity this is true. When the entities could not be read it is false, so that a
  // failed request is not shown as the lack of a second business.
  const isAlone = entities !== undefined && entities.length < LEAST;
  // Without a connection everything can be read, and nothing written.
  const may: Permits = isOffline() ? () => false : held;
  root.innerHTML = pageHead({
    title: 'Entity consolidation',
    about: 'The books of several businesses, added up',
    buttons:
      actionButton('new', 'New consolidation group', {
        icon: 'plus',
        isMain: true,
        isOff: isAlone || !may('settings.manage'),
      }) + actionButton('refresh', 'Refresh', { icon: 'refresh' }),
  });
  const host = element('section', {});
  root.append(host);
  // The open action takes groups.reload when a card is pressed, by which time the constant has
  // been assigned.
  const groups: Register = openRegister(page, host, {
    read: (number) => readListPage(page, '/consolidation/groups', number, readGroups),
    draw: groupCards.draw,
    empty: () => ({
      icon: 'receipt',
      title: isAlone ? 'This needs a second business' : 'No consolidation groups on this page.',
      hint: isAlone ? ALONE : '',
    }),
    failure: unavailable('receipt', 'Consolidation groups are unavailable.'),
    actions: { open: ({ id }) => groupDetail(page, id, may, groups.reload) },
  });
  serveActions(page, root, { new: () => chooseEntities(page, groups.load), refresh: groups.reload });
  await groups.load();
}, fromServer);

const ALONE =
  'The books of several businesses are added up here, and you may read the reports of only one. The owner of the other one adds you under Users & Roles there.';

/**
 * A fixed label will do here, because the readers of groups accept no policy other than POLICY.
 */
const POLICY_NAME = 'Wholly owned, same currency';

const groupCards = recordCards<ReturnType<typeof readGroups>[number]>(({ title, currency }) => ({
  title,
  lines: [[currency, inMarkup(POLICY_NAME)]],
  buttons: rowAction('open', 'Open consolidation group', {
    hint: ['Open consolidation group: {name}', { name: title }],
  }),
}));

/** A group as it was made, and what was reviewed with it. */
async function groupDetail(page: Page, id: string, may: Permits, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  // Unlike on the page itself, a failed read of the entities stops the opening here: readGroup
  // takes the names of the members from that list.
  const [answer, entities] = await Promise.all([
    dialog.get(`/consolidation/groups/${encodeURIComponent(id)}`),
    dialog.get('/consolidation/entities'),
  ]);
  const group = readGroup(answer, readEntities(entities));
  const path = `/consolidation/groups/${encodeURIComponent(id)}/papers`;
  const { closing } = openRecordView(dialog, {
    title: ['{name}', { name: group.title }],
    draw(body) {
      const members = group.members.map(
        ({ name, mappings }) => [name, `${say('Reviewed mappings')}: ${mappings.length}`] as const,
      );
      body.innerHTML = html`<p>${ownText(group.currency)} · ${inMarkup(POLICY_NAME)}</p>
        <p>${ownText(group.ownership_basis)}</p>
        ${safeHtml(factList(members))}
        <h3>${inMarkup('Saved working papers')}</h3>
        <div data-papers></div>`;
      // This register belongs to the dialog and not to the page, so its requests go through the
      // dialog as well.
      const papers = openRegister(dialog, part(body, '[data-papers]'), {
        read: (number) => readListPage(dialog, path, number, readPapers),
        draw: paperCards.draw,
        empty: () => ({ icon: 'receipt', title: 'No reviewed working papers on this page.' }),
        failure: unavailable('receipt', 'Consolidation data is unavailable.'),
        actions: {
          async open({ id: paperId }) {
            // The paper gets a dialog of its own, and is read before the view is opened, so a
            // refused answer opens no view. The id is renamed to paperId because id already stands
            // for the group.
            const next = page.dialog();
            const paper = readPaper(await next.get(`${path}/${encodeURIComponent(paperId)}`), group);
            openRecordView(next, {
              title: 'Reviewed consolidation paper',
              draw(host) {
                host.innerHTML = html`<p>${ownText(paper.reason)}</p>`;
                drawReport(host, paper.report);
              },
            });
          },
        },
      });
      // Drawing does not wait for the papers; the facts of the group are on the screen while the
      // list loads.
      void papers.load();
    },
    buttons: actionButton('paper', 'New working paper', { icon: 'plus', isMain: true, isOff: isOffline() }),
    actions: {
      // Without the permission a report can still be previewed: mayKeep decides only about saving
      // it.
      paper: () => reportEditor(page, group, { mayKeep: may('account.manage'), kept: closing(changed) }),
    },
  });
}

const paperCards = recordCards<ReturnType<typeof readPapers>[number]>(({ from_date, to_date, reason }) => ({
  title: `${from_date} – ${to_date}`,
  lines: [[reason]],
  buttons: rowAction('open', 'Open reviewed paper'),
}));
