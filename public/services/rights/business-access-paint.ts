import { setAttribute, setHidden } from '../../core/attributes.ts';
import type { BusinessAccess } from '../../shared/business-access.ts';
import { ENTRY_REQUESTS } from '../../shared/entry-requests.ts';
import { PAGES, pageOf } from '../../shared/pages.ts';
import { isClosedToCounter, roleMayOpen, shellOwnsPage } from '../staff/hosted-menu.ts';

type Rights = Pick<BusinessAccess, 'may' | 'pageAllowed' | 'reportAllowed'>;

const DESTINATIONS = '[data-go], [data-daily="go"]';

/** The rights for the papers of a sale are those of every sale. */
const ANY_SALE = '/sales/00000000-0000-4000-8000-000000000001';

interface Control {
  selector: string;
  isAllowed(rights: Rights, control: HTMLElement): boolean;
}

const CONTROLS: readonly Control[] = [
  {
    selector: '#printInv, #printNow, #posPrintReceipt, [data-print-inv]',
    isAllowed: ({ may }) => may('GET', `${ANY_SALE}/print`),
  },
  {
    selector: '#downloadInvPdf, #shareInvPdf, #posDownloadPdf, #posSharePdf',
    isAllowed: ({ may }) => may('GET', `${ANY_SALE}/export`),
  },
  {
    selector: '[data-report-source]',
    isAllowed: ({ reportAllowed }, { dataset }) =>
      reportAllowed(dataset.reportSource ?? '', (dataset.reportActions || 'export').split(',')),
  },
  { selector: '[data-rep]', isAllowed: ({ reportAllowed }, { dataset }) => reportAllowed(dataset.rep ?? '') },
  {
    selector: '[data-sheet]',
    isAllowed({ may }, { dataset }) {
      const request = ENTRY_REQUESTS.get(dataset.sheet ?? '');
      return !request || may('POST', ...request);
    },
  },
  { selector: '[data-posts]', isAllowed: ({ may }, { dataset }) => may('POST', dataset.posts ?? '') },
  { selector: '#qvMic, #aiMic, .voice-field-button', isAllowed: ({ may }) => may('POST', '/ai-entry/transcribe') },
];

/** Ways to a page by its address. One that names a record stays: its name is there to be read. */
const LINKS = 'a[href^="#/"]';
const isWay = (link: HTMLElement) => link.matches('.btn, .mini-btn') || link.firstElementChild?.matches('[data-i18n]');

function leadsOn(link: HTMLElement, opens: (page: string) => boolean): boolean {
  const [path = ''] = (link.getAttribute('href') ?? '').slice(1).split('?');
  if (!shellOwnsPage()) return roleMayOpen(path) && !isClosedToCounter(path);
  const pages = pagesAt.get(path.replace(/^\/workspace\//, ''));
  return !pages || [...pages].some(opens);
}

/** The pages that an address may mean: by its id, or by the path that it stands for. */
const pagesAt = new Map<string, Set<string>>();
for (const id of Object.keys(PAGES)) {
  for (const name of [id, pageOf(id)?.path]) if (name) pagesAt.set(name, (pagesAt.get(name) ?? new Set()).add(id));
}

/** Hides the ways to what the role may not use, and gives back only what it has hidden itself. */
export function paintAccess(rights: Rights, roots: Iterable<ParentNode>): void {
  // A menu, a sheet and the bottom bar lead to the same pages.
  const decided = new Map<string, boolean>();
  const opens = (page: string) => {
    const isOpen = decided.get(page) ?? rights.pageAllowed(page);
    decided.set(page, isOpen);
    return isOpen;
  };
  for (const root of roots) {
    for (const destination of among(root, DESTINATIONS)) {
      if (!destination.closest('#zarlenRoot')) continue;
      const isOpen = opens(destination.dataset.go ?? destination.dataset.value ?? '');
      if (destination.closest('.business-capabilities')) disable(destination, !isOpen);
      else hide(destination, !isOpen);
    }
    for (const link of among(root, LINKS)) if (isWay(link)) hide(link, !leadsOn(link, opens));
    for (const { selector, isAllowed } of CONTROLS) {
      for (const control of among(root, selector)) hide(control, !isAllowed(rights, control));
    }
  }
}

const WATCHED = ['data-go', 'data-value', 'data-daily', 'data-report-source', 'data-report-actions', 'data-rep', 'id'];
/** More than this is painted from the element that holds them. */
const MOST_SINGLE_ADDITIONS = 16;

/** Calls back with whatever is added to the page or changes what it leads to. */
export function watchAdditions(paint: (roots: ReadonlySet<Element>) => void): void {
  const watcher = new MutationObserver((changes) => {
    const roots = new Set(changes.flatMap(changedParts).filter((part) => part instanceof Element));
    if (roots.size > 0) paint(roots);
  });
  watcher.observe(document.body, { subtree: true, childList: true, attributes: true, attributeFilter: WATCHED });
}

function changedParts({ type, target, addedNodes }: MutationRecord): readonly Node[] {
  return type === 'attributes' || addedNodes.length > MOST_SINGLE_ADDITIONS ? [target] : [...addedNodes];
}

function among(root: ParentNode, selector: string): HTMLElement[] {
  const inside = [...root.querySelectorAll<HTMLElement>(selector)];
  return root instanceof HTMLElement && root.matches(selector) ? [root, ...inside] : inside;
}

function hide(element: HTMLElement, isRefused: boolean): void {
  const { businessHidden, workspaceAvailable } = element.dataset;
  if (isRefused) {
    // What somebody else has hidden is theirs to show again. The menu asks for the mark before it shows an entry.
    if (element.hidden && !businessHidden && !workspaceAvailable) return;
    setAttribute(element, 'data-business-hidden', 'true');
    setHidden(element, true);
  } else if (businessHidden) {
    setAttribute(element, 'data-business-hidden', null);
    setHidden(element, workspaceAvailable === 'false');
  } else return;
  markGroups(element);
}

const GROUPS = '.more-buttons, .row-actions';

/** Marks a group whose controls are all hidden: its label is hidden with them. */
function markGroups(control: Element): void {
  const group = control.parentElement?.closest(GROUPS);
  if (!group) return;
  group.toggleAttribute('data-refused', !group.querySelector(':is(button, a):not([hidden])'));
  markGroups(group);
}

/** In the list of tools a shut door is shown. One that is shut for another reason stays shut. */
function disable(element: HTMLElement, isRefused: boolean): void {
  if (!(element instanceof HTMLButtonElement)) return;
  if (isRefused && !element.disabled) {
    element.disabled = true;
    element.dataset.businessDisabled = 'true';
  } else if (!isRefused && element.dataset.businessDisabled) {
    element.disabled = false;
    delete element.dataset.businessDisabled;
  }
}
