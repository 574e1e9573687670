import { getBackgroundTasks } from '#main/lib/agent-engines/engines.ts';
import { readAddressMap } from '#main/lib/network/transport/address-map.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CloudCapabilities } from '#shared/cloud-tasks/task-list.ts';
import { getCloudAdmission } from '../admission/cloud-admission.ts';
import { getCloudConfiguration } from '../connection/cloud-configuration.ts';
import { getCloudContext } from '../connection/cloud-context.ts';

/** Fires when what `readCloudCapabilities` returns may have changed for a reason that only the service knows. */
export const capabilitiesChanged = new Emitter();

/** Says whether the user can start tasks in the background, and where they run. Never throws. */
export async function readCloudCapabilities(): Promise<CloudCapabilities> {
  const { apiBaseUrl } = getCloudConfiguration() ?? {};
  const [admission, obstacle] = await Promise.all([
    getCloudAdmission().describe(),
    apiBaseUrl === undefined ? ('not-offered' as const) : findObstacle(),
  ]);
  return {
    ...getCloudContext().getScopeSnapshot(),
    place:
      apiBaseUrl === undefined || readAddressMap(process.env)
        ? { kind: 'this-computer' }
        : { kind: 'server', name: new URL(apiBaseUrl).hostname },
    ...(obstacle && { obstacle }),
    admission,
  };
}

async function findObstacle(): Promise<CloudCapabilities['obstacle']> {
  try {
    return (await getBackgroundTasks().getStatus()).reason ?? undefined;
  } catch {
    return 'service-unavailable';
  }
}
