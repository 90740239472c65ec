// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { callableRoute } from '../../public/modules/page-routes.ts';

const goElsewhere = () => history.replaceState(null, '', '#/other');

test.each<[string, string, (page: HTMLElement) => unknown, boolean]>([
  ['in the shell', 'is still wanted', () => {}, true],
  ['in the shell', 'was left for another page', (page) => page.classList.remove('on'), false],
  ['in the shell', 'was taken off the document', (page) => page.remove(), false],
  // Somebody has tapped its entry in the menu once more.
  ['in the shell', 'has another address by now', goElsewhere, true],
  ['for staff', 'has another address by now', goElsewhere, false],
])('a screen %s whose module arrives when its place %s is drawn', async (where, _case, meanwhile, isDrawn) => {
  history.replaceState(null, '', '#/here');
  // The id of the root element is what tells the two places apart. In the shell a changed address
  // does not stop the drawing, as long as the page is still attached and has its class `on`; for
  // staff it does.
  const id = where === 'in the shell' ? 'zarlenRoot' : 'app';
  document.body.innerHTML = `<div id="${id}"><section class="page on"><div></div></section></div>`;
  const page = document.querySelector<HTMLElement>('.page');
  const container = page?.querySelector('div');
  if (!page || !container) throw new Error('The page lacks its parts');
  const draw = vi.fn(async () => {});
  // The route is started but not awaited, so `meanwhile` runs before the loaded module can be
  // drawn. Awaiting here would draw first and make the cases that expect no drawing fail.
  const opening = callableRoute(async () => draw)(container, new URLSearchParams());
  meanwhile(page);
  await opening;
  expect(draw).toHaveBeenCalledTimes(isDrawn ? 1 : 0);
});
