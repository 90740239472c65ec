/** Chances that fall the same in every run. A test says its seed in its name, so that a failure can be played again. */
export function dice(seed: number) {
  let state = seed;
  const below = (limit: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
  return { below, pick: <T>(choices: readonly T[]) => choices[below(choices.length)] as T };
}

export type Dice = ReturnType<typeof dice>;
