/** Narrows the list of all features to one kind of business, and to what a visitor searches. */

const ALL = 'all';

const root = document.getElementById('all-features');
// A page without the list skips everything, so the other elements need to exist only beside it.
if (root) filter(root);

function filter(root: HTMLElement) {
  const inRoot = (selector: string) => [...root.querySelectorAll<HTMLElement>(selector)];
  const buttons = inRoot('[data-segment]');
  const cards = inRoot('.cap');
  const groups = inRoot('.cap-group');
  // Looked up in the whole document, since the reports need not lie inside the list.
  const reports = document.querySelectorAll<HTMLElement>('#reports [data-report]');
  const search = document.getElementById('capSearch') as HTMLInputElement;
  const countLine = document.getElementById('capCount') as HTMLElement;
  const empty = document.getElementById('capEmpty') as HTMLElement;
  let segment = ALL;

  // An element marked `all` fits every segment. One without `data-segments` shows only while no
  // segment is chosen.
  const fits = ({ dataset: { segments = '' } }: HTMLElement) =>
    segment === ALL || segments.split(' ').some((word) => word === segment || word === ALL);

  function apply() {
    // Every word must occur somewhere in the card, in any order and also as part of a longer word.
    // An empty search gives no words, so it hides nothing.
    const words = search.value.toLowerCase().split(/\s+/).filter(Boolean);
    for (const card of cards) {
      const text = card.textContent?.toLowerCase() ?? '';
      card.hidden = !fits(card) || words.some((word) => !text.includes(word));
    }
    // Must follow the loop over the cards, because it reads the `hidden` that was just set there.
    for (const group of groups) group.hidden = !group.querySelector('.cap:not([hidden])');
    // Reports follow the segment alone; the search doesn't touch them.
    for (const report of reports) report.hidden = !fits(report);

    const shown = cards.filter(({ hidden }) => !hidden).length;
    countLine.textContent = shown === cards.length ? `Showing all ${shown} capabilities` : countOf(shown);
    empty.hidden = shown > 0;
  }

  function countOf(shown: number) {
    const kind = buttons.find((button) => button.dataset.segment === segment)?.textContent ?? 'Everything';
    return `Showing ${shown} of ${cards.length} capabilities${segment === ALL ? '' : ` for ${kind}`}`;
  }

  function choose(chosen: HTMLElement) {
    segment = chosen.dataset.segment ?? ALL;
    for (const button of buttons) button.setAttribute('aria-pressed', String(button === chosen));
    apply();
  }

  for (const button of buttons) button.addEventListener('click', () => choose(button));
  search.addEventListener('input', apply);
  const asked = new URLSearchParams(location.search).get('for');
  // A `for` that names no button is ignored, and the full list shows.
  const first = buttons.find((button) => button.dataset.segment === asked);
  if (first) choose(first);
  else apply();
}
