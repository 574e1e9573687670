import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { fetchModelActivities } from './model-activities.ts';

const modelActivitiesGate = defineGate({
  key: 'model-activities.enabled',
  defaultValue: false,
  rule: exactlyTrue,
});

/** Returns the campaigns that the model service runs for the signed-in account. */
export function getModelActivities(): ReturnType<typeof fetchModelActivities> {
  return fetchModelActivities({
    isAllowed: modelActivitiesGate.get(),
    origins: [getServiceEndpoints().getModelCatalogEndpoint().origin],
    manager: getAuthManagerV2(),
    fetch: getNetworkRuntime().getFetch(),
    version: getApplicationVersion(),
    platform: process.platform,
    log: createCategoryLogger('ModelActivities'),
  });
}
