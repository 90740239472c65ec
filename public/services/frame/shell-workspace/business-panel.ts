/*
 * Shows a popover with the person's businesses and switches to the one they press. A click on the
 * opener shows the panel with a waiting line, fetches the list and draws a button for each
 * business, every stage replacing the whole content through `say`. Requests take time, so a
 * snapshot of the owner is taken beforehand and asked again afterwards: an answer that comes once
 * it no longer holds is dropped.
 */
import { isRecord } from '../../../../packages/shared/record.ts';
import { setHidden } from '../../../core/attributes.ts';
import { element } from '../../../core/element.ts';
import { ownerSnapshot } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { WorkspaceNeeds } from '../../../shared/workspace.ts';
import { focusBack } from '../../dialogs/focus-back.ts';

/** The list of the person's businesses, from which they go on in another one. */
export interface BusinessPanel {
  readonly element: HTMLElement;
  /**
   * Hides it but, unlike Escape or the Close button, leaves the focus where it is. The content
   * stays until the next opening.
   */
  close(): void;
  /** Closes it and forgets what it listed. */
  reset(): void;
}

/**
 * The names are those of the server's rows, which `readBusinesses` passes on unchanged.
 */
export interface Business {
  readonly tenant_id: string;
  readonly shop_name: string;
  readonly current: boolean;
}

export function createBusinessPanel(
  opener: HTMLElement,
  shell: Pick<WorkspaceNeeds, 'context' | 'generation' | 'get' | 'online' | 'switchBusiness'>,
): BusinessPanel {
  // The tabindex lets `show` focus the panel itself, so that Escape reaches its listener before
  // any button is focused.
  const panel = element('section', {
    class: 'workspace-popover',
    role: 'dialog',
    tabindex: '-1',
    hidden: '',
    'aria-label': 'Choose business',
    'data-i18n-aria-label': 'Choose business',
  });

  /** The same person in the same business: only theirs are the list and the switch. */
  const owner = () =>
    ownerSnapshot(() => {
      // Without a context the last three values are undefined, and only the generation can tell
      // two owners apart.
      const { tenantId, userId, role } = shell.context() ?? {};
      return [shell.generation(), tenantId, userId, role];
    });

  function leave(): void {
    panel.hidden = true;
    focusBack(opener);
  }

  function say(message: string, ...businesses: readonly HTMLElement[]): void {
    const text = globalThis.ZarlenI18n?.translate(message) ?? message;
    const close = element('button', { type: 'button', class: 'btn', 'data-i18n': 'Close' }, 'Close');
    close.addEventListener('click', leave);
    // The attribute keeps the untranslated message as the key, while the paragraph shows its
    // translation.
    panel.replaceChildren(element('p', { role: 'status', 'data-i18n': message }, text), ...businesses, close);
  }

  function show(): void {
    globalThis.ZarlenDismissal?.register(panel, { close: leave });
    panel.hidden = false;
    panel.focus();
  }

  async function open(): Promise<void> {
    show();
    say('Loading your businesses…');
    if (!shell.online()) {
      say('Business switching needs a connection. The current business remains open offline.');
      return;
    }
    const asked = owner();
    // A panel closed while the list was loading stays closed, and neither the list nor the error
    // is written into it.
    const isWanted = () => asked.holds() && !panel.hidden;
    try {
      // An incomplete answer throws here as well and ends in the same message as a failed request.
      const businesses = readBusinesses(await shell.get('/auth/shops'));
      if (isWanted()) list(businesses);
    } catch (error) {
      if (isWanted()) say(reasonOf(error, 'Business list unavailable. Reconnect and retry.'));
    }
  }

  function list(
    businesses: readonly Business[],
    message = 'Choose a business. Sync pending records before switching.',
  ) {
    const listed = owner();
    const buttons = businesses.map(({ tenant_id, shop_name, current }) => {
      const name = element('span', {}, element('bdi', {}, shop_name));
      if (current) name.append(' · ', element('span', { 'data-i18n': 'Current' }, 'Current'));
      const button = element('button', { type: 'button', class: 'btn' }, name);
      button.disabled = current;
      button.addEventListener('click', () => switchTo(tenant_id));
      return button;
    });

    async function switchTo(id: string): Promise<void> {
      if (!listed.holds()) return;
      // Keeps a second switch from starting during the first. They aren't enabled again, since a
      // failure draws new buttons.
      for (const button of buttons) button.disabled = true;
      try {
        await shell.switchBusiness(id);
        if (listed.holds()) leave();
      } catch (error) {
        if (!listed.holds()) return;
        // The reason takes the place of the sentence above the list, so that the person can try again.
        list(businesses, reasonOf(error, 'Switch not confirmed. Sign in to the intended business before retrying.'));
        // The pressed button has just been replaced, so the focus returns to the panel. This also
        // brings back a panel that was closed during the switch.
        show();
      }
    }

    say(message, ...buttons);
  }

  opener.addEventListener('click', open);
  panel.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    // Keeps the key from listeners further out, which might close something of their own with the
    // same press.
    event.stopPropagation();
    leave();
  });

  return {
    element: panel,
    close() {
      setHidden(panel, true);
    },
    reset() {
      panel.hidden = true;
      panel.replaceChildren();
    },
  };
}

/** Reads the server's list; fails when it isn't whole. */
export function readBusinesses(answer: unknown): Business[] {
  const rows = isRecord(answer) ? answer.shops : undefined;
  const isComplete = (row: unknown): row is Business =>
    isRecord(row) && typeof row.tenant_id === 'string' && typeof row.shop_name === 'string';
  // One bad row fails the whole list: two good rows and one without a name throw instead of
  // listing two. An empty list is complete.
  if (!Array.isArray(rows) || !rows.every(isComplete)) throw new Error('Business list is incomplete');
  return rows;
}
