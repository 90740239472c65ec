import type { CommandReview } from '../../shared/voice-services.ts';

/**
 * What sections that are not built yet will add, and others call already. Until then a call fails with
 * `SHELL_FUNCTION_MISSING`, and redraws are left out, with the pages that need them. Whoever builds one declares it in the
 * section's own file and takes out its line here. As long as it stands in both, the compiler sees to it that they agree.
 */
export interface PromisedFunctions {
  // Entry forms
  /** Loads the review of typed and spoken instructions on first use. */
  loadCommandReview(): Promise<CommandReview>;
}

declare module './context.ts' {
  interface ShellFunctions extends PromisedFunctions {}
}
