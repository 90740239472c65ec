import type { CaptionMapping } from '../../shared/uk/accounts-data.ts';
import { savedRows, showIf } from './accounts-fields.ts';
import type { SourceAccount } from './accounts-sources.ts';
import { inWords } from './fields.ts';
import type { Fields, PreparationTools } from './preparation-tools.ts';

/**
 * Under which caption of the accounts each account of the chart stands. Gives the mappings as they are chosen now, without the
 * accounts that have none.
 */
export function captionMappings(
  tools: PreparationTools,
  parent: HTMLElement,
  accounts: readonly SourceAccount[],
  /** The type of accounts that each caption is for. */
  captions: Fields,
  saved: Fields,
  /** The accounts that it names are unfolded: a chart has many more. */
  outstanding: readonly string[] = [],
): () => CaptionMapping[] {
  const group = tools.section(parent, 'Original accounts → reviewed captions');
  const mappings = new Map(savedRows(saved, 'mappings').map((mapping) => [mapping.account_id, mapping]));
  const readers = accounts.map(({ id: account_id, code, name, type }) => {
    const label = `${code} · ${name} (${type})`;
    const kept = mappings.get(account_id) ?? {};
    const offered = Object.keys(captions).filter((caption) => captions[caption] === type);
    const entry = tools.entry(group, label);
    entry.open = outstanding.some((text) => text.startsWith(`account_${code}_`));
    const caption = tools.select(
      entry,
      label,
      [['', 'Unmapped — material balances block review'], ...offered.map((one) => [one, inWords(one)] as const)],
      kept.caption,
    );
    /** Drawn with the first caption: a chart has hundreds of accounts. */
    let proof: ReturnType<PreparationTools['proof']> | undefined;
    const show = () => {
      if (caption.value) proof ??= tools.proof(entry, `Caption mapping review: ${code}`, kept);
      if (proof) showIf(caption.value !== '', proof.el);
    };
    caption.addEventListener('change', show);
    show();
    return () => (caption.value && proof ? { account_id, caption: caption.value, ...proof.read() } : []);
  });
  return () => readers.flatMap((read) => read());
}
