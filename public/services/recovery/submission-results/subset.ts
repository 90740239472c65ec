import { isRecord } from '../../../../packages/shared/record.ts';

/** How one family of writes finds what was sent again in what was saved. */
export interface SubsetRule {
  /** Compares two single values; `name` is the member that was sent. */
  readonly same: (saved: unknown, sent: unknown, name: string) => boolean;
  /** Members that are saved under another name. */
  readonly savedAs?: ReadonlyMap<string, string>;
}

/** True when everything that was sent was saved. Lists match entry by entry; records may hold more than was sent. */
export function contains(saved: unknown, sent: unknown, rule: SubsetRule, name = ''): boolean {
  if (Array.isArray(sent)) {
    return (
      Array.isArray(saved) &&
      saved.length === sent.length &&
      sent.every((entry, at) => contains(saved[at], entry, rule, name))
    );
  }
  if (!isRecord(sent)) return rule.same(saved, sent, name);
  return (
    isRecord(saved) &&
    Object.entries(sent).every(([member, value]) =>
      contains(saved[rule.savedAs?.get(member) ?? member], value, rule, member),
    )
  );
}
