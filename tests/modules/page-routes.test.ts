// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { callableRoute } from '../../public/modules/page-routes.ts';

test.each<[string, (page: HTMLElement) => unknown, boolean]>([
  ['is still wanted', () => {}, true],
  ['was left for another page', (page) => page.classList.remove('on'), false],
  ['was taken off the document', (page) => page.remove(), false],
  ['has another address by now', () => history.replaceState(null, '', '#/other'), false],
])('a screen whose module arrives when its place %s is drawn: %s', async (_case, meanwhile, isDrawn) => {
  document.body.innerHTML = '<div id="zarlenRoot"><section class="page on"><div></div></section></div>';
  const page = document.querySelector<HTMLElement>('.page');
  const container = page?.querySelector('div');
  if (!page || !container) throw new Error('The page lacks its parts');
  const draw = vi.fn(async () => {});
  const opening = callableRoute(async () => draw)(container, new URLSearchParams());
  meanwhile(page);
  await opening;
  expect(draw).toHaveBeenCalledTimes(isDrawn ? 1 : 0);
});
