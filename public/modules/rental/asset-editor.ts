/*
 * Opens a reviewed form for a new rental asset and posts its kind, identity and description to
 * /rentals. It asks only for something that can open a dialog, so a page or an already open dialog
 * can both start it. The caller's saved may take the server's answer, as the agreement editor does
 * to choose the new asset at once.
 */
import { wordOptions } from '../../components/filters.ts';
import { operationField, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Place } from '../../components/page.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { type AssetKind, KIND_CHOICES, kindWord } from './rows.ts';

/** Writes down something that can be hired out. */
export const assetEditor = (page: Pick<Place, 'dialog'>, saved: (asset?: unknown) => unknown): Promise<void> =>
  reviewedOperationForm(page.dialog(), {
    title: 'Add rental asset',
    key: 'rental-asset',
    path: '/rentals',
    fields: [
      operationField('Asset kind', html`<select name="kind">${wordOptions(KIND_CHOICES)}</select>`),
      operationField(
        'Rental asset identity',
        html`<input name="identity" required maxlength="200" dir="auto" autocomplete="off">`,
      ),
      operationField(
        'Asset description',
        html`<textarea name="description" required maxlength="1000" rows="3" dir="auto"></textarea>`,
      ),
    ].join(''),
    note: html`<p class="note">${inMarkup('Save an equipment or property identity for custody. This does not post inventory, depreciation or ownership transfer.')}</p>`,
    // The cast on kind checks nothing at run time; it relies on the select being filled from
    // KIND_CHOICES. The two texts are trimmed here, so the review shows them as they are sent.
    body: (typed) => ({
      kind: String(typed.get('kind')) as AssetKind,
      identity: String(typed.get('identity')).trim(),
      description: String(typed.get('description')).trim(),
    }),
    describe: ({ identity, kind, description }) => [
      [identity, say(kindWord(kind)), description].join(' · '),
      'Save identity only. No journal or stock movement.',
    ],
    saved,
  });
