import type { Phrase } from '../../core/phrases.ts';
import type { EntryFace } from './entry-face.ts';

/** What the box of an entry does for the person: one thing at a time, and its parts say how that goes. */
export interface EntryWork {
  isBusy(): boolean;
  /** Ends what runs. Whatever answers later looks whether it is still its turn. */
  begin(): EntryTurn;
  /** The microphone is open, and its button ends that. */
  listening(): void;
  end(): void;
  cancel(): void;
  /** What "Retry" does from now on. */
  offerAgain(action?: () => unknown): void;
  /** Without a problem it takes the last one away. */
  refuse(problem?: Phrase): void;
  stopped(reason: Phrase): void;
}

export interface EntryTurn {
  isCurrent(): boolean;
  readonly signal: AbortSignal;
}

/** `isOwn`: the box is there, and the person is still the same. */
export function entryWork(face: EntryFace, isOwn: () => boolean): EntryWork {
  let operation = new AbortController();
  let isBusy = false;
  let isListening = false;
  let again: (() => unknown) | undefined;

  function setBusy(isOn: boolean): void {
    isBusy = isOn;
    isListening &&= isOn;
    face.showBusy(isBusy, isListening);
  }

  function refuse(problem?: Phrase): void {
    face.showProblem(problem);
    face.retry.hidden = !problem || !again;
  }

  face.retry.addEventListener('click', () => {
    if (!isBusy) again?.();
  });

  return {
    isBusy: () => isBusy,
    begin() {
      operation.abort();
      operation = new AbortController();
      const { signal } = operation;
      setBusy(true);
      return { signal, isCurrent: () => !signal.aborted && isOwn() };
    },
    listening() {
      isListening = true;
      setBusy(true);
    },
    end: () => setBusy(false),
    cancel() {
      operation.abort();
      setBusy(false);
      again = undefined;
      face.retry.hidden = true;
    },
    offerAgain(action) {
      again = action;
    },
    refuse,
    stopped(reason) {
      face.showProgress('Stopped. Type, or try again.');
      refuse(reason);
    },
  };
}
