import type { TenantIdentity } from '../../public/shared/tenant-identity.ts';

/** An owner who is signed in, and the same person in another shop of his. */
export const karim: TenantIdentity = {
  userId: 'karim',
  email: 'karim@example.pk',
  tenantId: 'shop-1',
  businessId: 'shop-1',
  businessName: 'Karim General Store',
  role: 'owner',
  currency: 'PKR',
  timezone: 'Asia/Karachi',
  modules: ['core'],
  regulated_stock_requires_connection: false,
};
export const otherShop = { ...karim, tenantId: 'shop-2', businessId: 'shop-2', businessName: 'Karim Traders' };
