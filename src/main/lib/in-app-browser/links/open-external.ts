import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { resolveWebsiteDomain } from '#main/lib/config/endpoints/domains.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { desktopGrowth } from '#main/lib/observability/usage/desktop-growth.ts';
import { PUBLIC_WEBSITE_URL } from '#shared/profile/product-links.ts';
import { ExternalLinkOpener } from './external-link-opener.ts';

let opener: ExternalLinkOpener | undefined;

export function getExternalLinkOpener(): ExternalLinkOpener {
  return (opener ??= new ExternalLinkOpener({
    getAuthManager: getAuthManagerV2,
    publicWebsiteUrl: PUBLIC_WEBSITE_URL,
    getCustomDomain() {
      const custom = getServiceEndpoints().getCustomDomainConfig();
      return custom && { raw: custom.raw, website: resolveWebsiteDomain() };
    },
    openExternal: (url) => getShell().app.openExternal(url),
    growth: desktopGrowth,
  }));
}
