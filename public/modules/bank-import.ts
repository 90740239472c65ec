/*
 * Brings a bank statement in, in two requests to the same address: a dry run that gives a preview,
 * and the import itself. `askPreview` gathers the file or the pasted text with the settings and
 * keeps the body, the token and the totals of a good answer in `previewed`. `bringIn` can only
 * send what is kept there. Anything that changes what would be read goes through `discard`, which
 * drops the preview and raises `revision`, so that late answers are ignored. The rest of the code
 * turns the server's answers into markup.
 */
import { isSignedDigits } from '../../packages/shared/exact-text.ts';
import { actionButton, serveActions } from '../components/actions.ts';
import { wordOptions } from '../components/filters.ts';
import { majorText, minorMoney } from '../components/operations/amounts.ts';
import type { Place } from '../components/page.ts';
import { recordTable } from '../components/record-table.ts';
import { element } from '../core/element.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../core/phrases.ts';
import { refusalText } from '../core/refusal-text.ts';
import { fmt, html, safeHtml } from '../core.ts';
import { fieldsOf, isList, isText } from '../services/answers/answer-reading.ts';
import { ungrouped } from '../services/exact-input.ts';
import { LIST_FILES, workbookOnly } from '../services/files/list-text.ts';
import { amountMinor } from '../services/financial-summary.ts';
import {
  type BankColumn,
  type BankPreview,
  commitBody,
  type ImportBody,
  type ImportOptions,
  importBody,
  importSucceeded,
  type KeptPreview,
  PREVIEW_TOTALS,
  type PreviewTotals,
  validateBankPreview,
} from '../services/imports/bank-import-contract.ts';
import { definiteRefusal } from '../shared/api-error.ts';
import { toBase64 } from '../shared/base64.ts';
import { markSaved } from '../shared/dismissal.ts';
import { codeOf, reasonOf } from '../shared/reason-of.ts';
import { DATE_FORMATS } from '../shared/statement-dates.ts';

export { commitBody, importBody, importSucceeded };

/**
 * The account and its currency are functions, because the person may choose another account while
 * a request is out. They are asked again before and after each one.
 */
interface ImportPlace {
  readonly page: Place;
  /** The account that the page has chosen now. */
  readonly bankAccountId: () => string | null;
  readonly currency: () => string | undefined;
}

const ENCODINGS = [
  ['utf-8', 'UTF-8 (most banks)'],
  ['windows-1252', 'Windows (Excel, older exports)'],
] as const;
const SEPARATORS = [
  ['.', '1,234.56'],
  [',', '1.234,56'],
] as const;
/**
 * The first word of each pair is the key in `mapping` and, behind `column_`, the name of its list
 * in the form. `map` depends on that.
 */
const COLUMNS: readonly (readonly [BankColumn, string])[] = [
  ['date', 'Date'],
  ['amount', 'Amount (signed)'],
  ['debit', 'Money out (debit)'],
  ['credit', 'Money in (credit)'],
  ['description', 'Description'],
  ['reference', 'Reference'],
  ['transaction_id', 'Bank transaction id'],
];
const NOT_THERE = '— not in this file —';
/**
 * Limits the lists of repeated and late rows; their headings still count all.
 */
const ROWS_SHOWN = 20;
/** The preview can't be used again. */
const STALE: ReadonlySet<unknown> = new Set(['STATEMENT_PREVIEW_STALE', 'PREVIEW_TOKEN_REQUIRED']);

/**
 * Brings the statement of a bank in. The server reads the file; what the person has seen of it is stored by the very request of
 * the preview, or not at all.
 */
export function mountBankImport(host: HTMLElement, { page, bankAccountId, currency }: ImportPlace): void {
  const form = element('form', { class: 'card bank-stack', autocomplete: 'off' });
  // The browser would otherwise check the form itself. `askPreview` asks for the one check that is
  // needed.
  form.noValidate = true;
  form.innerHTML = formMarkup();
  host.replaceChildren(form);
  // Mounting again replaces the form in the host, so an answer meant for the old one finds it
  // disconnected and is dropped.
  const isCurrent = () => form.isConnected && page.active();
  // Stands inside the form. That is why `typed` also finds the fields drawn with a preview: the
  // columns, the expected rows and the expected net.
  const preview = part(form, '[data-preview]');
  const picker = part<HTMLInputElement>(form, '[type="file"]');
  const typed = (name: string) => String(new FormData(form).get(name) ?? '').trim();
  let file: { readonly picked: File; readonly content: Pick<ImportOptions, 'file' | 'text'> } | undefined;
  /** The file that is read now. */
  let reading: File | undefined;
  let mapping: Partial<Record<BankColumn, string>> = {};
  /** The form in which this file writes its days, once the person has said which day one of them is. */
  let daysSaid = '';
  let previewed: KeptPreview | undefined;
  /** Rises with everything that changes what would be read; an older answer is dropped. */
  let revision = 0;
  /** The revision whose preview is on its way. */
  let onItsWay: number | undefined;

  // The message appears only where it replaces something: a finished preview, or one on its way
  // for the present revision. A refusal that is being read stays. The test has to come before the
  // revision rises, or a preview on its way would no longer be recognised.
  function discard(why: Phrase = 'Something has changed since the preview. Preview again.'): void {
    if (previewed || onItsWay === revision) tell(preview, why);
    revision += 1;
    previewed = undefined;
  }

  // Forgets what belonged to the file before: its content, the columns and the answer about its
  // days. Called without a file it does just that.
  async function chooseFile(picked: File | undefined): Promise<void> {
    discard();
    file = undefined;
    mapping = {};
    daysSaid = '';
    // Marks whose turn it is. If a second file is picked while the first is still being read, the
    // first no longer equals `reading`, and its content, its error and its clean-up are all passed
    // over.
    reading = picked;
    if (!picked) return;
    try {
      const bytes = await picked.arrayBuffer();
      const workbook = await workbookOnly(bytes);
      // The server reads the letters of what is text already.
      const content = workbook === null ? { file: toBase64(new Uint8Array(bytes)) } : { text: workbook };
      if (reading === picked) file = { picked, content };
    } catch (error) {
      if (reading === picked) page.toast(reasonOf(error), 'error');
    } finally {
      if (reading === picked) reading = undefined;
    }
  }

  // Checks what is missing, then asks for the dry run and draws either the preview or the refusal.
  // A chosen file goes before pasted text.
  async function askPreview(): Promise<void> {
    const id = bankAccountId();
    const text = typed('paste');
    // While a file is being read `file` is still undefined, so pasted text would be sent in its
    // place.
    if (reading) return page.toast('Wait for the statement file to finish reading', 'warn');
    if (!id) return page.toast('Select a bank account first', 'warn');
    if (!file && !text) return page.toast('Choose a file or paste the statement', 'warn');
    if (!part<HTMLInputElement>(form, '[name="closing"]').reportValidity()) return;
    if (file && !(await isUnchanged(file.picked))) {
      // With the field emptied, picking the same file counts as a change again. `chooseFile` then
      // drops the old content.
      picker.value = '';
      void chooseFile(undefined);
      return page.toast('The file has changed since you chose it. Choose it again.', 'warn');
    }
    tell(preview, 'Reading the statement…');
    previewed = undefined;
    // Raised here and not by `discard`, whose message would replace the one just shown. If this
    // preview is number 5 and the person asks again, the next is 6, and the answer to 5 is dropped
    // on arrival.
    revision += 1;
    const own = revision;
    onItsWay = own;
    // Asked again after every wait: the form still stands, nothing has changed and the same
    // account is chosen.
    const isWanted = () => isCurrent() && own === revision && bankAccountId() === id;
    const name = file?.picked.name;
    try {
      // Made inside the `try`, so that a fault found on the device is shown in the same place as a
      // refusal by the server.
      const asked = importBody({
        bankAccountId: id,
        ...(file?.content ?? { text }),
        encoding: typed('encoding'),
        dateFormat: typed('date_format'),
        decimalSeparator: typed('decimal_separator'),
        mapping,
        openingMinor: typedMinor('opening'),
        closingMinor: typedMinor('closing'),
        dryRun: true,
      });
      const answer = await page.post('/bank/statements/import', asked);
      if (!isWanted()) return;
      const read = validateBankPreview(answer);
      // The body is kept as it was previewed, without `dry_run`. The import is built from it and
      // not from the form, which may say something else by then.
      const { dry_run: _, ...body } = asked;
      previewed = { body, token: read.preview_token, totals: totalsOf(read) };
      // Asks about the days only as long as the person hasn't settled this very format for this
      // statement.
      preview.innerHTML = previewMarkup(read, name, mapping, daysSaid !== typed('date_format'));
      const rows = read.preview.map(readPreviewRow);
      if (rows.length > 0) rowsTable(read.currency).draw(part(preview, '[data-rows]'), { rows });
    } catch (error) {
      if (isWanted()) preview.innerHTML = refusalMarkup(error, mapping);
    } finally {
      // Who has chosen another account meanwhile still reads that the statement is being read.
      if (own === revision && bankAccountId() !== id) discard();
      // After `discard`, which needs the mark to know that a preview was on its way. An older
      // request leaves the mark of a newer one alone.
      if (onItsWay === own) onItsWay = undefined;
    }
    // On a phone the preview stands below the form, out of sight.
    if (isWanted()) preview.scrollIntoView();
  }

  async function bringIn(): Promise<void> {
    const button = part<HTMLButtonElement>(preview, '[data-act="import"]');
    // One press sends one import: the button is off from the moment the request leaves.
    if (button.disabled) return;
    // Held locally, because `previewed` may be dropped while the answer is awaited, and the answer
    // has to be compared with what was sent.
    const kept = previewed;
    if (!kept) return page.toast('Preview the statement again before importing', 'warn');
    const isSameAccount = () => bankAccountId() === kept.body.bank_account_id;
    if (!isSameAccount()) {
      discard();
      return page.toast('The bank account changed since the preview. Preview again.', 'warn');
    }
    const expectedNet = typedMinor('expected_net');
    // `typedMinor` gives back unreadable text as it is, so anything but digits with a sign shows
    // up here, with the person's own words in the message.
    if (expectedNet && !isSignedDigits(expectedNet)) return page.toast([NO_AMOUNT, { text: expectedNet }], 'warn');
    let body: ImportBody;
    try {
      // Has a `try` of its own, as nothing has been sent yet: the button stays on and the person
      // can correct the expected numbers.
      body = commitBody(kept, { expectedRows: typed('expected_rows'), expectedNet });
    } catch (error) {
      return page.toast(reasonOf(error), 'warn');
    }
    button.disabled = true;
    try {
      const answer = await page.post('/bank/statements/import', body);
      if (!isCurrent()) return;
      // Goes to the `catch` below like a failed request, since an answer that doesn't fit the
      // preview proves nothing about what was stored.
      if (!importSucceeded(answer, kept)) throw new Error(UNCONFIRMED);
      // The import did succeed, but `currency()` now belongs to another account, so the note with
      // the net amount is left out.
      if (!isSameAccount()) {
        discard();
        return page.toast('Statement imported');
      }
      previewed = undefined;
      addNote(importedText(fieldsOf(answer), currency()));
      markSaved(form);
      page.toast('Statement imported');
    } catch (error) {
      if (!isCurrent()) return;
      const isRefused = definiteRefusal(error);
      // A plain refusal leaves the preview valid, and the button comes on again, as after a wrong
      // number of expected rows. If the outcome is unknown or the preview is stale, it is dropped:
      // the import can't be repeated blindly, and a new preview shows whether the file is already
      // in.
      const isOver = !isRefused || STALE.has(codeOf(error));
      if (isOver) previewed = undefined;
      else button.disabled = false;
      const reason = say(reasonOf(error));
      addNote(
        [
          isRefused ? 'Nothing was imported: {reason}' : 'It isn’t known whether the statement was imported: {reason}',
          { reason },
        ],
        isOver,
      );
    }
  }

  // `asksAgain` has three states: left out, the note tells of success; false is a failure after
  // which the same preview still serves; true is one that needs a new preview. The note is put
  // above the preview, which stays readable.
  function addNote(phrase: Phrase, asksAgain?: boolean): void {
    const isFailure = asksAgain !== undefined;
    const again = asksAgain ? inMarkup('Preview again before importing.') : '';
    preview.insertAdjacentHTML(
      'afterbegin',
      html`<p class="${isFailure ? 'report-error' : 'note'}" role="${isFailure ? 'alert' : 'status'}">${inMarkup(phrase)} ${again}</p>`,
    );
    preview.scrollIntoView({ block: 'nearest' });
  }

  /** The minor units of an amount as it stands on the paper. Any other text stays as it is, and is refused later. */
  function typedMinor(name: string): string {
    // Reads a comma before one or two last digits as the decimal sign and drops the points before
    // it: 1.234,56 becomes 1234.56. In 1,234 three digits follow, so the text is left as it is for
    // `ungrouped`.
    const text = typed(name).replace(
      /^(-?[\d.]+),(\d\d?)$/,
      (_, whole, rest) => `${whole.replaceAll('.', '')}.${rest}`,
    );
    try {
      // Passed on as text, because JSON can't hold a bigint.
      return String(amountMinor(ungrouped(text), currency()));
    } catch {
      return text;
    }
  }

  form.addEventListener('input', ({ target }) => {
    const { name = '' } = target as HTMLInputElement;
    // Just the fields that change how the statement is read. The expected rows and net are
    // compared at the import, and new columns count once `map` is pressed, so typing in those
    // keeps the preview.
    if (/^(paste|opening|closing|encoding|date_format|decimal_separator)$/.test(name)) discard();
    // Other text is another statement, and what was said about its days no longer holds.
    if (name === 'paste') daysSaid = '';
  });
  picker.addEventListener('change', () => chooseFile(picker.files?.[0]));
  // So browsers call it when the same file is chosen again, which may be corrected by now.
  picker.addEventListener('cancel', () => {
    const [picked] = picker.files ?? [];
    // The same file with the same time of change is left alone. A newer time means that it was
    // saved again, so it is read anew.
    if (picked?.lastModified !== file?.picked.lastModified) void chooseFile(picked);
  });
  // Pressing Enter in a field would otherwise send the form and leave the page.
  form.addEventListener('submit', (event) => event.preventDefault());
  // Whoever presses again while a preview is on its way has corrected something since.
  const askAnew = () => void askPreview();
  serveActions(page, form, {
    preview: askAnew,
    map() {
      // Has to be read before the preview is asked for, since that replaces the part in which
      // these lists stand. A column marked as not in the file is kept as an empty text.
      mapping = Object.fromEntries(COLUMNS.map(([column]) => [column, typed(`column_${column}`)]));
      askAnew();
    },
    import: bringIn,
    days(format) {
      // Setting the value by code raises no `input` event, so nothing is discarded here;
      // `askPreview` raises the revision itself. With `daysSaid` equal to the list, the question
      // isn't put again.
      part<HTMLSelectElement>(form, '[name="date_format"]').value = format;
      daysSaid = format;
      askAnew();
    },
  });
}

const NO_AMOUNT = 'It says "{text}". Write the amount alone, such as 1250.50.';
const UNCONFIRMED = 'It isn’t known whether the statement was imported. Look at the list before you import it again.';

/** Browsers refuse to read a file that was saved anew since it was chosen. */
const isUnchanged = (picked: File) =>
  picked
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => true,
      () => false,
    );

/**
 * Keeps the figures against which the answer to the import is checked. The cast is needed because
 * `Object.fromEntries` loses the names of the keys.
 */
const totalsOf = (read: BankPreview) =>
  Object.fromEntries(PREVIEW_TOTALS.map((name) => [name, read[name]])) as unknown as PreviewTotals;

/**
 * `BigInt` throws on a missing value or on text such as 12.5. The raw value is then shown as minor
 * units, so that one odd figure doesn't spoil the whole preview.
 */
function amountText(minor: unknown, currency: string): string {
  try {
    return minorMoney(BigInt(String(minor)), currency);
  } catch {
    return `${minor} ${say('(minor units)')}`;
  }
}

function importedText(
  { line_count, duplicate_lines_collapsed, stored_net_minor }: ReturnType<typeof fieldsOf>,
  code = '',
) {
  const values = { count: Number(line_count), net: amountText(stored_net_minor, code) };
  // A missing or unreadable number counts as no repeats, and the shorter sentence is used.
  const repeats = Number(duplicate_lines_collapsed) || 0;
  const message: Phrase =
    repeats > 0
      ? [
          'Imported {count} line(s); {repeats} repeated bank transaction(s) stored once. Net {net}. Match them on the Statement Matcher tab.',
          { ...values, repeats },
        ]
      : ['Imported {count} line(s). Net {net}. Match them on the Statement Matcher tab.', values];
  return message;
}

// What the server read

function refusalMarkup(error: unknown, chosen: Partial<Record<BankColumn, string>>): string {
  // Where the refusal names the headings of the file, the person can say which column is which.
  // Without them there is just the reason.
  const { headers } = fieldsOf(fieldsOf(error).body);
  const reason = reasonOf(error) || 'The statement could not be read.';
  return html`<p class="report-error" role="alert">${inMarkup(reason)}</p>
    ${safeHtml(isList(headers) ? html`<p>${inMarkup('Tell us which column holds what:')}</p>${mappingMarkup(headers, chosen)}` : '')}`;
}

function mappingMarkup(headers: readonly unknown[], chosen: Readonly<Partial<Record<BankColumn, unknown>>>) {
  const fields = COLUMNS.map(([column, label]) => {
    // A heading is selected by its text. If none matches, the empty option in front stays chosen.
    const options = headers.map(
      (heading) =>
        html`<option dir="auto" data-no-i18n value="${heading}" ${safeHtml(heading === chosen[column] ? 'selected' : '')}>${heading}</option>`,
    );
    return html`<label class="f">${inMarkup(label)}<select name="column_${column}">
      <option value="" data-i18n="${NOT_THERE}">${say(NOT_THERE)}</option>${safeHtml(options.join(''))}</select></label>`;
  });
  return safeHtml(
    html`<div class="grid2">${safeHtml(fields.join(''))}</div>
      <p>${safeHtml(actionButton('map', 'Preview again with these columns'))}</p>`,
  );
}

function previewMarkup(
  read: BankPreview,
  name: string | undefined,
  mapping: Partial<Record<BankColumn, string>>,
  asksDays: boolean,
): string {
  const { currency, source_row_count, valid_row_count, provider_repeat_count, already_imported, delimiter } = read;
  const amount = (minor: unknown) => amountText(minor, currency);
  const count = Number(source_row_count);
  const repeats = Number(provider_repeat_count);
  // The first ten characters are the day: 2026-01-15T08:30 gives 2026-01-15.
  const importedAt = already_imported ? String(fieldsOf(already_imported).imported_at).slice(0, 10) : '';
  const days = asksDays && read.unclear_day ? fieldsOf(read.unclear_day) : undefined;
  const pending = Number(read.pending_count);
  // Any one of these turns the import off: an open question about the days, a refused row, a file
  // that is already in, or no valid row. A single error among 40 rows therefore holds back all 40.
  const isBlocked =
    days !== undefined || Number(read.error_count) > 0 || importedAt !== '' || Number(valid_row_count) === 0;
  // A tab can't be seen between brackets, so it is named.
  const separator = delimiter === '\t' ? say('tab') : String(delimiter);
  const shown = Math.min(read.preview.length, 200);
  return html`<h3>${name ? ownText(name) : inMarkup('Pasted statement')}: ${inMarkup(['{count} row(s) read', { count }])}</h3>
    ${safeHtml(
      importedAt &&
        html`<p class="report-error" role="alert">${inMarkup([
          'This exact file was already imported on {date}. Importing it again is refused.',
          { date: importedAt },
        ])}</p>`,
    )}
    <p>${inMarkup([
      'Money in {in} · Money out {out} · Net {net}',
      { in: amount(read.inflow_minor), out: amount(read.outflow_minor), net: amount(read.source_net_minor) },
    ])}
      ${repeats > 0 ? inMarkup(['· {count} repeated bank transaction(s) will be stored once', { count: repeats }]) : ''}</p>
    <details><summary>${inMarkup(['Columns used ({separator}-separated)', { separator }])}</summary>
      ${mappingMarkup(read.headers, { ...fieldsOf(read.columns), ...filled(mapping) })}</details>
    ${safeHtml(pending > 0 ? html`<p class="note">${inMarkup([PENDING, { count: pending }])}</p>` : '')}
    ${safeHtml(days ? daysMarkup(days) : '')}
    ${safeHtml(problemsMarkup(read))}
    ${safeHtml(rowsMarkup(read.possible_duplicates, ALIKE, amount))}
    ${safeHtml(rowsMarkup(read.reconciled_rows, LATE, amount))}
    ${safeHtml(shown > 0 ? html`<h3>${inMarkup(['First {count} row(s)', { count: shown }])}</h3>` : '')}
    <div data-rows></div>
    <div class="grid2">
      <label class="f">${inMarkup('Rows on the paper statement (optional)')}<input name="expected_rows" inputmode="numeric" dir="ltr" data-no-voice></label>
      <label class="f">${inMarkup('Money in less money out (optional)')}<input name="expected_net" inputmode="decimal" dir="ltr" data-no-voice placeholder="${majorText(read.source_net_minor, currency)}"></label>
    </div>
    <p>${safeHtml(
      actionButton('import', ['Import {count} row(s)', { count: Number(valid_row_count) }], {
        isMain: true,
        isOff: isBlocked,
        posts: '/bank/statements/import',
      }),
    )}</p>`;
}

const PENDING = '{count} row(s) are pending: the bank has not booked them yet, so they are left out.';

/** Asked where every day of the statement could be another one, too. */
function daysMarkup({ line, date, date_format, other_date, other }: ReturnType<typeof fieldsOf>): string {
  // Each button carries its format in `data-record`, which reaches `days` as its argument. For
  // 03/04 one button offers 3 April and the other 4 March; the person picks a day and needn't know
  // the formats.
  const choices = [
    [date_format, date],
    [other, other_date],
  ].map(
    ([format, day]) =>
      html`<span data-record="${format}">${safeHtml(actionButton('days', ['It is {date}', { date: fmt.date(day) }]))}</span>`,
  );
  return html`<p role="alert"><b>${inMarkup(['Which day is in line {line}?', { line: Number(line) }])}</b></p>
    <p class="answers">${safeHtml(choices.join(' '))}</p>`;
}

/**
 * Drops the empty choices, so that they don't cover what the server found. With `debit` left empty
 * by the person and found as "Out" by the server, the list shows "Out".
 */
const filled = (mapping: Partial<Record<BankColumn, string>>) =>
  Object.fromEntries(Object.entries(mapping).filter(([, heading]) => heading));

function problemsMarkup({ errors, error_count }: BankPreview): string {
  if (errors.length === 0) return '';
  const rows = errors.map(fieldsOf).map(({ line, column, message, phrase }) => {
    const text = refusalText({ error: message, phrase }) ?? '';
    return html`<tr><td>${line}</td><td data-no-i18n>${isText(column) ? column : '—'}</td><td>${say(text)}</td></tr>`;
  });
  // The heading takes the server's count and not the length of the list.
  return html`<h3>${inMarkup(['{count} row(s) cannot be imported', { count: Number(error_count) }])}</h3>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>${inMarkup('Line')}</th><th>${inMarkup('Column')}</th><th>${inMarkup('Problem')}</th></tr></thead>
      <tbody>${safeHtml(rows.join(''))}</tbody></table></div>
    <p>${inMarkup('Fix these in the file, or change the date format or columns above, and preview again. Nothing is imported while any row is refused.')}</p>`;
}

const ALIKE = [
  '{count} row(s) look like lines already imported',
  'Same date, amount and description as a stored line. Two identical withdrawals on one day are normal, so these are imported unless you remove them from the file.',
] as const;
const LATE = [
  '{count} row(s) are dated in days that are reconciled',
  'The bank has added them since. They are imported, and count when you reconcile next. What is locked stays as it is.',
] as const;

function rowsMarkup(
  found: unknown,
  [title, note]: readonly [title: string, note: string],
  amount: (minor: unknown) => string,
): string {
  // The server may leave the list out; that and an empty one give no section at all.
  if (!isList(found) || found.length === 0) return '';
  const rows = found
    .slice(0, ROWS_SHOWN)
    .map(fieldsOf)
    .map(
      ({ row, date, amount_minor }) =>
        html`<li>${inMarkup(['Row {row}: {date} · {amount}', { row: Number(row), date: fmt.date(date), amount: amount(amount_minor) }])}</li>`,
    );
  // With 35 rows found, the heading says 35 and 20 are listed.
  return html`<h3>${inMarkup([title, { count: found.length }])}</h3>
    <p>${inMarkup(note)}</p>
    <ul>${safeHtml(rows.join(''))}</ul>`;
}

/**
 * The place in the preview serves as id, as nothing else in a row has to be unique. The amount
 * stays text in minor units, from which the table takes both sign and figure.
 */
const readPreviewRow = (row: unknown, at: number) => {
  const { line, date, description, reference, amount_minor } = fieldsOf(row);
  return {
    id: String(at),
    line: String(line),
    date: String(date),
    text: String(description ?? ''),
    reference: String(reference ?? ''),
    amount: String(amount_minor),
  };
};

/**
 * Made anew for each preview, because the amounts need the currency of that statement.
 */
const rowsTable = (currency: string) =>
  recordTable<ReturnType<typeof readPreviewRow>>('Statement rows', [
    { title: 'Line', cell: ({ line }) => line },
    { title: 'Date', cell: ({ date }) => fmt.date(date) },
    { title: 'Description', cell: ({ text }) => text },
    { title: 'Reference', cell: ({ reference }) => reference },
    {
      title: 'Amount',
      // A leading minus is money out; zero counts as money in.
      cell: ({ amount }) =>
        safeHtml(
          html`<span class="${amount.startsWith('-') ? 'bank-out' : 'bank-in'}">${amountText(amount, currency)}</span>`,
        ),
      isFigure: true,
    },
  ]);

/**
 * Shows that a comma inside a field needs quotation marks around it, and that money out has a
 * minus.
 */
const EXAMPLE = 'Date,Description,Amount\n2026-01-15,"Rent, January",-25000.00';

/**
 * The names of the fields are the ones that `typed` asks for and that the `input` listener tests.
 * A name changed here alone would be read as empty, and a change in its field would no longer
 * discard the preview.
 */
const formMarkup = () => html`<h2>${inMarkup('Import a bank statement')}</h2>
  <p class="muted">${inMarkup("Choose your bank's export (.csv or .xlsx), or paste it. Nothing is stored until you have checked the preview and pressed Import.")}</p>
  <div class="grid2">
    <label class="f">${inMarkup('Statement file')}<input type="file" accept="${LIST_FILES}"></label>
    <label class="f">${inMarkup('File encoding')}<select name="encoding">${wordOptions(ENCODINGS)}</select></label>
    <label class="f">${inMarkup('Date format')}<select name="date_format">${wordOptions(DATE_FORMATS)}</select></label>
    <label class="f">${inMarkup('Decimal separator')}<select name="decimal_separator">${wordOptions(SEPARATORS)}</select></label>
    <label class="f">${inMarkup('Balance before the first row')}<input name="opening" inputmode="decimal" dir="ltr" value="0" data-no-voice></label>
    <label class="f">${inMarkup('Balance after the last row')}<input name="closing" inputmode="decimal" dir="ltr" required data-no-voice></label>
  </div>
  <label class="f">${inMarkup('Or paste the statement')}<textarea name="paste" rows="5" class="bank-paste" dir="ltr" spellcheck="false" placeholder="${EXAMPLE}"></textarea></label>
  <p>${safeHtml(actionButton('preview', 'Preview', { isMain: true }))}</p>
  <div class="bank-stack" data-preview aria-live="polite"></div>`;
