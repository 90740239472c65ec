import { busy } from '../../../core/busy-button.ts';
import { say } from '../../../core/phrases.ts';
import { definiteRefusal } from '../../../shared/api-error.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { Shell } from '../context.ts';

/** A press on a button that changes a record of the server, such as "Mark sent". Asking for the same again changes nothing. */
interface ServerStep {
  /** Sends it, and fails with an answer that doesn't prove it. */
  send(server: Uploader): Promise<unknown>;
  /** What is said when it fails, with a slot for the `{reason}`. */
  readonly failed: string;
  /** Shows the records as the server has them now, whatever became of it. Never fails. */
  after(): Promise<void>;
}

const UNCONFIRMED = 'The server did not confirm this: {reason}. The list shows what it has.';

/** Sends the step once. True when it is done. Whoever stayed at the same customer is told when it isn't. */
export async function stepOn(shell: Shell, button: HTMLElement, { send, failed, after }: ServerStep): Promise<boolean> {
  const server = globalThis.ZarlenUploader;
  if (!server) return false;
  const owner = businessOwner(() => [shell.dailyParty()?.party.uid]);
  const buttons = shell.$$<HTMLButtonElement>('button:enabled', button.parentElement ?? button);
  const finish = buttons.map((one) => busy(one));
  const problem = await send(server).then(
    () => undefined,
    (error) => ({ error }),
  );
  const enable = () => {
    for (const one of finish) one();
  };
  if (!owner.holds()) {
    enable();
    return false;
  }
  if (problem) {
    const reason = say(reasonOf(problem.error)).replace(/\.$/, '');
    shell.toast([definiteRefusal(problem.error) ? failed : UNCONFIRMED, { reason }]);
  }
  // Until then they would offer what has been done already.
  void after().then(enable);
  return !problem;
}
