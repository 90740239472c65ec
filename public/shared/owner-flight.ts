import { businessOwner, type OwnerSnapshot } from './owner-snapshot.ts';

/**
 * Makes a long step run only once at a time: callers of the same sign-in share a run and its outcome. Callers of the next
 * sign-in get a run of their own, which begins when the other has ended.
 */
export function oncePerOwner<Result>(step: (owner: OwnerSnapshot) => Promise<Result>): () => Promise<Result> {
  let flight: { owner: OwnerSnapshot; outcome: Promise<Result> } | null = null;

  async function run(owner: OwnerSnapshot, earlier?: Promise<Result>): Promise<Result> {
    await earlier?.catch(() => {});
    return step(owner);
  }

  return () => {
    if (flight?.owner.holds()) return flight.outcome;
    const owner = businessOwner();
    const outcome = run(owner, flight?.outcome).finally(() => {
      if (flight?.owner === owner) flight = null;
    });
    flight = { owner, outcome };
    return outcome;
  };
}
