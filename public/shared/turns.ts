/**
 * Does one piece of work after the other. What is asked for meanwhile waits for its turn, so that no tap is lost on a slow
 * line:
 *
 *   const inTurn = turns();
 *   const change = (send: () => Promise<void>) => inTurn(send);
 */
export function turns(): <Result>(work: () => Promise<Result>) => Promise<Result> {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const turn = last.then(work);
    last = turn.catch(() => {});
    return turn;
  };
}
