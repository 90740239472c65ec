/*
 * Writes a new customer or supplier, or changes one, through a held form that can repeat the same
 * request after a lost answer. The starting values come from the profile and a reviewed
 * instruction, and without an instruction a kept draft may join in. On sending, bodyOf trims and
 * checks the fields, refuseDuplicates asks the server for parties known by the same details, and
 * only then does the request exist. A match stops the save and is listed in the form, where the
 * person can open or restore that party instead.
 */
import { CONTACT_FIELDS, CONTACTS, type ContactField } from '../../../packages/shared/contact-fields.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { LONGEST_NAME } from '../../../packages/shared/text-lengths.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import type { Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import {
  type Fields,
  fieldsOf,
  isIdentityText,
  isList,
  isText,
  refuse,
} from '../../services/answers/answer-reading.ts';
import { commandReviewTransport } from '../../services/api.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import { amountMinor, financialDate, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { proposeOpeningDay } from '../../services/forms/opening-day.ts';
import type { PartyKind } from '../../services/party-contract.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { MOST_DAYS_TO_PAY } from '../../shared/days-to-pay.ts';
import type { Transport } from '../../shared/http-client.ts';
import { restoreParty } from './party-archive.ts';
import { CFG, operationOf, type PartyProfile, partyPath, readProfile } from './party-kind.ts';

/**
 * Both may be given: an instruction with an id changes that party, and one without an id writes a
 * new party.
 */
export interface PartyFormStart {
  /** Without one a new party is written. */
  readonly id?: string | undefined;
  /** What a reviewed instruction says of the party. It is saved under its review. */
  readonly instruction?: CommandDraft | undefined;
}

interface PartyRequest extends ReviewedRequest {
  /** By which it is sent again: under another review it would be another request. */
  readonly calls: Transport | undefined;
}

const CONNECT = 'Connect to save this party.';
/**
 * These names are keys of the body and of the profile, and also the parameters of the search for
 * duplicates.
 */
const KNOWN_BY = ['name', 'email', 'phone'] as const;

/** Writes a customer or supplier, or changes one. A new one may post its opening balance, so it is never made twice. */
export async function formModal(
  place: Place,
  kind: PartyKind,
  { id, instruction }: PartyFormStart,
  saved: (id: string, name: string) => unknown,
): Promise<void> {
  const { one, type, add, edit } = CFG[kind];
  const review = instruction?.command_review_id;
  // A new customer gives “customers:new”, a change of party 17 “customers:17”, and a review r5
  // adds “:r5” at the end. The filter drops what is absent. An unconfirmed save is so found again
  // only by a form for the same party and review.
  const held = heldRecord<PartyRequest>([kind, id ?? 'new', review].filter(Boolean).join(':'));
  // A held request goes out by the transport it was first sent with, even if that is undefined.
  // Only a fresh one takes the transport of the present review.
  const calls = held.intent
    ? held.intent.calls
    : instruction && commandReviewTransport(review, operationOf(instruction));
  const dialog = place.dialog(calls);
  // Read afresh for the form, because the save sends the revision found here.
  const profile = id ? await readProfile(dialog, kind, id) : undefined;
  // The instruction was reviewed against one state of the party, so a different revision stops the
  // form before it opens. A held request is exempt: its own save may be what changed the revision.
  if (profile && !held.intent && instruction?.expected_revision && instruction.expected_revision !== profile.revision) {
    refuse(CHANGED);
  }
  // An instruction brings its own values, so no draft is mixed in with them.
  const draft = instruction
    ? undefined
    : await keepForm(`trade:${kind}`, { of: id, isSent: held.intent !== null, lines: () => [] });
  // The waits above may have outlasted the dialog, so this comes before a form is opened in it.
  dialog.assertActive();
  const currency = summaryCurrency() ?? '';
  // Set in `ready` and used by refuseDuplicates, so a request may be built only once the form is
  // ready.
  let matches: HTMLElement;

  const modal = openHeldForm<PartyRequest>(dialog, held, {
    title: profile ? edit : add,
    fields: fieldsMarkup(kind, valuesOf(profile, instruction), currency, profile),
    draft,
    note: html`<div data-matches></div>`,
    texts: {
      send: profile ? 'Save Changes' : add,
      retry: 'Retry same save',
      offline: CONNECT,
      unconfirmed: 'Save was not confirmed',
      ...(!profile && { held: 'Save could not be confirmed. Check the party list before adding again.' }),
    },
    ready(form) {
      // With something kept from before, the day the person had written must not be replaced by a
      // proposal. The proposal isn't awaited, so the form can be used meanwhile.
      if (!profile && !draft?.before) void proposeOpeningDay(part(form, '[name="opening_balance_date"]'));
      matches = part(form, '[data-matches]');
      // One listener on the box is enough, although the buttons in it are replaced with each
      // search.
      matches.addEventListener('click', async ({ target }) => {
        const button = target instanceof Element ? target.closest<HTMLElement>('[data-existing]') : null;
        const found = button?.dataset.existing;
        if (!found) return;
        // The mark is an attribute without a value, so its presence is tested and not its value.
        // If restoring fails, the form stays open with what was typed.
        if ('archived' in button.dataset && !(await restoreParty(dialog, kind, found))) return;
        modal.close();
        location.assign(`#/${kind}?id=${encodeURIComponent(found)}`);
      });
    },
    // The order keeps the server out of it until the fields are right, and makes no request while
    // there are matches. A throw at either step leaves the person in the form.
    async request(typed) {
      const body = bodyOf(typed, currency, profile?.opening_balance);
      await refuseDuplicates(body);
      // A change carries the revision that was read, which lets the server turn it away if
      // somebody else saved in between. A new party goes to the path of the list and has no
      // revision to send.
      return profile
        ? {
            method: 'PUT',
            path: partyPath(kind, profile.id),
            calls,
            body: { ...body, expected_revision: profile.revision },
          }
        : { path: `/${kind}`, calls, body };
    },
    ...(profile && { outdated: () => saved(profile.id, profile.name) }),
    // Built from the checked body, so the person confirms what will be sent and not what was
    // typed.
    question: ({ body }) => ({
      title: profile ? 'Confirm profile changes' : 'Confirm new party',
      message: `${body.name} · ${profile ? changesOf(body, currency) : openingOf(body, currency)}`,
      confirmText: profile ? 'Update profile' : 'Create profile',
    }),
    // A change must come back under the same id. A new party's id isn't in the request, so there a
    // well-formed UUID is the test.
    accepts: (answer) => isRecord(answer) && (profile ? answer.id === profile.id : isUuid(answer.id)),
    saved: (answer, { body }) => ({
      notice: `${one} ${profile ? 'updated' : 'added'}`,
      // The id is taken from the answer, since for a new party it is first known there.
      after: () => saved(String(fieldsOf(answer).id), String(body.name)),
    }),
  });

  /** Only what is new is looked for: two brothers may have had one number for years. */
  async function refuseDuplicates(body: Fields): Promise<void> {
    // Clears the matches of the last try, which would otherwise stay when this one finds none.
    matches.replaceChildren();
    // Asks for details that are filled in and differ from the profile. If only the phone was
    // changed, only the phone is asked for; a new party has no profile, so whatever is filled in
    // counts.
    const asked = KNOWN_BY.filter((name) => body[name] && body[name] !== (profile?.[name] ?? ''));
    if (asked.length === 0) return;
    const query = new URLSearchParams(asked.map((name) => [name, String(body[name])]));
    // Keeps the party from being found as its own duplicate.
    if (profile) query.set('exclude_id', profile.id);
    const answer = fieldsOf(await dialog.get(`/${kind}/duplicates?${query}`));
    const found = readMatches(answer.matches);
    if (found.length === 0) return;
    // Has to come before `refuse`, which throws: the list must be in the form when the message
    // sends the person to it.
    matches.innerHTML = matchesMarkup(found, type) + (answer.truncated === true ? MORE : '');
    refuse('Review these existing matching profiles before saving.');
  }
}

const CHANGED = 'These details have changed meanwhile. Say or write it again.';
const MORE = html`<p>${inMarkup('There are more. Write the name or the phone number in full.')}</p>`;

type Values = Readonly<Partial<Record<string, string>>>;

function valuesOf(profile: PartyProfile | undefined, instruction: CommandDraft | undefined): Values {
  // For an existing party the `changes` of the instruction count, for a new one its name and
  // contacts.
  const told = profile
    ? fieldsOf(instruction?.changes)
    : { name: instruction?.name, ...fieldsOf(instruction?.contacts) };
  // The later spread wins: with phone 111 in the profile and 222 in the changes, the field shows
  // 222. Null and undefined become empty text, as the fields need.
  const values = Object.entries({ ...profile, ...told }).map(([name, value]) => [name, String(value ?? '')]);
  return Object.fromEntries(values);
}

function fieldsMarkup(kind: PartyKind, values: Values, currency: string, profile?: PartyProfile): string {
  // A new party gets an opening balance with a date; an existing one gets terms and its opening
  // balance without a date. bodyOf checks by the fields it finds, so the two belong together.
  return html`<label class="f">${inMarkup('Name *')}<input name="name" required maxlength="${LONGEST_NAME}" dir="auto" value="${values.name ?? ''}"></label>
    <div class="grid2">${safeHtml(CONTACTS.map((field) => contactField(field, values[field])).join(''))}</div>
    ${safeHtml(profile ? termsField(kind, values, currency) + mendField(profile, currency) : openingFields(currency))}`;
}

function contactField(field: ContactField, value = ''): string {
  const { label, most, input } = CONTACT_FIELDS[field];
  // A text area takes its direction from what is written, while the one-line contacts run left to
  // right on a right-to-left page too.
  return input === 'textarea'
    ? html`<label class="f span2">${inMarkup(label)}<textarea name="${field}" rows="2" maxlength="${most}" dir="auto">${value}</textarea></label>`
    : html`<label class="f">${inMarkup(label)}<input name="${field}" type="${input}" maxlength="${most}" dir="ltr" value="${value}"></label>`;
}

/**
 * Filled from the profile, the same figure with which bodyOf later compares.
 */
const mendField = ({ opening_balance }: PartyProfile, currency: string) =>
  html`<label class="f">${inMarkup(['Opening balance ({currency})', { currency }])}
    <input name="opening_balance" required inputmode="decimal" autocomplete="off" dir="ltr" value="${opening_balance}">
    <small class="hint">${inMarkup('What was owed on the first day. A wrong amount can be put right here until it is settled.')}</small></label>`;

/**
 * A supplier's form has no credit limit, so the body has none and the question doesn't mention it.
 * An emptied field of a customer is there as empty text and means removal.
 */
const termsField = (kind: PartyKind, { credit_limit = '', payment_terms_days = '' }: Values, currency: string) =>
  (kind === 'customers'
    ? html`<label class="f">${inMarkup(['Credit limit · {currency}', { currency }])}
        <input name="credit_limit" inputmode="decimal" autocomplete="off" dir="ltr" value="${credit_limit}">
        <small class="hint">${inMarkup('Without a credit limit, the counter sells nothing to this customer on account.')}</small></label>`
    : '') +
  html`<label class="f">${inMarkup('Payment terms · whole days')}
        <input name="payment_terms_days" type="number" min="0" max="${MOST_DAYS_TO_PAY}" step="1" value="${payment_terms_days}">
        <small class="hint">${inMarkup('Leave empty to clear the terms. Existing document due dates stay unchanged.')}</small></label>`;

/**
 * Starts with 0 and the fiscal today, so a party who owes nothing can be saved with just a name.
 */
const openingFields = (currency: string) => html`<div class="grid2">
    <label class="f">${inMarkup(['Opening balance ({currency})', { currency }])}
      <input name="opening_balance" required inputmode="decimal" autocomplete="off" dir="ltr" value="0"></label>
    <label class="f">${inMarkup('Opening balance date')}
      <input type="date" name="opening_balance_date" required value="${fiscalToday()}"></label>
  </div>`;

/** Every field of the form, without the blanks around what was typed. */
function bodyOf(typed: FormData, currency: string, opening?: string): Fields {
  const body = Object.fromEntries([...typed].map(([name, value]) => [name, String(value).trim()]));
  const { name, opening_balance, opening_balance_date: date, credit_limit, payment_terms_days: days } = body;
  if (!name) throw new WrongField('name', 'Write the name.');
  // Undefined means the form had no such field. Empty text goes on and has to be read as an
  // amount.
  if (opening_balance !== undefined) {
    // `opening` is passed for an existing party, whose form has no date. Without it the party is
    // new, and the date is checked before the amount that is read for it.
    if (opening === undefined) {
      checked('opening_balance_date', () => financialDate(date) ?? refuse('Choose the date'));
    }
    // Read even when nothing was changed, so an unreadable amount is refused at its field. With
    // two decimals, “100” written over “100.00” gives 10000n both times, and the field leaves the
    // body.
    const minor = checked('opening_balance', () => amountMinor(opening_balance, currency, date));
    // What was left alone is none of the changes.
    if (opening !== undefined && minor === amountMinor(opening, currency)) delete body.opening_balance;
  }
  // Empty text skips the check but stays in the body, where it stands for no limit. “0” is filled
  // text, is checked and passes.
  if (credit_limit && checked('credit_limit', () => amountMinor(credit_limit, currency)) < 0n) {
    throw new WrongField('credit_limit', 'Credit limit cannot be negative.');
  }
  // Takes up to four digits without sign, point or leading zero: “30” passes, “030”, “1.5” and
  // “-1” don't. The pattern alone would let 9999 through, so the upper bound is compared
  // separately.
  if (days && (!/^(?:0|[1-9]\d{0,3})$/.test(days) || Number(days) > MOST_DAYS_TO_PAY)) {
    throw new WrongField('payment_terms_days', `Payment terms must be whole days from 0 to ${MOST_DAYS_TO_PAY}.`);
  }
  // Added after the fields, so a field of the same name couldn't override it.
  return { ...body, duplicate_check: true };
}

const openingOf = ({ opening_balance: amount, opening_balance_date: date }: Fields, currency: string): string =>
  say([
    'Create this profile with opening {amount} on {date}.',
    { amount: `${currency} ${amount}`, date: String(date) },
  ]);

function changesOf(
  { credit_limit: limit, payment_terms_days: days, opening_balance: opening }: Fields,
  currency: string,
): string {
  // Tells empty text from undefined: empty says that something is removed, undefined says nothing.
  // Terms of “0” are filled text and read “Payment terms: 0 days.” Limit and terms are named even
  // if they are unchanged, the opening balance only when it differs, because bodyOf has taken it
  // out otherwise.
  return [
    say('Change these details.'),
    limit === '' && say('Credit limit: removed.'),
    limit && say(['Credit limit: {amount}.', { amount: `${currency} ${limit}` }]),
    days === '' && say('Payment terms: cleared.'),
    days && say(['Payment terms: {days} days.', { days: String(days) }]),
    opening && say(['Opening balance: {amount}.', { amount: `${currency} ${opening}` }]),
    say('Bills and entries that are there stay as they are.'),
  ]
    .filter(Boolean)
    .join(' ');
}

interface Match {
  readonly id: string;
  readonly name: string;
  /**
   * Names of the fields that agree, put into words by `say` when the match is shown.
   */
  readonly matched_on: readonly string[];
  readonly archived: boolean;
}

function readMatches(matches: unknown): Match[] {
  const unavailable = 'Duplicate review is unavailable.';
  // An answer without a list must not pass for “no matches”, as the save would then go on
  // unexamined.
  if (!isList(matches)) return refuse(unavailable);
  return matches.map(fieldsOf).map(({ id, name, matched_on, archived }) => {
    // One unreadable entry refuses the whole answer, since leaving it out would hide a possible
    // duplicate. Entries of matched_on that aren't text are merely dropped, because they only
    // explain the match.
    if (!isUuid(id) || !isIdentityText(name) || !isList(matched_on)) return refuse(unavailable);
    return { id, name, matched_on: matched_on.filter(isText), archived: archived === true };
  });
}

/**
 * The click handler in formModal relies on these attributes: `data-existing` carries the id to
 * open, and `data-archived` says that the party must be restored first.
 */
const matchesMarkup = (matches: readonly Match[], type: string): string =>
  html`<ul>${safeHtml(
    matches
      .map(({ id, name, matched_on, archived }) => {
        const fields = matched_on.map((field) => say(field)).join(', ');
        const [word, mark] = archived ? ['Restore', 'data-archived'] : [`Open existing ${type}`, ''];
        return html`<li>${ownText(name)} · ${inMarkup(['matches {fields}', { fields }])} ${archived ? inMarkup('· archived') : ''}
          <button type="button" class="mini-btn" data-existing="${id}" ${mark}>${inMarkup(word)}</button></li>`;
      })
      .join(''),
  )}</ul>`;
