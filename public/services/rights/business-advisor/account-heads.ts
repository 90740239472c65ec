/** An account that a kind of business usually keeps. */
export interface AdvisorHead {
  /**
   * Passed through unchanged into the suggestion; neither the search of the chart nor the choice
   * of a code looks at it. It is unique only within the list for one kind of business together
   * with EVERY, because heads() joins those two. Across kinds it repeats: 'packing' stands under
   * both retail and pharmacy with a different `why`, so a lookup by key needs the kind as well. A
   * new head in EVERY must not reuse a key from any kind's list, or one answer would carry that
   * key twice.
   */
  readonly key: string;
  /**
   * Shown to the user and also the first spelling looked up in the chart, before those in `same`,
   * so an account with this name wins over one with another name. Both sides go through plain(),
   * which ignores case and punctuation and turns "&" into "and": a chart's "Repairs & Maintenance"
   * becomes "repairs and maintenance" and is found. The whole name has to be equal, so "Shop
   * Repairs" is not found by 'repairs'. After renaming a head, keep the old name in `same`, or
   * charts that hold it get the head suggested again.
   */
  readonly name: string;
  /**
   * Picks the band in BANDS from which a head missing in the chart gets its code; a further type
   * here needs a band there, or the Record no longer compiles. Codes go out in list order, and
   * each one is marked as taken for the next head. For retail with an empty chart the four expense
   * heads get 6600 to 6630, drawings gets 3200 from the equity band, and repairs goes on with
   * 6640. A head that the chart holds uses up no code. Asset has room for ten codes, 1400 to 1490;
   * once a band is full the code is null.
   */
  readonly type: 'Asset' | 'Liability' | 'Equity' | 'Income' | 'Expense';
  /** Other names under which a chart may hold it already. */
  readonly same: readonly string[];
  /** What it holds, for a shopkeeper. */
  readonly why: string;
}

/** What every business needs, after the heads of its own kind. */
export const EVERY: readonly AdvisorHead[] = [
  {
    key: 'drawings',
    name: 'Owner Drawings',
    type: 'Equity',
    same: ['drawings', 'owner drawing', 'owners drawings', 'drawing account'],
    why: 'Money the owner takes for home or personal use. It reduces the owner’s capital; it is not a shop expense.',
  },
  {
    key: 'repairs',
    name: 'Repairs and Maintenance',
    type: 'Expense',
    same: ['repairs', 'repair and maintenance', 'maintenance'],
    why: 'Fixing the shop, the furniture, the AC and other things you use.',
  },
  {
    key: 'phone',
    name: 'Mobile and Internet',
    type: 'Expense',
    same: ['telephone and internet', 'phone and internet', 'internet', 'mobile load'],
    why: 'Mobile load, phone bills and internet packages for the business.',
  },
  {
    key: 'refreshments',
    name: 'Tea and Refreshments',
    type: 'Expense',
    same: ['entertainment', 'refreshments', 'tea'],
    why: 'Chai pani for staff and customers.',
  },
  {
    key: 'marketing',
    name: 'Marketing and Advertising',
    type: 'Expense',
    same: ['advertising', 'marketing'],
    why: 'Signboards, banners, pamphlets and paid posts on social media.',
  },
];

/** By the kind of business. */
export const HEADS: ReadonlyMap<string, readonly AdvisorHead[]> = new Map<string, readonly AdvisorHead[]>([
  [
    'retail',
    [
      {
        key: 'packing',
        name: 'Packing Material',
        type: 'Expense',
        same: ['packaging', 'shopping bags', 'packing'],
        why: 'Shopping bags, boxes and tape that go out with the goods.',
      },
      {
        key: 'card',
        name: 'Card and Wallet Charges',
        type: 'Expense',
        same: ['card charges', 'pos charges', 'wallet charges'],
        why: 'What the card machine, JazzCash or EasyPaisa keeps from each payment.',
      },
      {
        key: 'generator',
        name: 'Generator and UPS Fuel',
        type: 'Expense',
        same: ['generator fuel', 'generator'],
        why: 'Running the generator or UPS during load shedding.',
      },
      {
        key: 'security',
        name: 'Security Guard',
        type: 'Expense',
        same: ['chowkidar', 'security'],
        why: 'Pay of the chowkidar or the guard company that watches the shop.',
      },
    ],
  ],
  [
    'pharmacy',
    [
      {
        key: 'licence',
        name: 'Drug Licence Fees',
        type: 'Expense',
        same: ['drug license fees', 'licence fees', 'license fees'],
        why: 'Fees for getting and renewing the drug licence.',
      },
      {
        key: 'packing',
        name: 'Packing Material',
        type: 'Expense',
        same: ['packaging', 'packing'],
        why: 'Medicine envelopes, shopping bags and labels.',
      },
      {
        key: 'card',
        name: 'Card and Wallet Charges',
        type: 'Expense',
        same: ['card charges', 'wallet charges'],
        why: 'What the card machine or mobile wallet keeps from each payment.',
      },
      {
        key: 'generator',
        name: 'Generator and UPS Fuel',
        type: 'Expense',
        same: ['generator fuel', 'generator'],
        why: 'Keeping refrigerated medicines cold during load shedding.',
      },
    ],
  ],
  [
    'restaurant',
    [
      {
        key: 'kitchenfuel',
        name: 'Kitchen Gas and Fuel',
        type: 'Expense',
        same: ['kitchen gas', 'gas cylinders', 'kitchen fuel'],
        why: 'Gas cylinders, coal and wood for cooking, apart from the shop’s utility bills.',
      },
      {
        key: 'delivery',
        name: 'Delivery App Commission',
        type: 'Expense',
        same: ['foodpanda commission', 'delivery commission'],
        why: 'What Foodpanda and other apps keep from each order.',
      },
      {
        key: 'takeaway',
        name: 'Takeaway Packaging',
        type: 'Expense',
        same: ['packing material', 'packaging', 'takeaway boxes'],
        why: 'Boxes, cups, foil and bags for parcel orders.',
      },
      {
        key: 'cleaning',
        name: 'Cleaning Supplies',
        type: 'Expense',
        same: ['cleaning', 'dishwashing'],
        why: 'Soap, surf, phenyl and cloths for the kitchen and the tables.',
      },
      {
        key: 'staffmeals',
        name: 'Staff Meals',
        type: 'Expense',
        same: ['staff food'],
        why: 'Food that the staff eats on duty, apart from what customers buy.',
      },
      {
        key: 'deliveryincome',
        name: 'Delivery Charges Income',
        type: 'Income',
        same: ['delivery charges', 'delivery income'],
        why: 'Delivery fees charged to customers, kept apart from food sales.',
      },
    ],
  ],
  [
    'workshop',
    [
      {
        key: 'labourincome',
        name: 'Labour and Service Income',
        type: 'Income',
        same: ['service income', 'labour income', 'labor income'],
        why: 'Charges for work done, kept apart from parts sold.',
      },
      {
        key: 'tools',
        name: 'Tools and Consumables',
        type: 'Expense',
        same: ['consumables', 'tools'],
        why: 'Spanners, grease, rags, welding rods and other things used up in the work.',
      },
      {
        key: 'outsidework',
        name: 'Outside Job Work',
        type: 'Expense',
        same: ['sublet work', 'outside work'],
        why: 'Work you send out, such as lathe, denting or paint done by another workshop.',
      },
      {
        key: 'generator',
        name: 'Generator and UPS Fuel',
        type: 'Expense',
        same: ['generator fuel', 'generator'],
        why: 'Running machines during load shedding.',
      },
    ],
  ],
  [
    'salon',
    [
      {
        key: 'serviceincome',
        name: 'Service Income',
        type: 'Income',
        same: ['service revenue', 'services income'],
        why: 'Charges for cuts, facials, makeup and other services, kept apart from products sold.',
      },
      {
        key: 'products',
        name: 'Salon Products Used',
        type: 'Expense',
        same: ['products used', 'salon supplies'],
        why: 'Shampoo, colour, wax and creams used on customers, not sold to them.',
      },
      {
        key: 'commission',
        name: 'Staff Commission',
        type: 'Expense',
        same: ['commission paid', 'commission'],
        why: 'The share of each service that goes to the worker who did it.',
      },
      {
        key: 'laundry',
        name: 'Laundry',
        type: 'Expense',
        same: ['towel washing'],
        why: 'Washing of towels, capes and sheets.',
      },
    ],
  ],
  [
    'consultancy',
    [
      {
        key: 'feeincome',
        name: 'Professional Fee Income',
        type: 'Income',
        same: ['fee income', 'consultancy income', 'service income'],
        why: 'Fees that clients pay for your advice and work.',
      },
      {
        key: 'software',
        name: 'Software Subscriptions',
        type: 'Expense',
        same: ['software', 'subscriptions'],
        why: 'Monthly or yearly charges for the programs and online services you use.',
      },
      {
        key: 'travel',
        name: 'Travel and Conveyance',
        type: 'Expense',
        same: ['travel', 'conveyance'],
        why: 'Petrol, rides and tickets for visiting clients.',
      },
      {
        key: 'professional',
        name: 'Professional Fees Paid',
        type: 'Expense',
        same: ['legal and professional', 'audit fee', 'legal fees'],
        why: 'What you pay to lawyers, auditors and other experts.',
      },
      {
        key: 'office',
        name: 'Office Supplies',
        type: 'Expense',
        same: ['stationery', 'office stationery'],
        why: 'Paper, printer ink, files and pens.',
      },
    ],
  ],
  [
    'service',
    [
      {
        key: 'serviceincome',
        name: 'Service Income',
        type: 'Income',
        same: ['service revenue', 'services income'],
        why: 'Charges for the services you give, kept apart from goods sold.',
      },
      {
        key: 'supplies',
        name: 'Supplies Used',
        type: 'Expense',
        same: ['consumables', 'supplies'],
        why: 'Things used up while serving customers, not sold to them.',
      },
      {
        key: 'travel',
        name: 'Travel and Conveyance',
        type: 'Expense',
        same: ['travel', 'conveyance'],
        why: 'Petrol, rides and tickets for going to customers.',
      },
      {
        key: 'office',
        name: 'Office Supplies',
        type: 'Expense',
        same: ['stationery', 'office stationery'],
        why: 'Paper, printer ink, registers and pens.',
      },
    ],
  ],
  [
    'contractor',
    [
      {
        key: 'contractincome',
        name: 'Contract Income',
        type: 'Income',
        same: ['contract revenue', 'project income'],
        why: 'What clients pay for contract work (theka), bill by bill.',
      },
      {
        key: 'subcontract',
        name: 'Subcontractor Charges',
        type: 'Expense',
        same: ['subcontract', 'sub contractor'],
        why: 'Work given to other thekedars, such as plumbing, electric or tile work.',
      },
      {
        key: 'sitelabour',
        name: 'Site Labour',
        type: 'Expense',
        same: ['labour', 'mazdoori', 'daily wages'],
        why: 'Daily-wage labour at the site, apart from monthly staff.',
      },
      {
        key: 'hire',
        name: 'Machinery and Equipment Hire',
        type: 'Expense',
        same: ['equipment hire', 'machinery hire'],
        why: 'Rent of mixers, cranes, shuttering and other machines for the site.',
      },
      {
        key: 'retention',
        name: 'Retention Money Receivable',
        type: 'Asset',
        same: ['retention receivable', 'retention money'],
        why: 'Part of each bill the client holds back until the job is accepted. It is still owed to you.',
      },
    ],
  ],
  [
    'wholesaler',
    [
      {
        key: 'carriage',
        name: 'Carriage Inward',
        type: 'Expense',
        same: ['freight inward', 'carriage in'],
        why: 'Freight paid to bring goods in. To include it in stock cost instead, add it to the purchase itself.',
      },
      {
        key: 'loading',
        name: 'Loading and Unloading',
        type: 'Expense',
        same: ['palledari', 'loading charges'],
        why: 'Palledari paid for loading and unloading goods.',
      },
      {
        key: 'godown',
        name: 'Godown Rent',
        type: 'Expense',
        same: ['warehouse rent'],
        why: 'Rent of the godown, apart from the rent of the shop or office.',
      },
      {
        key: 'vehicle',
        name: 'Delivery Vehicle Running',
        type: 'Expense',
        same: ['vehicle running', 'vehicle expenses'],
        why: 'Fuel, tolls and upkeep of the vehicles that deliver your goods.',
      },
      {
        key: 'brokerage',
        name: 'Brokerage and Commission Paid',
        type: 'Expense',
        same: ['commission paid', 'brokerage'],
        why: 'What brokers and commission agents take for arranging a deal.',
      },
    ],
  ],
  [
    'manufacturing',
    [
      {
        key: 'power',
        name: 'Factory Power and Fuel',
        type: 'Expense',
        same: ['factory electricity', 'power and fuel'],
        why: 'Electricity, gas, diesel and coal that run the machines, apart from office bills.',
      },
      {
        key: 'wages',
        name: 'Factory Wages',
        type: 'Expense',
        same: ['direct labour', 'direct labor', 'production wages'],
        why: 'Wages of workers on the production floor, apart from office salaries.',
      },
      {
        key: 'machine',
        name: 'Machine Repairs',
        type: 'Expense',
        same: ['machinery repairs', 'plant repairs'],
        why: 'Parts and mechanics for the factory’s machines.',
      },
      {
        key: 'carriageout',
        name: 'Carriage Outward',
        type: 'Expense',
        same: ['freight outward', 'delivery expenses'],
        why: 'Freight paid to send finished goods to customers.',
      },
      {
        key: 'scrap',
        name: 'Scrap Sales',
        type: 'Income',
        same: ['scrap income', 'sale of scrap'],
        why: 'Money from selling cuttings, waste and old material, kept apart from normal sales.',
      },
    ],
  ],
  [
    'rental',
    [
      {
        key: 'rentincome',
        name: 'Rental Income',
        type: 'Income',
        same: ['rent income', 'rent received'],
        why: 'Rent (kiraya) that your tenants and customers pay you.',
      },
      {
        key: 'deposits',
        name: 'Security Deposits Held',
        type: 'Liability',
        same: ['security deposits', 'tenant deposits'],
        why: 'Tenants’ deposits are owed back to them; they are not income.',
      },
      {
        key: 'upkeep',
        name: 'Property Maintenance',
        type: 'Expense',
        same: ['building maintenance', 'property repairs'],
        why: 'Paint, plumbing, lift and other repairs of the property you rent out.',
      },
      {
        key: 'propertytax',
        name: 'Property Tax',
        type: 'Expense',
        same: ['property taxes'],
        why: 'Yearly tax paid on the property you rent out.',
      },
    ],
  ],
]);
