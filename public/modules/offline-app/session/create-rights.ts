import { ENTRY_REQUESTS } from '../../../shared/entry-requests.ts';
import { keepsBooks, leads, worksAtCounter } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';

/** What the signed-in role may begin. The server tests it again. */
export interface CreateRightFunctions {
  /** In lower case; empty while nobody is signed in. */
  dailyRole(): string;
  /** Whether the person may begin a document of that kind: `sale`, `purchase`, `rcpt`, `pay`, `expense` or a form. */
  dailyMayCreate(key: string): boolean;
}

declare module '../context.ts' {
  interface ShellFunctions extends CreateRightFunctions {}
}

const BY_BOOKKEEPERS = ['rcpt', 'pay', 'expense'];
const AT_COUNTER = ['sale', 'rcpt'];

export function installCreateRights(_shell: Shell): CreateRightFunctions {
  function dailyRole(): string {
    // Working offline there is no session of the server, but the person is known.
    const role = globalThis.ZarlenUploader?.session()?.role ?? globalThis.ZarlenTenantSession?.context()?.role;
    return role?.toLowerCase() ?? '';
  }

  return {
    dailyRole,
    dailyMayCreate(key) {
      const request = ENTRY_REQUESTS.get(key);
      if (request && globalThis.ZarlenBusinessAccess?.may('POST', ...request) === false) return false;
      const role = dailyRole();
      if (leads(role)) return true;
      return (keepsBooks(role) && BY_BOOKKEEPERS.includes(key)) || (worksAtCounter(role) && AT_COUNTER.includes(key));
    },
  };
}
