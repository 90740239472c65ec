import { businessOwner, type OwnerSnapshot } from './owner-snapshot.ts';

/**
 * Makes of a long step one that runs once at a time: callers of one sign-in share a run and its outcome. The next sign-in
 * never joins that of the last; its own run begins when the other has ended.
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
