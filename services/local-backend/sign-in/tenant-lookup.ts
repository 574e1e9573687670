import { premiumOrigins } from '#shared/profile/origins.ts';
import { json, type Route } from '../core/call.ts';

/** The local organisation owns every address of this domain. */
const memberDomain = '@nuvikwork.test';

/** Tells at which premium service an e-mail address signs in. Locally any lookup token is accepted. */
export const tenantLookupRoute: Route = {
  method: 'GET',
  path: '/central/client/api/client/v1/tenants/main-domain',
  origins: Object.values(premiumOrigins),
  handle({ url, headers }) {
    if (!headers['x-s-token']) return json({ code: 'UNAUTHORIZED' }, 401);
    const isMember = url.searchParams.get('email')?.endsWith(memberDomain);
    return isMember
      ? json({ tenant_id: 'org-harbour', domain: url.host })
      : json({ code: 'TENANT_NOT_FOUND' }, 404);
  },
};
