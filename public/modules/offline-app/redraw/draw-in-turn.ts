import { messageOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import type { Render } from '../renders.ts';

/** Calls the functions that draw, one after the other, whatever becomes of each. */
export interface DrawingInTurn {
  /** Calls them while every balance is read only once. Gives what failed. */
  draw(renders: readonly Render[]): unknown[];
  /** Calls what asks the server. It may change what is shown, which is drawn anew then. */
  ask(renders: readonly Render[]): unknown[];
  /** While this is true, changes have nothing drawn anew: a drawing that changes the book itself would call itself for ever. */
  isDrawing(): boolean;
  /** The first real failure. A device book that isn't open yet is none: the page is drawn again when it is. */
  faultIn(failures: readonly unknown[]): unknown;
}

export function drawingInTurn(shell: Shell): DrawingInTurn {
  let isDrawing = false;

  const callInTurn = (renders: readonly Render[]): unknown[] =>
    renders.flatMap(([name, ...values]) => {
      try {
        Reflect.apply(shell.callIfThere, undefined, [name, ...values]);
        return [];
      } catch (error) {
        const log = shell.isMissingCanonicalBook(error) ? console.info : console.error;
        log('[redraw]', name, 'failed:', messageOf(error));
        return [error];
      }
    });
  const ask = (renders: readonly Render[]) => shell.withReadCache(() => callInTurn(renders));

  return {
    draw(renders) {
      const wasDrawing = isDrawing;
      isDrawing = true;
      const failures = ask(renders);
      isDrawing = wasDrawing;
      return failures;
    },
    ask,
    isDrawing: () => isDrawing,
    faultIn: (failures) => failures.find((error) => !shell.isMissingCanonicalBook(error)),
  };
}
