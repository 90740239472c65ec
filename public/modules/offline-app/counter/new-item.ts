import { offlineUpsertProduct } from '../../../../packages/database/posting/master-records.ts';
import { LONGEST_NAME } from '../../../../packages/shared/text-lengths.ts';
import { type PersonsPlace, personsPlace } from '../../../core/persons-place.ts';
import { newDocumentId } from '../../../services/document-identity.ts';
import { fieldId, moneyField, readFields, refuseField, textField } from '../../../services/forms/shell-form-runtime.ts';
import { type BookSync, deviceBookOpened } from '../../../shared/device-book.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { codeIn } from '../../../shared/scanned-code.ts';
import { knownName, textFinder } from '../../../shared/search-text.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/** Sells what nobody has entered yet: its name and its price are enough. What there is of it can be entered later. */
export interface NewItemFunctions {
  /** Shows the fields for a new item where the search has found none, and so `isWanted`. Call it whenever the goods were drawn. */
  offerNewItem(isWanted: boolean): void;
  /** Whoever types a name that nothing here has, and Enter, goes on with its price. False where something has it. */
  priceNewItem(text: string): boolean;
  /** What is done with the bill waits for an item that is still being entered. It hears whether that got there. */
  afterNewItem(act: (isThere: boolean) => void): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends NewItemFunctions {}
}

const FIELDS = {
  newName: textField('Item name', { needs: 'Enter an item name', max: LONGEST_NAME }),
  newPrice: moneyField('Selling price', { required: true, positive: true }),
};

const NEWS_PATIENCE_MS = 2_000;
const SAME_NAME =
  "SELECT id, name FROM products WHERE name = ? COLLATE NOCASE AND active = 1 AND sync_state <> 'deleted'";

export function installNewItem(shell: Shell): NewItemFunctions {
  const { $, D, COUNTER_STATE: bill } = shell;
  const form = $<HTMLFormElement>('#posNew');
  const host = $('#posNewFields');
  if (host)
    host.innerHTML = Object.entries(FIELDS)
      .map(([name, field]) => field.draw(fieldId(name), shell))
      .join('');
  const name = $<HTMLInputElement>(`#${fieldId('newName')}`);
  const price = $<HTMLInputElement>(`#${fieldId('newPrice')}`);
  /** What stands in the field without anybody having typed it there. */
  let proposed = '';
  /** The item that is on its way to the bill: whether it got there. */
  let adding: Promise<boolean> | undefined;
  /** The sync of the open book, once it was waited for. */
  let heard: BookSync | null = null;

  form?.addEventListener('submit', (event) => {
    event.preventDefault();
    shell.tap();
    // Enter leads on from the name to the price.
    if (name?.value.trim() && !price?.value) price?.focus();
    else adding ??= add().finally(() => (adding = undefined));
  });

  async function add(): Promise<boolean> {
    const place = personsPlace();
    const typed = readFields(shell, FIELDS);
    if (!typed || isListed(typed.newName, place)) return false;
    const owner = businessOwner();
    try {
      await deviceBookOpened();
      await hearNews();
      if (!owner.holds() || shell.bookLocked() || bill.saleReview || isListed(typed.newName, place)) return false;
      const item = enter(typed.newName, typed.newPrice);
      form?.reset();
      proposed = '';
      show('', place);
      shell.addLine(item.c);
      shell.queue();
      return shell.inCart(item.c) !== undefined;
    } catch (error) {
      return refuseField(shell, 'newName', reasonOf(error, 'The item was not saved. Try again.'), place);
    }
  }

  /** Shows an item that has this name already. The device book may know it a moment before the lists do. */
  function isListed(name: string, place: PersonsPlace): boolean {
    const wanted = knownName(name);
    const ahead = globalThis.ZarlenDB?.db?.all(SAME_NAME, [name.trim()]) ?? [];
    const known =
      D.items.find(({ n, arch }) => !arch && knownName(n) === wanted)?.n ??
      ahead.find(({ id }) => !D.items.some(({ uid }) => uid === id))?.name;
    if (known === undefined) return false;
    show(String(known), place);
    shell.toast(['{item} is on the list already, at its own price.', { item: String(known) }]);
    return true;
  }

  /** Right after the PIN: another device may have entered the very same since the last visit. A bad line holds up nobody for long. */
  async function hearNews(): Promise<void> {
    const { network, timers } = shell.platform;
    const sync = globalThis.ZarlenDB?.sync;
    if (!sync || sync === heard || !shell.S.online || !network.online()) return;
    heard = sync;
    const news = sync.triggerManualSync({ byItself: true }).catch(() => {});
    await Promise.race([news, timers.wait(NEWS_PATIENCE_MS)]);
    shell.callIfThere('refreshOfflineSalesBook');
  }

  /** Makes the item. Its record waits in the device book's queue, ahead of each sale that names it. */
  function enter(n: string, { minor, major }: { readonly minor: bigint; readonly major: string }): StockItem {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    if (!book) throw new Error('The books are not open yet. Your draft is kept.');
    const barcode = codeIn(bill.q);
    const [uid, c] = [newDocumentId(), shell.nextCode(D.items, 'ITM-')];
    const terms = { id: uid, sku: c, name: n, barcode: barcode || null, sellingPriceMinor: String(minor) };
    offlineUpsertProduct(book, { ...terms, costPriceMinor: 0, sellsUncounted: true });
    const sy = shell.platform.clock.iso();
    const item: StockItem = {
      uid,
      c,
      n,
      bc: barcode,
      g: 'General',
      p: major,
      k: '0',
      s: '0',
      t: 1,
      neg: 1,
      sy,
      so: sy,
    };
    D.items.push(item);
    return item;
  }

  /** Looks for this text among all goods. */
  function show(text: string, place: PersonsPlace): void {
    Object.assign(bill, { cat: 'All', q: text });
    shell.posAll();
    place.leadTo($('#posQ'), { preventScroll: true });
  }

  /** Where medicines are sold, the server says first whether something new is one. */
  const isRefused = () => !shell.S.online && globalThis.__ZarlenOfflineSales?.needsServer([newDocumentId()]) === true;
  // While goods are on their way here, the same thing may be among them.
  const mayEnter = () => shell.dailyMayCreate('item') && shell.bookExtent() === 'whole' && !isRefused();

  return {
    afterNewItem(act) {
      if (adding) void adding.then(act);
      else act(true);
    },

    priceNewItem(text) {
      const holds = textFinder(text);
      const isKnown = ({ n, c }: StockItem) => holds(n) || holds(c);
      if (codeIn(text) || !mayEnter() || shell.liveItems().some(isKnown) || !name) return false;
      form?.classList.remove('hide');
      proposed = text;
      name.value = text;
      price?.focus();
      // One may stand there that was meant for something else.
      price?.select();
      return true;
    },

    offerNewItem(isWanted) {
      const isOffered = isWanted && mayEnter();
      form?.classList.toggle('hide', !isOffered);
      if (!isOffered || !name || name.value !== proposed) return;
      const text = bill.q.trim();
      proposed = codeIn(text) ? '' : text;
      name.value = proposed;
    },
  };
}
