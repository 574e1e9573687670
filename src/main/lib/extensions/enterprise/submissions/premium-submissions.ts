import { createMarketplaceApiClient } from '../market/create-api-client.ts';
import type { MarketplaceApiClient } from '../market/marketplace-api-client.ts';
import { resolvePremiumMarketBase } from '../market/premium-edition.ts';
import { EnterprisePluginSubmissionService } from './plugin-submission.ts';
import { EnterpriseSkillSubmissionService } from './skill-submission.ts';
import { createPremiumSubmissionService, PREMIUM_SUBMISSIONS_PATH } from './submission-service.ts';

interface Options {
  apiClient?: MarketplaceApiClient;
  requirePublishFields?: boolean;
}

interface SkillOptions extends Options {
  getBaseUrl?: () => string;
  pathPrefix?: string;
}

/** Creates the service that submits skills to the market of the premium edition. */
export function createPremiumEnterpriseSkillSubmissionService({
  getBaseUrl = resolvePremiumMarketBase,
  pathPrefix = '',
  apiClient = createMarketplaceApiClient(() => getBaseUrl() + pathPrefix),
  requirePublishFields = true,
}: SkillOptions = {}): EnterpriseSkillSubmissionService {
  return new EnterpriseSkillSubmissionService({
    apiClient,
    submissionService: createPremiumSubmissionService(apiClient),
    submissionsPath: PREMIUM_SUBMISSIONS_PATH,
    requirePublishFields,
  });
}

/** Creates the service that submits plugins to the market of the premium edition. */
export function createPremiumEnterprisePluginSubmissionService({
  apiClient = createMarketplaceApiClient(resolvePremiumMarketBase),
  requirePublishFields = true,
}: Options = {}): EnterprisePluginSubmissionService {
  return new EnterprisePluginSubmissionService({
    apiClient,
    submissionService: createPremiumSubmissionService(apiClient),
    submissionsPath: PREMIUM_SUBMISSIONS_PATH,
    requirePublishFields,
  });
}
