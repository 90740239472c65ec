/*
 * Completes the shell from a list of module pages: a section with a heading and an empty host in
 * #main, and an entry in #side. The sections come first, also for hidden pages, then the entries,
 * and last translatableSide and applyModuleVisibility run, once everything they may have to deal
 * with is there. Sections are recognised by their id and entries by data-go, and those already
 * present stay as they are.
 */
import { element } from '../../core/element.ts';
import type { ModulePage } from '../../shared/module-page.ts';
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';

interface InstallNeeds {
  $(selector: string, within?: ParentNode): HTMLElement | null;
  $$(selector: string, within?: ParentNode): HTMLElement[];
  MODULE_PAGES: readonly ModulePage[];
  applyModuleVisibility(modules: readonly string[] | null): void;
  translatableSide(): void;
}

declare global {
  var DodevaVhellInstallModulePages: ShellFunctionModule<InstallNeeds, () => void> | undefined;
  /** The modules that the business uses; null while nobody knows. */
  var __ZARLEN_MODULES__: readonly string[] | null | undefined;
}

const LIST_ICON =
  '<svg width="15" height="15" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round" aria-hidden="true"><path d="M4 6.5h16M4 12h16M4 17.5h16"/></svg>';

const OPENS_COPY = 'Offline you see this as it was when you last opened it. Changes need a connection.';
const NEEDS_INTERNET = 'Requires internet connection';

/** Gives every screen of the book server its page in the shell and its entry in the menu. Adds nothing twice. */
const installer = shellFunctionModule(
  { $: true, $$: true, MODULE_PAGES: true, applyModuleVisibility: true, translatableSide: true },
  ({ $, $$, MODULE_PAGES, applyModuleVisibility, translatableSide }: InstallNeeds) =>
    function installModulePages(): void {
      const main = $('#main');
      if (!main) return;
      for (const page of MODULE_PAGES) {
        if (!$(`#p-${page.id}`)) main.append(sectionOf({ ...page, label: headingOf(page, MODULE_PAGES) }));
      }

      const side = $('#side');
      // Without a menu the sections still stand, but the two calls at the end are left out.
      if (!side) return;
      // Read once, before the loop, so entries added in this run aren't in it: each page shown
      // needs an id of its own in the list.
      const known = new Set($$('[data-go]', side).map(({ dataset }) => dataset.go));
      // A title is known by data-grp, or by its trimmed text if it has none, and page.grp has to
      // match that exactly.
      const groups = new Map($$('.grp-t', side).map((title) => [title.dataset.grp ?? title.textContent.trim(), title]));
      for (const page of MODULE_PAGES) {
        if (page.hidden || known.has(page.id)) continue;
        const title = page.grp && groups.get(page.grp);
        // Looked up afresh for each page, so that pages of one group keep the order of the list: A
        // goes below the title, then B below A. Without a known group the entry goes to the end of
        // the menu.
        if (title) lastEntryBelow(title).after(entryOf(page));
        else side.append(entryOf(page));
      }
      translatableSide();
      applyModuleVisibility(globalThis.__ZARLEN_MODULES__ ?? null);
    },
);

export const installModulePagesInstaller = () => publish('DodevaVhellInstallModulePages', installer);

function lastEntryBelow(title: Element): Element {
  // Starts at the title itself, which is the answer for a group without entries. With title, nav,
  // nav, title it stops at the second nav.
  let last = title;
  while (last.nextElementSibling?.classList.contains('nav')) last = last.nextElementSibling;
  return last;
}

/** Where an action opens its dialog at once, the page behind it keeps its own name. */
const headingOf = ({ path, params, label }: ModulePage, pages: readonly ModulePage[]): string =>
  (params?.startsWith('action=') && pages.find((one) => one.path === path && !one.params)?.label) || label;

/** The heading stands there until the screen brings its own. */
function sectionOf({ id, label, module }: ModulePage): HTMLElement {
  const heading = element('div', { class: 'phead mod-phead' }, element('h1', {}, label));
  const host = element('div', { class: 'mod-host', id: `mh-${id}` });
  return element('section', { class: 'page', id: `p-${id}`, ...switchedBy(module) }, heading, host);
}

function entryOf(page: ModulePage): HTMLElement {
  const icon = element('span', { class: 'ico' });
  icon.innerHTML = LIST_ICON;
  const entry = element('div', { class: 'nav', 'data-go': page.id, ...switchedBy(page.module) }, icon, page.label);
  // These two come before offlineCopy: a page that has one of them gets no tag, even if it could
  // also be read offline.
  if (page.offlineCapability || page.offlineLocal) return entry;
  entry.append(
    page.offlineCopy
      ? element('span', { class: 'tag mod-tag mod-tag--copy', title: OPENS_COPY }, 'read offline')
      : element('span', { class: 'tag mod-tag', title: NEEDS_INTERNET }, 'needs internet'),
  );
  return entry;
}

/**
 * Made to be spread into the attributes: without a module there is no data-module at all, rather
 * than an empty one.
 */
const switchedBy = (module: string | undefined): Record<string, string> => (module ? { 'data-module': module } : {});
