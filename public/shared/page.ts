/**
 * Draws one screen into an empty container that is in the document. It ends when its first drawing is done, and may be
 * left at any time: a page that finishes late touches only its own container.
 */
export type PageFunction = (container: HTMLElement, params: URLSearchParams) => Promise<void>;

/** Opens a route's page, loading its module on the first visit; draws nothing once the caller no longer wants it. */
export type PageRoute = (container: HTMLElement, params: URLSearchParams, isCurrent?: () => boolean) => Promise<void>;
