/*
 * Draws the fields that describe one capital item inside a larger form, and hands back the section
 * element with a `read` that collects the answers. Nothing is computed here: amounts and uses go
 * on as trimmed text, and only the interval number is checked and turned into a number. The caller
 * shows or hides the section through `el`, and calls `read` when the chosen policy needs the item.
 */
import type { Fields } from '../answers/answer-reading.ts';
import type { VatView } from './vat-view.ts';

/** The item of the Capital Goods Scheme that an adjustment is about. The server computes the adjustment from these facts. */
export function capitalItem(view: VatView, form: HTMLFormElement, saved: Fields) {
  const el = view.section(form, 'Capital Goods Scheme item');
  // Returns a reader and not the control, so the value is taken when the form is read. The names
  // match the keys that `read` writes, which is how saved answers find their fields again.
  const text = (label: string, name: string) => {
    const control = view.field(el, label, 'text', saved[name]);
    return () => control.value.trim();
  };
  const reference = text('Capital item', 'asset_reference');
  const kind = view.select(
    el,
    'Kind',
    [
      ['land_building', 'Land or building (10 intervals, GBP 250,000 or more)'],
      ['computer', 'Computer (5 intervals, GBP 50,000 or more)'],
      ['aircraft', 'Aircraft'],
      ['ship', 'Ship or boat'],
    ],
    saved.kind ?? 'land_building',
  );
  const cost = text('Cost before VAT (GBP pence)', 'cost_minor');
  const tax = text('Input VAT on it (GBP pence)', 'input_vat_minor');
  const firstUse = text('Taxable use in the first interval (parts per million, 1000000 = 100%)', 'original_use_ppm');
  const interval = text('Interval being adjusted (2 onwards)', 'interval_number');
  const use = text('Taxable use in this interval (parts per million)', 'interval_use_ppm');
  const disposal = view.select(
    el,
    'Sold in this interval',
    [
      ['', 'Not sold'],
      ['taxable', 'Taxable sale'],
      ['exempt', 'Exempt sale'],
    ],
    saved.disposal ?? '',
    false,
  );

  return {
    el,
    read(): Fields {
      // "12" is sent as 12, while an empty field, "0", "03" and "2.5" throw.
      if (!/^[1-9]\d*$/.test(interval())) throw new Error('Enter the interval number being adjusted.');
      return {
        asset_reference: reference(),
        kind: kind.value,
        cost_minor: cost(),
        input_vat_minor: tax(),
        original_use_ppm: firstUse(),
        interval_number: Number(interval()),
        interval_use_ppm: use(),
        ...(disposal.value && { disposal: disposal.value }),
      };
    },
  };
}
