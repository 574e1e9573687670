import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { featureOrigins, internationalOrigins } from '#shared/profile/origins.ts';
import { isInternationalProduct, PRODUCT } from '#shared/profile/product-identity.ts';
import { CDN_DOWNLOAD_DOMAIN } from '#shared/profile/product-links.ts';
import { isOfficialNuvikworkProfileId } from '#shared/profile/profile-distribution.ts';
import { staticConnectorPath } from '#shared/skill-hub/paths.ts';
import { catalogFiles } from '#shared/skill-hub/static-catalog.ts';

/** Where the static catalogue of connectors is published for this product. */
export interface McpMarketDistribution {
  variant: 'global' | 'cn';
  baseUrl: string;
  catalogFileName: string;
  metadataFileName: string;
  catalogUrl: string;
  metadataUrl: string;
  /** Whether a cache file under its legacy name may be used. */
  allowLegacyFallback: boolean;
}

interface DistributionFacts {
  product: string;
  profileId: string;
  staticResourcesHost?: string;
  cdnDownloadDomain: string;
  isTestEnvironment?: boolean;
}

export function resolveMcpMarketDistribution(facts: DistributionFacts): McpMarketDistribution {
  const { product, profileId, staticResourcesHost, cdnDownloadDomain } = facts;
  const isInternationalProfile = isOfficialNuvikworkProfileId(profileId);
  const variant = isInternationalProfile || isInternationalProduct(product) ? 'global' : 'cn';
  const host =
    staticResourcesHost?.trim() ||
    (isInternationalProfile ? internationalOrigins.staticAssets : cdnDownloadDomain);
  const files = catalogFiles[facts.isTestEnvironment ? 'test' : 'production'][variant];
  const baseUrl = host + staticConnectorPath;
  return {
    variant,
    baseUrl,
    catalogFileName: files.catalog,
    metadataFileName: files.metadata,
    catalogUrl: `${baseUrl}/${files.catalog}`,
    metadataUrl: `${baseUrl}/${files.metadata}`,
    allowLegacyFallback: !isInternationalProfile,
  };
}

export function getCurrentMcpMarketDistribution(): McpMarketDistribution {
  return resolveMcpMarketDistribution({
    product: PRODUCT,
    profileId: AppProfile.id,
    staticResourcesHost: featureOrigins.contentNetwork,
    cdnDownloadDomain: CDN_DOWNLOAD_DOMAIN,
    isTestEnvironment: getServiceEndpoints().getDeploymentEnvironment() === 'test',
  });
}
