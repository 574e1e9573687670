import type { AuthManager } from '#main/auth/auth-manager.ts';
import {
  isDevStackDomain,
  resolveOpenApiDomain,
  shouldUseCustomDomain,
  toApiBaseUrl,
} from '#main/lib/config/endpoints/domains.ts';
import type { ServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { normalizeNuvikWorkBaseUrl } from '#shared/base-url.ts';
import type { BrowserSessionBinding } from '#shared/profile/static-records.ts';

export interface AddressSources {
  accounts: Pick<AuthManager, 'getOpenApiSessionContext'>;
  endpoints: ServiceEndpoints;
  bindings: () => readonly BrowserSessionBinding[];
}

/** Returns the base URL of the API that serves the spaces of the current sign-in. */
export function getCollaborationApiBaseUrl(sources: AddressSources): string {
  const { endpoints } = sources;
  const override = endpoints.getOpenApiBaseOverride();
  const bound = getBoundCollaborationSessionWebOrigin(sources, override);
  if (bound) return bound;
  const direct = endpoints.getDeploymentServices()?.apiBaseUrl;
  if (override && override !== direct) return override;
  if (direct) return normalizeNuvikWorkBaseUrl(direct);
  const domain = resolveOpenApiDomain(endpoints);
  if (isDevStackDomain(domain, endpoints)) return normalizeNuvikWorkBaseUrl(toApiBaseUrl(domain));
  return shouldUseCustomDomain(endpoints) ? toApiBaseUrl(domain) : endpoints.resolveBaseUrl();
}

/** Returns the web origin that belongs to the sign-in at this API, or null if the two are not bound to each other. */
export function getBoundCollaborationSessionWebOrigin(
  { accounts, endpoints, bindings }: AddressSources,
  apiOrigin: string | undefined,
): string | null {
  const session = accounts.getOpenApiSessionContext();
  if (!apiOrigin || session.authRealm !== 'standard' || session.apiOrigin !== apiOrigin)
    return null;
  try {
    const hasOwnDomain =
      shouldUseCustomDomain(endpoints) ||
      isDevStackDomain(resolveOpenApiDomain(endpoints), endpoints);
    const binding = bindings().find(({ authOrigin }) => authOrigin === apiOrigin);
    if (hasOwnDomain || !binding) return null;
    const direct = endpoints.getDeploymentServices()?.apiBaseUrl;
    const expected = direct ? normalizeNuvikWorkBaseUrl(direct) : endpoints.resolveBaseUrl();
    return binding.webOrigin === expected ? expected : null;
  } catch {
    // A missing or malformed endpoint is reported where the product itself uses it.
    return null;
  }
}
