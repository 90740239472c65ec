/*
 * Keeps a small set of double-entry books in memory for a visitor to try, and switches a sample
 * card between languages. A click leads to `post`, `reset` or `switchNet`, and each of them ends
 * in `render`, which draws the whole demo anew from the balances, the journal and the connection
 * flag. Nothing is stored or sent: an upload only clears the waiting marks in the journal. The
 * language card shares none of this state and starts even where the demo is absent.
 */
import {
  ACCOUNTS,
  type Account,
  amountOf,
  type DemoEvent,
  EVENTS,
  entryText,
  OPENING,
  openingLines,
  WORDS,
} from './demo-books.ts';

/** Of the home page: books to try, and a card that shows the application's words in each language. */

declare global {
  /** Language → English word → how the application says it. The build takes them from its texts. */
  const LANGUAGE_SAMPLE: Readonly<Record<string, Readonly<Record<string, string>>>>;
}

interface Entry {
  readonly label: string;
  readonly text: string;
  readonly isWaiting: boolean;
}

const SHOWN_ENTRIES = 5;

const section = document.getElementById('try');
if (section) startDemo(section);
startLanguageCard();

function startDemo(root: HTMLElement) {
  const words = WORDS[document.documentElement.lang === 'ur' ? 'ur' : 'en'];
  const opening: Entry = { label: words.opening, text: entryText(openingLines, words), isWaiting: false };
  let balances: Record<Account, number> = { ...OPENING };
  let journal: readonly Entry[] = [opening];
  let isOnline = true;

  const waiting = () => journal.filter(({ isWaiting }) => isWaiting).length;

  function post(kind: DemoEvent) {
    const { lines, needs } = EVENTS[kind];
    // All needs are checked before the first balance changes, so a refused event leaves books and
    // journal untouched. A balance that equals the need is enough.
    const short = needs.find(([account, amount]) => balances[account] < amount);
    if (short) return render(words.refused[short[0]]);

    const sums = { debit: 0, credit: 0 };
    for (const [side, account, amount] of lines) {
      // An amount on the side where the account grows is added, on the other side taken away. A
      // cash sale on the opening books brings cash to 6,200, stock to 19,200, sales to 1,200 and
      // cost of goods to 800.
      const grows = ACCOUNTS.some(([id, normal]) => id === account && normal === side);
      balances[account] += grows ? amount : -amount;
      sums[side] += amount;
    }
    const label = words.events[kind];
    journal = [...journal, { label, text: entryText(lines, words), isWaiting: !isOnline }];
    const posted = words.posted(label, amountOf(sums.debit), amountOf(sums.credit));
    render(isOnline ? posted : `${posted} ${words.savedHere}`);
  }

  function reset() {
    balances = { ...OPENING };
    journal = [opening];
    isOnline = true;
    render(words.openingStatus);
  }

  function switchNet() {
    isOnline = !isOnline;
    // Counted before the next line clears the marks, since afterwards the number for the message
    // would be zero.
    const uploaded = isOnline ? waiting() : 0;
    if (uploaded > 0) journal = journal.map((entry) => ({ ...entry, isWaiting: false }));
    if (!isOnline) render(words.switchedOff);
    else render(uploaded > 0 ? words.uploaded(uploaded) : words.nothingWaited);
  }

  // Without a message the status line keeps its text, so the first drawing leaves what the page
  // already says there.
  function render(message = '') {
    const write = (id: string, text: string) => {
      const place = document.getElementById(id);
      if (place) place.textContent = text;
    };
    const totals = { debit: 0, credit: 0 };
    const rows = ACCOUNTS.map(([account, side]) => {
      const balance = balances[account];
      // Each balance counts on its account's own side. After that first cash sale both totals are
      // 26,200: 6,200 + 19,200 + 800 against 25,000 + 1,200.
      totals[side] += balance;
      const name = Object.assign(document.createElement('th'), { scope: 'row', textContent: words.accounts[account] });
      const row = document.createElement('tr');
      row.append(name);
      // Both cells are made for every row to keep the columns aligned; the other side and a zero
      // balance stay blank.
      for (const column of ['debit', 'credit']) {
        const cell = document.createElement('td');
        if (column === side && balance !== 0) cell.textContent = amountOf(balance);
        row.append(cell);
      }
      return row;
    });
    document.getElementById('demoTb')?.replaceChildren(...rows);
    write('demoDr', amountOf(totals.debit));
    write('demoCr', amountOf(totals.credit));
    write('demoBalanced', words.balanced);
    write('demoGp', `Rs ${amountOf(balances.sales - balances.cogs)}`);
    write('demoKhata', `Rs ${amountOf(balances.khata)}`);
    write('demoStock', `Rs ${amountOf(balances.stock)}`);
    // Newest first, and only the last few. The number of waiting entries comes from the whole
    // journal, so it can be larger than what the list shows.
    const latest = journal.slice(-SHOWN_ENTRIES).reverse();
    document.getElementById('demoJournal')?.replaceChildren(...latest.map(itemOf));

    root.classList.toggle('demo-offline', !isOnline);
    document.getElementById('demoNet')?.setAttribute('aria-pressed', String(isOnline));
    write('demoNet', isOnline ? words.online : words.offline);
    write('demoQueue', waiting() > 0 ? `${waiting()} ${words.waiting}` : isOnline ? words.synced : words.selling);
    if (message) write('demoStatus', message);
  }

  function itemOf({ label, text, isWaiting }: Entry) {
    const item = document.createElement('li');
    if (isWaiting) item.className = 'queued';
    const head = document.createElement('strong');
    head.textContent = isWaiting ? `${label} · ${words.waiting}` : label;
    const lines = document.createElement('span');
    lines.textContent = text;
    item.append(head, lines);
    return item;
  }

  root.addEventListener('click', ({ target }) => {
    // One listener serves all the demo's buttons, also when the tap lands on an element inside
    // one. Apart from `reset`, the value must be a key of `EVENTS`, because the cast below checks
    // nothing.
    const kind = target instanceof Element && target.closest<HTMLElement>('[data-demo]')?.dataset.demo;
    if (kind === 'reset') reset();
    else if (kind) post(kind as DemoEvent);
  });
  document.getElementById('demoNet')?.addEventListener('click', switchNet);
  // Comes after the listeners, so that no control can be pressed before something answers it.
  for (const control of root.querySelectorAll('[disabled]')) control.removeAttribute('disabled');
  render();
}

function startLanguageCard() {
  Object.assign(globalThis, { KORVEL_LANGUAGE_SAMPLE: LANGUAGE_SAMPLE });
  const card = document.getElementById('langCard');
  if (!card) return;
  const buttons = document.querySelectorAll<HTMLElement>('[data-lang]');
  for (const button of buttons) {
    button.addEventListener('click', () => {
      const { lang = 'en' } = button.dataset;
      for (const other of buttons) other.setAttribute('aria-pressed', String(other === button));
      card.lang = lang;
      // Every sample language except English is laid out from right to left.
      card.dir = lang === 'en' ? 'ltr' : 'rtl';
      for (const label of card.querySelectorAll<HTMLElement>('[data-key]')) {
        // The key is the English word itself, so it stands in wherever a language has no sample
        // for it.
        const { key = '' } = label.dataset;
        label.textContent = LANGUAGE_SAMPLE[lang]?.[key] ?? key;
      }
    });
  }
}
