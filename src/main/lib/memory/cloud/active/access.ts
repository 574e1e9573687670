import type { CloudMemoryAccess } from '../../cloud-memory-access.ts';
import { DEFAULT_AGENT_NAME } from '../../store/awareness-paths.ts';
import { removeRetiredWorkspaces } from '../migration/rollout-workspace.ts';
import { removeMemoryFiles } from '../replica/projected-files.ts';
import type { ActiveCloudMemory } from './active-cloud-memory.ts';
import type { ActiveCloudAgent } from './activation.ts';

/** Returns what turns, reflections and the settings need of the cloud memory. */
export function createCloudMemoryAccess(cloud: ActiveCloudMemory): CloudMemoryAccess {
  return {
    isCloudAccount: () => cloud.get(DEFAULT_AGENT_NAME)?.boundTo === 'cloud',
    getRolloutPolicy: () => cloud.getPolicy(),
    getService(agentName) {
      const agent = cloud.get(agentName);
      return agent?.boundTo === 'cloud' ? agent.service : undefined;
    },
    whenReady: (agentName) => cloud.prepare(agentName),
    async forgetCopies(agentName) {
      const agent = cloud.get(agentName);
      if (agent?.boundTo) await forgetCopies(agent);
      else if (agent?.migration.choice?.state === 'failed') {
        // What the failed move has written to the cloud is removed as soon as it can be reached.
        await agent.migration.setChoice({ ...agent.migration.choice, state: 'skipped' });
        cloud.schedule(agent, 'deleted');
      }
    },
  };
}

async function forgetCopies({ awarenessDir, service, migration }: ActiveCloudAgent): Promise<void> {
  await service.forgetOperations();
  await migration.clearArchive();
  await removeRetiredWorkspaces(service.store.root);
  // The files from before the move are still there, out of use.
  await removeMemoryFiles(awarenessDir);
}
