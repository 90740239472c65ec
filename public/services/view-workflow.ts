import type { Modal } from '../core/modal.ts';
import { personsWish, typeOver } from '../core/persons-place.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { useOf } from '../platform/page-use.ts';
import type { PageTargets } from '../shared/events.ts';
import type { Transport } from '../shared/http-client.ts';
import { ownerSnapshot } from '../shared/owner-snapshot.ts';
import { onRelease } from '../shared/release-events.ts';

/** The hold that a page or dialog has on what it shows. */
export interface OwnedView {
  /** False once the view has left the page, another request has taken it over, or its business or person changed. */
  active(): boolean;
  /** Call it after every wait; fails with the view's own sentence. */
  assertActive(): void;
}

/** The calls of a view. They send nothing for a view that has gone, and deliver no answer to it. */
export interface OwnedWorkflow extends OwnedView, Transport {}

/** What a workflow sends by. What is missing is refused before anything happens. */
export type OwnedTransport = Pick<Transport, 'get'> & Partial<Transport>;

/** Anything that is on the page or not: an element, as a rule. */
export interface View {
  readonly isConnected: boolean;
}

/** The values on which a view depends, such as the session, its generation and the part of the address after the #. */
export type Identity = () => readonly unknown[];

/** Shows a dialog; `onClose` must be called however it closes. */
export type OpenModal = (markup: string, options: { onClose: () => void }) => Modal;

export const CHANGED = 'This view has changed; reopen the page';

/** The view has gone since its call was sent. Whoever holds the request beyond the view still needs the answer. */
export class LateAnswer extends Error {
  readonly answer: unknown;

  constructor(answer: unknown) {
    super(CHANGED);
    this.answer = answer;
  }
}

const owners = new WeakMap<View, object>();

/** Takes the view over from whoever had it. */
export function ownedView(view: View, identity: Identity): OwnedView {
  const owner = {};
  const begun = ownerSnapshot(identity);
  owners.set(view, owner);
  const active = () => view.isConnected && owners.get(view) === owner && begun.holds();
  return Object.freeze({
    active,
    assertActive() {
      if (!active()) throw new Error(CHANGED);
    },
  });
}

export function ownedViewWorkflow(view: View, identity: Identity, transport: OwnedTransport): OwnedWorkflow {
  const { active, assertActive } = ownedView(view, identity);

  const owned =
    <Call extends unknown[]>(send: ((...call: Call) => Promise<unknown>) | undefined, refusal: string) =>
    async (...call: Call): Promise<unknown> => {
      if (!send) throw new Error(refusal);
      assertActive();
      const answer = await send(...call);
      if (!active()) throw new LateAnswer(answer);
      return answer;
    };

  const { get, post, postOnce, put, patch, del } = transport;
  return Object.freeze({
    active,
    assertActive,
    get: owned(get, ''),
    post: owned(post, 'This view cannot post this document'),
    postOnce: owned(postOnce, 'This view cannot post this document'),
    put: owned(put, 'This view cannot update records'),
    patch: owned(patch, 'This view cannot update records'),
    del: owned(del, 'This view cannot delete records'),
  });
}

/** Shows a dialog that goes with its business, its person and its screen, also at a plain change of the address. */
export function ownedViewModal(active: () => boolean, page: PageTargets, open: OpenModal, markup: string): Modal {
  if (!active()) throw new Error(CHANGED);
  const shown = new AbortController();
  const modal = open(markup, { onClose: () => shown.abort() });
  const leave = () => {
    // Removed at once: its contents must not be seen while it fades out.
    modal.el.remove();
    modal.close();
  };
  onRelease(page, 'screen', leave, { signal: shown.signal });
  return modal;
}

/**
 * A workflow for a dialog that loads before it is shown. It ends for good when the dialog closes. If the person has asked for another
 * dialog meanwhile, this one isn't shown; if they type meanwhile, it comes when they pause.
 */
export function ownedDialogWorkflow(identity: Identity, transport: OwnedTransport) {
  const anchor = { isConnected: true };
  const wish = personsWish();
  let isShown = false;
  const giveWay = () => {
    if (!isShown && wish.isOutdated()) anchor.isConnected = false;
  };
  const flow = ownedViewWorkflow(anchor, identity, {
    ...transport,
    async get(...call) {
      const answer = await transport.get(...call);
      if (!isShown && wish.isTypedOver()) await useOf(browserPlatform()).untilPause();
      giveWay();
      return answer;
    },
  });
  return Object.freeze({
    flow,
    open(page: PageTargets, create: OpenModal, markup: string): Modal {
      giveWay();
      isShown = true;
      const createOwned: OpenModal = (content, { onClose }) =>
        create(content, {
          onClose() {
            anchor.isConnected = false;
            onClose();
          },
        });
      const modal = ownedViewModal(flow.active, page, createOwned, markup);
      // Whoever opens it gives a field the focus first.
      queueMicrotask(() => typeOver(modal.el));
      return modal;
    },
  });
}
