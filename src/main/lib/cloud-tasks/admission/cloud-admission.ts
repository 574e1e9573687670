import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { SSO_INTEGRATION_KEY_ZRV } from '#main/lib/extensions/enterprise/configuration/market-auth-context.ts';
import { organizationApiClient } from '#main/lib/extensions/organization/organization-api-client.ts';
import { getProfileOverrideService } from '#main/lib/remote-config/profile-override/profile-override.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { isPublicHttpsUrl } from '#shared/profile/urls.ts';
import { getCloudConfiguration } from '../connection/cloud-configuration.ts';
import { getCloudContext } from '../connection/cloud-context.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import { CloudAdmissionSuccessRepository } from './admission-success-repository.ts';
import { CloudAdmissionService } from './cloud-admission-service.ts';

const ticketTimeoutMs = 10_000;

let admission: CloudAdmissionService | undefined;

export function getCloudAdmission(): CloudAdmissionService {
  admission ??= createAdmission();
  return admission;
}

function createAdmission(): CloudAdmissionService {
  const service = new CloudAdmissionService({
    successes: new CloudAdmissionSuccessRepository(getDeviceDataPath('background-admission.json')),
    context: () => {
      const { id = null, orgId = null } = getAuthManagerV2().getUser() ?? {};
      return {
        ...getCloudContext().getScopeSnapshot(),
        userId: id,
        orgId,
        environment: getServiceEndpoints().getDeploymentEnvironment(),
        endpoint: getCloudConfiguration()?.admissionCheckUrl,
      };
    },
    requestTicket: async ({ orgId, signal, assertCurrent }) => {
      const { authToken } = await organizationApiClient.resolveSsoTicket({
        integrationKey: SSO_INTEGRATION_KEY_ZRV,
        organizationId: orgId,
        maxAttempts: 1,
        timeoutMs: ticketTimeoutMs,
        signal,
        assertCurrent,
      });
      return authToken;
    },
  });
  getCloudContext().subscribeContext(() => service.synchronize());
  getProfileOverrideService().onAppModeChange(() => service.synchronize());
  return service;
}

/** Opens the page on which an account is prepared for background tasks. */
export async function openCloudInitialization(scope: CloudScope): Promise<void> {
  const current = getCloudContext().getScopeSnapshot();
  if (!current.ready || !sameCloudScope(scope, current.scope))
    throw new CloudTaskError('STALE_CONTEXT');
  const url = getCloudConfiguration()?.initializationUrl;
  if (url === undefined || !isPublicHttpsUrl(url))
    throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
  await getShell().app.openExternal(url);
}
