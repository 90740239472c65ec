import type { TenantIdentity } from './tenant-identity.ts';

/** The shell's menu and top bar, and which role may open which page. */
export interface Workspace {
  /** Whether a role may open a page. An unknown role may open none. */
  allowed(page: string, role: string): boolean;
  /** The groups of the menu in their order, with their pages. */
  readonly groups: readonly (readonly [name: string, pages: readonly string[]])[];
  /** Turns the shell's markup into the menu and the top bar, once. */
  install(shell: WorkspaceNeeds): void;
}

/** What the shell lends to its menu. */
export interface WorkspaceNeeds {
  context(): Readonly<TenantIdentity> | null;
  /** The generation of the tenant session: it changes with the business or the person. */
  generation(): number;
  /** Reads from the server; the path is without `/api`. */
  get(path: string): Promise<unknown>;
  /** Whether the server can be asked in the person's name. */
  online(): boolean;
  /** False for a screen that this version doesn't have. */
  hasScreen(id: string): boolean;
  moduleEnabled(module: string | undefined): boolean;
  businessType(): string;
  /** Opens or closes the menu and the account drawer. */
  drawers(side: boolean, account: boolean): void;
  openForm(kind: string): void;
  /** Fails with a sentence for the person. */
  switchBusiness(tenantId: string): Promise<void>;
}

/** The menu as it stands on the page. */
export interface WorkspaceUI extends Pick<Workspace, 'allowed'> {
  /** Call it after a change of screen, role or modules. */
  update(): void;
  /** The menu entries that fit a typed text, the likeliest first. */
  find(text: string): readonly HTMLButtonElement[];
}

declare global {
  var ZarlenWorkspace: Workspace | undefined;
  var ZarlenWorkspaceUI: WorkspaceUI | undefined;
}
