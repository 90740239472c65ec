import type { DismissalOwner } from '../../shared/dismissal.ts';
import { createDraft, type Draft, fieldsOf, isMarked, settleForms } from './dismissal-drafts.ts';
import { currentPage, isPage } from './dismissal-layers.ts';
import type { AtStake, LeaveQuestion } from './dismissal-question.ts';

/** What was typed in each layer and page, what was sent from there, and so what would be lost by leaving it. */
export interface Stakes {
  readonly drafts: Map<Element, Draft>;
  readonly owners: WeakMap<Element, DismissalOwner>;
  /** The draft of an element, which begins now if it has none. */
  draftOf(element: Element): Draft;
  /** A draft stays known while its element is out of sight: that of the page, or one that its owner still holds. */
  outlives(element: Element, draft: Draft): boolean;
  /** Something of the page is typed, on its way or in doubt. */
  isProtected(page: Element | null): boolean;

  /** A write of it is on its way. */
  isSending(element: Element): boolean;
  /** Nobody knows yet what became of a write of it. */
  isOpen(element: Element): boolean;
  /** The most serious of what would be lost. */
  atStake(element: Element): AtStake;
  /** The result that a question asked to wait for is there. A lost answer leaves it open: then the person can still go. */
  isAnswered(question: LeaveQuestion): boolean;
  /** Whoever leaves it is asked first: something typed would be lost, or something sent isn't settled. */
  holdsBack(element: Element): boolean;
  /** Something typed in a layer would go with the tab. What is typed on a page is asked about by its owner. */
  isTypedInLayer(): boolean;
}

export function createStakes(): Stakes {
  const drafts = new Map<Element, Draft>();
  const owners = new WeakMap<Element, DismissalOwner>();

  function isSending(element: Element): boolean {
    if (drafts.get(element)?.writes) return true;
    // Listening and understanding can be cancelled; only a write can't.
    if (element.id === 'qvSheet') return false;
    const sends = element.querySelector('#formBody[aria-busy="true"], [data-submission-pending]');
    return sends !== null || owners.get(element)?.busy?.() === true;
  }

  const isOpen = (element: Element) =>
    Boolean(drafts.get(element)?.doubts.size) || owners.get(element)?.uncertain?.() === true || isRetained(element);

  return {
    drafts,
    owners,
    draftOf(element) {
      const draft = drafts.get(element) ?? createDraft(element);
      drafts.set(element, draft);
      return draft;
    },
    outlives: (element, draft) => element === currentPage() || (owners.has(element) && isHeld(draft)),
    isProtected(page) {
      const draft = page && drafts.get(page);
      return draft ? isHeld(draft) : false;
    },
    isSending,
    isOpen,
    atStake(element) {
      if (isSending(element) && !element.querySelector('[data-submission-retained]')) return 'sending';
      return isOpen(element) ? 'open' : 'draft';
    },
    isAnswered: ({ about, atStake }) =>
      atStake !== 'draft' && !isSending(about) && (atStake === 'sending' || !isOpen(about)),
    holdsBack(element) {
      const draft = drafts.get(element);
      if (isPage(element)) settleForms(element, draft);
      if (isSending(element) || isOpen(element)) return true;
      return (isChanged(element, draft) || isMarked(element)) && owners.get(element)?.isEmpty?.() !== true;
    },
    isTypedInLayer: () =>
      [...drafts].some(
        ([layer, draft]) =>
          !isPage(layer) && !layer.hasAttribute('data-draft-kept') && layer.isConnected && isChanged(layer, draft),
      ),
  };
}

/** In a layer, what was typed and taken back again is as it was. */
const isChanged = (element: Element, draft: Draft | undefined): boolean =>
  draft?.isDirty === true && (isPage(element) || fieldsOf(element) !== draft.fields);

/** Typed, on its way or in doubt. */
export const isHeld = ({ isDirty, writes, doubts }: Draft): boolean => isDirty || writes > 0 || doubts.size > 0;

/** A form that keeps its request until the server has told what became of it. */
const isRetained = (element: Element) =>
  element.id !== 'qvSheet' &&
  element.querySelector('#formBody[data-review-locked], [data-submission-retained]') !== null;
