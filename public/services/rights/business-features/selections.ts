import { isRecord } from '../../../../packages/shared/record.ts';
import type { BusinessFeature, CapabilityPolicy } from '../../../shared/business-capabilities.ts';

export type Feature = Omit<BusinessFeature, 'paths'> & { readonly actions: readonly string[] };

/** What the server says of the features and roles of a business. */
export interface Configuration {
  readonly catalogue: readonly Feature[];
  readonly policy: CapabilityPolicy;
  /** The keys that a role can hold at most. */
  readonly role_compatibility: Readonly<Record<string, readonly string[]>>;
  /** The enabled ones. */
  readonly modules: readonly string[];
}

export function readConfiguration(answer: unknown): Configuration {
  if (!isRecord(answer) || !Array.isArray(answer.catalogue) || !answer.policy || !answer.role_compatibility) {
    throw new Error('Capability configuration is incomplete');
  }
  return { modules: [], ...answer } as unknown as Configuration;
}

/** What is being chosen: the features of the business, or what one role may do. */
export type View = 'business' | (string & {});

/** One box to tick. */
export interface Choice {
  /** A feature id in the view of the business, a capability key in that of a role. */
  readonly key: string;
  readonly text: string;
  readonly isOn: boolean;
  /** Why it can't be changed. */
  readonly locked?: string;
}

/** The policy as it is being edited. Selections of one view outlive a look at another. */
export interface Selections {
  choices(feature: Feature, view: View): Choice[];
  choose(view: View, key: string, isOn: boolean): void;
  /** What to save. Rights that no feature has any more are left out. */
  policy(): CapabilityPolicy;
}

export function editSelections({ catalogue, policy, role_compatibility }: Configuration): Selections {
  const disabled = new Set(policy.disabled);
  const denied = new Map(Object.entries(policy.role_denied).map(([role, keys]) => [role, new Set(keys)]));
  const known = new Set(catalogue.flatMap(({ id, actions }) => actions.map((action) => `${id}.${action}`)));

  function choiceOf({ id, mandatory }: Feature, role: string, action: string): Choice {
    const key = `${id}.${action}`;
    const isHeld = role_compatibility[role]?.includes(key) === true;
    const choice = { key, text: action, isOn: isHeld && denied.get(role)?.has(key) !== true };
    if (role !== 'owner' && isHeld) return choice;
    const reason = role === 'owner' ? 'owner access' : 'outside role permissions';
    return { ...choice, locked: mandatory ? 'required' : reason };
  }

  return {
    choices(feature, view) {
      if (view !== 'business') return feature.actions.map((action) => choiceOf(feature, view, action));
      const choice = { key: feature.id, text: 'Enabled', isOn: !disabled.has(feature.id) };
      return [feature.mandatory ? { ...choice, locked: 'required' } : choice];
    },
    choose(view, key, isOn) {
      const withheld = view === 'business' ? disabled : (denied.get(view) ?? new Set());
      if (view !== 'business') denied.set(view, withheld);
      if (isOn) withheld.delete(key);
      else withheld.add(key);
    },
    policy: () => ({
      ...policy,
      disabled: [...disabled],
      role_denied: Object.fromEntries(
        [...denied].map(([role, keys]) => [role, [...keys].filter((key) => known.has(key))]),
      ),
    }),
  };
}
