import { element } from '../../core/element.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { PostedJournal, SourceLine } from '../../shared/uk/accounts-data.ts';
import { chooseLate } from './accounts-choices.ts';
import { type EvidenceEditor, evidenceRows } from './accounts-evidence-parts.ts';
import { savedRows, savedText } from './accounts-fields.ts';
import { findJournal, isWithin, signedEffect } from './accounts-sources.ts';
import { inWords } from './fields.ts';
import type { Fields } from './preparation-tools.ts';

interface SourceLines<Movement> {
  readonly title: string;
  readonly movements: readonly Movement[];
  /** The accounts that the schedule's row chooses now. */
  readonly accountIds: () => readonly (string | null)[];
  /** What a line of these accounts most likely is, for people to look at. */
  readonly proposed: (line: OfferedLine) => Movement;
}

/** The posted lines behind one row of a schedule, each with the movement that it is part of. */
export function sourceLines<Movement extends SourceLine['component']>(
  editor: EvidenceEditor,
  parent: HTMLElement,
  saved: Fields,
  { title, movements, accountIds, proposed }: SourceLines<Movement>,
): () => SourceLine[] {
  const { helpers, tools } = editor;
  const lists = new Set<HTMLSelectElement>();
  const movementChoices = movements.map((movement) => [movement, inWords(movement)] as const);

  function draw(row: HTMLElement, kept: Fields): () => SourceLine {
    const [journalId, lineId] = [savedText(kept, 'journal_id'), savedText(kept, 'line_id')];
    const key = lineId && keyOf(journalId, lineId);
    const offer = lineOf(editor, key);
    const text = offer ? labelOf(editor, offer) : `Original journal line unavailable: ${lineId}`;
    const choices = [['', 'Choose an original journal line'], ...(key ? [[key, text] as const] : [])] as const;
    const line = helpers.select(row, 'Original journal line', choices, key, true);
    lists.add(line);
    chooseLate(line, 'Original journal line', tools.entries?.length ?? 0, () => offeredLines(editor));
    const component = helpers.select(
      row,
      'Schedule movement',
      [['', 'Choose the movement'], ...movementChoices],
      kept.component,
      true,
    );
    const effect = tools.node('p');
    row.append(effect);
    const show = () => {
      effect.textContent = effectText(lineOf(editor, line.value), line.value);
    };
    line.addEventListener('change', show);
    show();

    return () => {
      tools.check();
      const chosen = lineOf(editor, line.value) ?? tools.fail('Choose an available original journal line.');
      if (!accountIds().includes(chosen.line.account_id)) {
        tools.fail('Choose a source line belonging to the schedule’s selected accounts.');
      }
      return {
        journal_id: chosen.journal.id,
        line_id: chosen.line.id,
        component:
          movements.find((movement) => movement === component.value) ??
          tools.fail('Choose the schedule movement for each original line.'),
        debit_minus_credit_minor: chosen.effect,
      };
    };
  }

  const group = helpers.section(parent, title);
  const rows = evidenceRows(editor, group, 'source line', savedRows(saved, 'source_lines'), draw, 2000);

  /** A year has a line for each month of each asset: nobody looks them up one by one. */
  function addAll(): string {
    const accounts = accountIds();
    const shown = new Set([...lists].filter(({ isConnected }) => isConnected).map(({ value }) => value));
    const offered = linesWithin(editor);
    const isBroughtIn = ({ source_type }: PostedJournal) => source_type === 'opening_balance';
    const broughtIn = new Set(offered.flatMap(({ journal }) => (isBroughtIn(journal) ? journal.id : [])));
    // What the business brought into its book is part of the opening balance, and what took it back in the same year is, too.
    const missing = offered
      .filter(({ journal }) => !broughtIn.has(journal.id) && !broughtIn.has(journal.reversal_of ?? ''))
      .filter(({ journal, line }) => accounts.includes(line.account_id) && !shown.has(keyOf(journal.id, line.id)));
    const before = rows.count;
    // The rows come to the page together: whatever watches it looks once, not at each of thousands.
    const place = element('div', {});
    group.replaceWith(place);
    for (const offer of missing) {
      rows.add({ journal_id: offer.journal.id, line_id: offer.line.id, component: proposed(offer) });
    }
    place.replaceWith(group);
    group.dispatchEvent(new Event('change', { bubbles: true }));
    return `Lines added: ${rows.count - before} of ${missing.length}. Check the movement of each.`;
  }

  const said = element('p', { role: 'status' });
  const all = helpers.button('Add all lines of the selected accounts', () => {
    try {
      said.textContent = addAll();
    } catch (error) {
      said.textContent = reasonOf(error);
    }
    all.focus();
  });
  group.append(all, said);
  return rows.read;
}

function effectText(offer: OfferedLine | undefined, key: string): string {
  if (offer) return `Original signed effect: ${offer.effect} GBP pence`;
  return key
    ? 'Original journal line unavailable. Choose its retained original.'
    : 'Choose a source to inspect its original signed amount.';
}

/** A line that moved an account within the period. */
interface OfferedLine {
  readonly journal: PostedJournal;
  readonly line: PostedJournal['lines'][number];
  readonly effect: string;
}

const keyOf = (journalId: string, lineId: string) => `${journalId} ${lineId}`;

const labelOf = ({ tools }: EvidenceEditor, { journal, line }: Pick<OfferedLine, 'journal' | 'line'>) =>
  `${tools.labelJournal(journal)} · ${tools.labelAccount(line.account_id)} · line ${line.id}`;

function lineOf({ tools, period }: EvidenceEditor, key: string): OfferedLine | undefined {
  const [journalId = '', lineId] = key.split(' ');
  const journal = findJournal(tools.entries, journalId);
  const line = journal?.lines.find(({ id }) => id === lineId);
  if (!journal || !line || !isWithin(journal.entry_date, period)) return undefined;
  const effect = signedEffect(line);
  return effect === undefined || effect === '0' ? undefined : { journal, line, effect };
}

type LineChoices = readonly (readonly [key: string, label: string])[];

const offers = new WeakMap<EvidenceEditor, LineChoices>();

/** What all lists of lines offer, made when the first one is opened. */
function offeredLines(editor: EvidenceEditor): LineChoices {
  const known = offers.get(editor);
  if (known) return known;
  const choices = linesWithin(editor).map(
    (offer) => [keyOf(offer.journal.id, offer.line.id), labelOf(editor, offer)] as const,
  );
  offers.set(editor, choices);
  return choices;
}

/** A line that isn't exact is left out, and that is said. */
function linesWithin({ tools, period }: EvidenceEditor): OfferedLine[] {
  const lines = (tools.entries ?? [])
    .filter(({ entry_date }) => isWithin(entry_date, period))
    .flatMap((journal) => journal.lines.map((line) => ({ journal, line, effect: signedEffect(line) })));
  if (lines.some(({ effect }) => effect === undefined)) {
    tools.notice.textContent = 'Exact original journal line amounts are unavailable.';
  }
  return lines.flatMap(({ effect, ...line }) => (effect && effect !== '0' ? { ...line, effect } : []));
}
