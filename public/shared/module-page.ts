/** A screen of the book server that the shell shows inside its own frame. */
export interface ModulePage {
  id: string;
  /** The screen's key in the hosted front end's table of routes. */
  path: string;
  label: string;
  /** Query text with which it opens. */
  params?: string;
  /** The menu group that gets its entry. */
  grp?: string;
  /** The server module that switches it on and off. */
  module?: string;
  /** The menu doesn't have the screen: only code opens it. */
  hidden?: boolean;
  /** Opens offline, to read, from the copy of its last visit. */
  offlineCopy?: boolean;
  /** Reads this device only. */
  offlineLocal?: boolean;
  offlineCapability?: 'sale.create';
  /** When a visit draws it again. By default once the book has changed; `never` keeps what was typed into it. */
  redraw?: 'always' | 'never';
  /** What to offer where the screen can't serve the person offline. */
  offline?: { go: string; label: string; instead: string };
}
