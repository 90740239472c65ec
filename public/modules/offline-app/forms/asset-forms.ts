/*
 * Adds fixed assets and employees to the book through two forms that work alike. Each compares its
 * amounts in exact minor units, refuses at the field that is wrong, and otherwise pushes a record
 * with the next code of its series and a new id. finishSave then ends the save with a message and
 * the page where the record is listed. Nothing is pushed before all checks have passed.
 */
import { html } from '../../../core/markup.ts';
import {
  type Choice,
  choiceField,
  dateField,
  type Field,
  fieldForm,
  labelled,
  moneyField,
  REFUSED,
  refuseField,
  textField,
} from '../../../services/forms/shell-form-runtime.ts';
import type { Shell } from '../context.ts';
import { finishSave } from './finish-save.ts';

/**
 * Value and label are the same, so the English name is what the record keeps.
 */
const ASSET_CLASSES = [
  'Vehicles',
  'Plant & Machinery',
  'Furniture & Fixtures',
  'Computer Equipment',
  'Buildings',
  'Land',
].map((name): Choice => [name, name]);

const TOO_LOW = 'An asset can’t have been written down below what it is worth at the end.';

/** Halves are usual; the server counts whole months, up to a hundred years. */
const yearsField: Field<number> = {
  // The step of half a year only guides the input; what is accepted is decided in `read`.
  draw: (id) =>
    labelled(id, 'Useful life (years)', html`<input type="number" id="${id}" min="0" step="0.5" placeholder="5">`),
  read(id, ground) {
    // An empty input gives 0 and a missing one NaN; both fail the range check below.
    const years = Number(ground.$<HTMLInputElement>(`#${id}`)?.value);
    // 2.5 years are 30 months. Rounding lets 0.05 years pass as one month, while 0.04 comes to 0
    // and is refused. The years are returned as typed, not the months.
    const months = Math.round(years * 12);
    if (months >= 1 && months <= 1_200) return years;
    // 'life' must be the key of this field in the asset form, or the refusal would point to no
    // control.
    refuseField(ground, 'life', 'Enter a useful life in years');
    return REFUSED;
  },
};

/** What the business owns and whom it employs. Entering them posts nothing. */
export function installAssetForms(shell: Shell): object {
  const { D, S, FORMS_STATE: FORMS } = shell;

  FORMS.asset = fieldForm(shell, {
    t: 'Add Fixed Asset',
    s: 'Something the business uses for years. Its value goes down month by month.',
    fields: () => ({
      name: textField('Asset name', { example: 'e.g. Forklift', needs: 'Enter an asset name' }),
      kind: choiceField('Asset class', ASSET_CLASSES),
      cost: moneyField('Cost', { required: true, positive: true }),
      salvage: moneyField('Salvage value at end of life', { called: 'Salvage value' }),
      life: yearsField,
      bought: dateField('Purchase date', { needs: 'Choose the date' }),
      before: moneyField('Written down before these books began'),
    }),
    save({ name, kind, cost, salvage, life, bought, before }) {
      // Must come before the next check, which relies on cost less salvage not being negative. A
      // salvage value equal to the cost is allowed.
      if (salvage.minor > cost.minor) return refuseField(shell, 'salvage', 'Salvage value cannot exceed cost');
      // With a cost of 1,000.00 and a salvage value of 100.00, up to 900.00 may have been written
      // down: 90000 minor units pass, 90001 don't.
      if (before.minor > cost.minor - salvage.minor) return refuseField(shell, 'before', TOO_LOW);
      // Cost and earlier depreciation are kept twice, as a major amount and as minor units. The
      // latter are stored as text because JSON can't hold a BigInt.
      D.assets.push({
        c: shell.nextCode(D.assets, 'FA-'),
        n: name,
        k: kind,
        dt: bought,
        cur: S.cur,
        cost: cost.major,
        costm: String(cost.minor),
        salv: salvage.major,
        life,
        acc: before.major,
        accm: String(before.minor),
        r: 'Straight line',
        ...marksOfNew(shell),
      });
      return finishSave(shell, {
        page: 'assets',
        message: ['{name} added to the register', { name }],
      });
    },
  });

  FORMS.employee = fieldForm(shell, {
    t: 'Add Employee',
    s: 'Somebody who works for you and is paid each month.',
    fields: () => ({
      name: textField('Employee name', { example: 'e.g. Ahmed Raza', needs: 'Enter an employee name' }),
      role: textField('Designation', { example: 'e.g. Sales Executive', max: 120 }),
      basic: moneyField('Basic salary'),
      allowances: moneyField('Allowances'),
      deductions: moneyField('Deductions'),
    }),
    save({ name, role, basic, allowances, deductions }) {
      // Deductions may use up the whole pay but not exceed it: with 500.00 basic and 100.00
      // allowances, 600.00 is accepted. An amount left empty counts as 0.
      if (deductions.minor > basic.minor + allowances.minor) {
        return refuseField(shell, 'deductions', 'Deductions cannot exceed the pay');
      }
      // The date is the day of entry, as the form asks for none, and an empty designation becomes
      // 'Staff'.
      D.employees.push({
        c: shell.nextCode(D.employees, 'EMP-'),
        n: name,
        d: role || 'Staff',
        dt: shell.isoToday(),
        cur: S.cur,
        b: basic.major,
        bm: String(basic.minor),
        al: allowances.major,
        alm: String(allowances.minor),
        de: deductions.major,
        dem: String(deductions.minor),
        ...marksOfNew(shell),
      });
      return finishSave(shell, {
        page: 'payroll',
        message: ['{name} added to payroll', { name }],
      });
    },
  });

  return {};
}

/** What every new record begins with. By its id it never passes for that of another device which gave the same number. */
const marksOfNew = ({ newUid }: Shell) => ({ uid: newUid(), fresh: true });
