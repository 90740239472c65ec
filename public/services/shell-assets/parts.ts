import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { sumsLine } from '../../core/sums-line.ts';

/**
 * What the screens of the shell are put together from. Each text is the key of its translation: it stands to the letter,
 * and whole, in an element of its own. Nothing from outside passes through here, so nothing is escaped.
 */

/** Two texts below each other, as a setting or an entry has them. */
export const lines = (title: string, line: string, ids: { title?: string; line?: string } = {}) =>
  `<span class="lines"><b${idOf(ids.title)}>${title}</b><small${idOf(ids.line)}>${line}</small></span>`;

/** A sentence with words in bold. It is translated as a whole, for languages that order their words differently. */
export const sentence = (markup: string) => `<p data-i18n="${markup.replace(/<\/?b>/g, '')}">${markup}</p>`;

export const button = (text: string, attributes: string) =>
  `<button type="button" class="btn" ${attributes}>${text}</button>`;

export const mainButton = (text: string, attributes: string) =>
  `<button type="button" class="btn btn--primary${/^(Add|New) /.test(text) ? ' adds' : ''}" ${attributes}>${text}</button>`;

/** A box to tick, with what is agreed to. */
export const tick = (id: string, text: string) =>
  `<button type="button" class="chk" id="${id}" role="checkbox" aria-checked="false"><i></i><span>${text}</span></button>`;

export const field = (id: string, label: string, attributes: string) =>
  labelled(id, label, `<input id="${id}" ${attributes}>`);

export const choice = (id: string, label: string, options: string, attributes = '') =>
  labelled(id, label, `<select id="${id}" ${attributes}>${options}</select>`);

export const labelled = (id: string, label: string, control: string) =>
  `<div class="fld"><label for="${id}">${label}</label>${control}</div>`;

interface SheetHead {
  title: string;
  titleId?: string;
  /** What a screen reader calls the sheet, where the title says less. */
  name?: string;
  /** The paragraph below the title. */
  lead?: string;
  /** A sheet that must be answered: a tap beside it doesn't close it. */
  mustAnswer?: boolean;
}

/** A panel that rises from the foot of the screen. A sheet whose title has an id is a dialog of that name. */
export function sheet(id: string, { title, titleId, name, lead = '', mustAnswer = false }: SheetHead, content: string) {
  const named = name ? `aria-label="${name}"` : `aria-labelledby="${titleId}"`;
  const dialog = titleId ? ` role="dialog" aria-modal="true" ${named}` : '';
  return `<div class="sheetwrap" id="${id}">
    <div class="sheetbg"${mustAnswer ? '' : ' data-close'}></div>
    <div class="sheet"${dialog}><div class="grab"></div><h4${idOf(titleId)}>${title}</h4>${lead}${content}</div>
  </div>`;
}

/** The paragraph below a title. */
export const sub = (text: string, id?: string) => `<p class="sub"${idOf(id)}>${text}</p>`;

/** The answers at the foot of a sheet or step. */
export const answers = (...buttons: string[]) => `<div class="answers">${buttons.join('')}</div>`;

interface PageHead {
  title: string;
  titleId?: string;
  /** What stands before the title, such as the way back. */
  before?: string;
  /** The line below the title, with its id where something rewrites it. */
  subtitle?: string;
  subtitleId?: string;
  actions?: string;
  /** The page that is on screen at the start. */
  on?: boolean;
}

/** A page of the main area. */
export function page(id: string, head: PageHead, ...content: string[]) {
  const { title, titleId, before = '', subtitle = '', subtitleId, actions, on = false } = head;
  return `<section class="page${on ? ' on' : ''}" id="p-${id}">
    <div class="phead">
      ${before}
      <div><h1${idOf(titleId)}>${title}</h1>${subtitle || subtitleId ? sub(subtitle, subtitleId) : ''}</div>
      ${actions ? `<div class="pa">${actions}</div>` : ''}
    </div>
    ${content.join('')}
  </section>`;
}

/** The title of a part of a page, and perhaps a link to where there is more of it. */
export const section = (title: string, link = '', id?: string) =>
  `<div class="sec"${idOf(id)}><h2>${title}</h2>${link}</div>`;

export const link = (text: string, attributes: string) =>
  `<button type="button" class="link" ${attributes}>${text}</button>`;

/** Label, id of the value, what stands below it, and its id where something rewrites it. */
type Figure = readonly [label: string, id: string, detail: string, detailId?: string];

/** A row of figures. They read "—" until the book has been asked. */
export const figures = (tiles: readonly Figure[]) => `<div class="kpis">${tiles.map(figureTile).join('')}</div>`;

/** The same above a list, which is what people come for. */
export const sums = (tiles: readonly Figure[]) => sumsLine(tiles.map(figureTile)).markup;

const figureTile = ([label, id, detail, detailId]: Figure) =>
  `<div class="kpi">
    <div class="kpi-h"><span class="kpi-l">${label}</span></div>
    <div class="kpi-v" id="${id}">—</div>
    <div class="kpi-d"${idOf(detailId)} data-i18n-auto>${detail}</div>
  </div>`;

type Column = string | { readonly figures: Phrase };

/** A column of figures: its heading and cells end at the same edge. */
export const num = (heading: Phrase): Column => ({ figures: heading });

/** A table without rows yet, in a card in which it can be pushed sideways. A column without a heading holds buttons. */
export const table = (id: string, ...columns: Column[]) =>
  card(`<div class="scroll">${tableMarkup('table', id, columns)}</div>`);

/**
 * The same for records, as pages that work with the server list them: see `recordTable`. In its rows the cell that names the record
 * has the class `named`, and what it comes to `sum`: a phone shows those two first.
 */
export function register(id: string, ...columns: Column[]) {
  const figures = columns.filter((column) => typeof column !== 'string');
  // Texts wrap, and amounts don't: several of them take the place of one column more.
  const room = columns.length + Number(figures.length > 2);
  const rows = tableMarkup('table mobile-report-table', id, columns);
  return card(`<div class="table-wrap" data-columns="${room}">${rows}</div>`);
}

const tableMarkup = (kind: string, id: string, columns: readonly Column[]) =>
  `<table class="${kind}" id="${id}">
    <thead><tr>${columns.map(columnHead).join('')}</tr></thead><tbody></tbody>
  </table>`;

function columnHead(column: Column) {
  if (column === '') return '<td></td>';
  return typeof column === 'string' ? `<th>${column}</th>` : `<th class="num">${inMarkup(column.figures).markup}</th>`;
}

export const card = (content: string) => `<div class="card">${content}</div>`;

export const note = (content: string) => `<div class="note">${content}</div>`;

/** A block of settings. */
export const block = (title: string, lead: string, content: string, attributes = 'class="set"') =>
  `<section ${attributes}>
    <div class="set-h"><h2>${title}</h2>${lead && sub(lead)}</div>
    <div class="set-b">${content}</div>
  </section>`;

interface Switch {
  /** The setting that it turns on and off. */
  toggle?: string;
  icon?: string;
  off?: boolean;
  ids?: { title?: string; line?: string };
}

/** A setting that is on or off. */
export function option(title: string, line: string, { toggle, icon = '', off = false, ids = {} }: Switch = {}) {
  const setting = toggle ? ` data-toggle="${toggle}"` : '';
  return `<button type="button" class="opt${off ? '' : ' on'}" role="switch" aria-checked="${!off}"${setting}>
    ${icon}${lines(title, line, ids)}<i class="sw"></i>
  </button>`;
}

/** Id, value, title, line. */
type Alternative = readonly [id: string, value: string, title: string, line: string];

/** One of a few. The first is chosen at the start, unless the question is open. */
export const alternatives = (name: string, label: string, tiles: readonly Alternative[], { isOpen = false } = {}) =>
  `<div class="seg" role="radiogroup" aria-label="${label}">${tiles
    .map(
      ([id, value, title, line], at) =>
        `<input type="radio" name="${name}" id="${id}" value="${value}"${at === 0 && !isOpen ? ' checked' : ''}>
        <label for="${id}">${lines(title, line)}</label>`,
    )
    .join('')}</div>`;

/** How many records wait, large, with what that means. */
export const count = (id: string, title: string, line: string, lineId?: string) =>
  `<div class="count"><b id="${id}">—</b>${lines(title, line, lineId ? { line: lineId } : {})}</div>`;

function idOf(id: string | undefined) {
  return id ? ` id="${id}"` : '';
}
