import { type ListSearch, openListSearch } from '../../../core/list-search.ts';
import { type ListView, writeRows } from '../../../core/long-list.ts';
import type { Phrase } from '../../../core/phrases.ts';
import { noteMarkup } from './party-markup.ts';

interface PeopleList<Row> {
  search: ListSearch<Row>;
  draw(): void;
}

const lists = new WeakMap<Element, PeopleList<unknown>>();

/** The most people among whom anybody is found without a search. */
const FEW = 8;

interface PeopleOptions<Row> {
  markupOf(row: Row): string;
  /** The text by which somebody is searched. */
  textOf(row: Row): string;
  /** What is said when there is nobody. */
  readonly none: Phrase;
  /** Keeps what was typed while the list is drawn into another element. */
  readonly view: ListView;
}

/** Writes people below each other, each the markup of one element, with a search above them. */
export function writePeople<Row>(host: HTMLElement | null, rows: readonly Row[], options: PeopleOptions<Row>): void {
  if (!host) return;
  const { markupOf, textOf, none, view } = options;
  const known = lists.get(host) as PeopleList<Row> | undefined;
  if (rows.length <= FEW && !view.typed) {
    known?.search.end();
    lists.delete(host);
    if (rows.length > 0) writeRows(host, rows, markupOf);
    else writeRows(host, [noteMarkup(none)], String);
    return;
  }
  const list: PeopleList<Row> = known ?? {
    search: openListSearch<Row>(host, view, () => list.draw()),
    draw() {},
  };
  lists.set(host, list as PeopleList<unknown>);
  list.search.of(rows, (all) => all.map(textOf));
  list.draw = () => writeRows(host, list.search.find(), markupOf, { isSearched: true });
  list.draw();
}
