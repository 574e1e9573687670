import { getOrganizationApiBaseUrl } from '#main/lib/config/endpoints/service-urls.ts';
import { createMarketplaceApiClient } from '../market/create-api-client.ts';
import {
  isEnterprisePremiumClientMarketApiActive,
  resolvePremiumMarketBase,
} from '../market/premium-edition.ts';
import { EnterpriseConnectorSubmissionService } from './connector-submission.ts';
import { EnterprisePluginSubmissionService } from './plugin-submission.ts';
import {
  createPremiumEnterprisePluginSubmissionService,
  createPremiumEnterpriseSkillSubmissionService,
} from './premium-submissions.ts';
import { EnterpriseSkillSubmissionService } from './skill-submission.ts';
import {
  createPremiumSubmissionService,
  EnterpriseSubmissionService,
} from './submission-service.ts';

/** Returns the services that send members' work to the market of their organisation's edition. */
export function getEnterpriseSubmissions() {
  if (isEnterprisePremiumClientMarketApiActive()) {
    const submissions = createPremiumSubmissionService(
      createMarketplaceApiClient(resolvePremiumMarketBase),
    );
    return {
      submissions,
      skills: createPremiumEnterpriseSkillSubmissionService(),
      plugins: createPremiumEnterprisePluginSubmissionService(),
      connectors: new EnterpriseConnectorSubmissionService({ submissions }),
    };
  }
  const apiClient = createMarketplaceApiClient(getOrganizationApiBaseUrl);
  const submissions = new EnterpriseSubmissionService({ api: apiClient });
  const deps = { apiClient, submissionService: submissions };
  return {
    submissions,
    skills: new EnterpriseSkillSubmissionService(deps),
    plugins: new EnterprisePluginSubmissionService(deps),
    connectors: new EnterpriseConnectorSubmissionService({ submissions }),
  };
}
