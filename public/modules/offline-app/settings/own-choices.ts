import { isRecord } from '../../../../packages/shared/record.ts';
import type { InterfaceModeName } from '../../../shared/interface-mode.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { messageOf } from '../../../shared/reason-of.ts';
import { localKeys, ownedKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';

/**
 * How a person likes the screens, which they find again on every device. A choice holds here at once, without a connection too;
 * the server takes it once the dashboard is drawn and it can be asked, and says what was chosen elsewhere. The latest holds.
 */
export interface OwnChoiceFunctions {
  ownChoice(name: OwnChoice): string | undefined;
  chooseOwn(name: OwnChoice, value: string): void;
  /** Brings this device and the server together. */
  exchangeOwnChoices(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends OwnChoiceFunctions {}
}

export type OwnChoice = 'dashboard_operations' | 'dashboard_trends' | 'interface_mode' | 'setup_aside';

type Choices = Readonly<Record<string, string>>;

interface Kept {
  readonly own: Choices;
  /** The choices as the server last said them: what differs is still to be sent. */
  readonly known: Choices;
}

export function installOwnChoices(shell: Shell): OwnChoiceFunctions {
  const { storage } = shell.platform;
  const person = () => globalThis.ZarlenTenantSession?.context()?.userId;
  const visit = () => [person(), shell.callIfThere('routeRevision')].join(' ');
  /** During which visit of a page the choices were settled with the server. */
  let settledIn: string | undefined;
  let isAsking = false;
  let isAskedAgain = false;

  function read(userId: string): Kept {
    const kept = storage.local.readJson(ownedKeys.ownChoices(userId));
    const { own, known } = isRecord(kept) ? kept : {};
    // The layout of a phone has a place of its own.
    const modes = storage.local.readJson(localKeys.interfaceModes);
    const mode = isRecord(modes) && Object.hasOwn(modes, userId) ? { interface_mode: modes[userId] } : {};
    return { own: textsOf({ ...(isRecord(own) && own), ...mode }), known: textsOf(known) };
  }

  const write = (userId: string, kept: Kept) => storage.local.write(ownedKeys.ownChoices(userId), JSON.stringify(kept));

  async function exchange(userId: string): Promise<void> {
    const uploader = globalThis.ZarlenUploader;
    const [owner, asked] = [businessOwner(), visit()];
    const { own: sent, known } = read(userId);
    const changed = Object.entries(sent).filter(([name, value]) => value !== known[name]);
    const answer = await uploader?.post('/auth/choices', Object.fromEntries(changed));
    if (!owner.holds() || !isRecord(answer)) return;
    const all = textsOf(answer.choices);
    // What was chosen meanwhile goes with the next exchange.
    const since = Object.entries(read(userId).own).filter(([name, value]) => value !== sent[name]);
    const own = { ...all, ...Object.fromEntries(since) };
    write(userId, { own, known: all });
    settledIn = asked;
    const mode = own.interface_mode;
    const isOther = mode !== undefined && mode !== globalThis.ZarlenInterfaceMode?.get();
    if (isOther) globalThis.ZarlenInterfaceMode?.set(mode as InterfaceModeName);
    shell.composeDashboard();
    // Home may lead to steps that were put aside on another device.
    if (own.setup_aside !== sent.setup_aside) for (const page of ['dashboard', 'setup']) shell.redrawPage(page);
  }

  function exchangeOwnChoices(): void {
    const userId = person();
    if (!userId || !shell.ledgerAvailable()) return;
    if (isAsking) {
      isAskedAgain = true;
      return;
    }
    const { own, known } = read(userId);
    const isSettled = settledIn === visit() && Object.entries(own).every(([name, value]) => value === known[name]);
    if (isSettled) return;
    isAsking = true;
    isAskedAgain = false;
    exchange(userId)
      .catch((error) => console.info('[shell] the choices stay on this device for now:', messageOf(error)))
      .finally(() => {
        isAsking = false;
        if (isAskedAgain) exchangeOwnChoices();
      });
  }

  return {
    ownChoice: (name) => read(person() ?? '').own[name],
    chooseOwn(name, value) {
      const userId = person();
      if (!userId) return;
      const { own, known } = read(userId);
      write(userId, { own: { ...own, [name]: value }, known });
    },
    exchangeOwnChoices,
  };
}

const textsOf = (fields: unknown): Choices =>
  Object.fromEntries(
    Object.entries(isRecord(fields) ? fields : {}).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string',
    ),
  );
