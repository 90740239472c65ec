/** The full layout, or the narrow one that phones may have. */
export type InterfaceModeName = 'simple' | 'professional';

/** Which layout each person chose on this device. It decides what is shown, never what may be done. */
export interface InterfaceMode {
  readonly modes: readonly InterfaceModeName[];
  /** The menu pages that the simple layout keeps. */
  readonly simpleIds: readonly string[];
  /** What the signed-in person chose. */
  get(): InterfaceModeName;
  /** What is in force: the simple layout only on a phone's screen. */
  effective(): InterfaceModeName;
  isPhone(): boolean;
  /** False when the choice holds only until the page is loaded again. */
  set(mode: InterfaceModeName): boolean;
  /** Starts somebody who has never chosen with the simple layout; false for everybody else. */
  initialiseNewUser(userId: string): boolean;
  /** Gives back what ends it. */
  subscribe(listener: (mode: InterfaceModeName) => void): () => void;
  apply(): InterfaceModeName;
}

declare global {
  var ZarlenInterfaceMode: InterfaceMode | undefined;
}
