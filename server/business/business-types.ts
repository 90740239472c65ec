/** A kind of business, with the optional modules that it starts with. */
export interface BusinessType {
  /**
   * `enabledModules` compares this with the stored `business_type`. An id that isn't in the list
   * recommends nothing, which leaves the core module and whatever that needs.
   */
  readonly id: string;
  readonly label: string;
  /**
   * Needn't be complete, because `withDependencies` adds the core module and all that these rest
   * on. It counts only while `server_modules` is empty.
   */
  readonly recommends: readonly string[];
}

/**
 * `retail` has to stay in the list: `USUAL_TYPE` names it for a business that has stored no type.
 */
export const BUSINESS_TYPES: readonly BusinessType[] = [
  { id: 'retail', label: 'Retail shop', recommends: ['inventory', 'pos', 'purchasing'] },
  { id: 'wholesaler', label: 'Wholesaler', recommends: ['inventory', 'purchasing'] },
  { id: 'pharmacy', label: 'Pharmacy', recommends: ['inventory', 'pos', 'purchasing', 'pharmacy'] },
  { id: 'restaurant', label: 'Restaurant or café', recommends: ['inventory', 'pos', 'purchasing', 'restaurant'] },
  { id: 'service', label: 'Service business', recommends: ['services'] },
  { id: 'salon', label: 'Salon or spa', recommends: ['services', 'appointments'] },
  { id: 'consultancy', label: 'Consultancy', recommends: ['services', 'projects'] },
  { id: 'contractor', label: 'Contractor', recommends: ['services', 'projects', 'purchasing'] },
  { id: 'workshop', label: 'Workshop or garage', recommends: ['services', 'workshop', 'inventory', 'purchasing'] },
  { id: 'rental', label: 'Rental or property', recommends: ['services', 'rental'] },
  {
    id: 'manufacturing',
    label: 'Manufacturing company',
    recommends: ['inventory', 'pos', 'purchasing', 'manufacturing'],
  },
  { id: 'other', label: 'Other business', recommends: [] },
];

/** What a business counts as that hasn't said what it does. */
export const USUAL_TYPE = 'retail';
