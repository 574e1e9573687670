import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { addGateFeature, registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { registerAgentMessageSteeringFeature } from '#main/lib/chat-sessions/steering/steering-switch.ts';
import { vmV2Gate } from '#main/lib/host-tools/shell/execution-environment.ts';
import { followServerConnectorPolicy } from '#main/lib/mcp/access/server-policy.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getAppModes } from '#main/lib/remote-config/app-modes/start.ts';
import { getProfileOverrideService } from '#main/lib/remote-config/profile-override/profile-override.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { isRecord } from '#shared/json.ts';
import type { RuntimeMode } from '#shared/profile/runtime-modes.ts';

/** Connects the areas above the remote configuration to it, until disposed. */
export function startConfigConsumers(): Dispose {
  getProfileOverrideService().connect({
    countAppModeRunningTasks: () => getChatSessions().sessions.getRunningTaskIds().length,
  });
  const subscriptions = [
    followServerConnectorPolicy(getMcpRuntime().executionPolicy),
    registerAgentMessageSteeringFeature(),
    addGateFeature(registerVmGate),
    getAppModes().checkpoints.onModeClosed((mode) => void suspendScheduledTasks(mode)),
  ];
  return () => disposeAll(subscriptions);
}

/** Switches off the scheduled tasks of a mode that the organisation has closed. */
async function suspendScheduledTasks({ sessionNamespace }: RuntimeMode): Promise<void> {
  try {
    const scope = getAuthManagerV2().requireLocalIdentityScope();
    const { getScheduledTasks } = await import('#main/lib/scheduled-tasks/scheduled-tasks.ts');
    runWithChatIdentityScope(scope, () =>
      getScheduledTasks().cronService.suspendTasksForNamespace(sessionNamespace),
    );
  } catch (error) {
    // They still cannot run, because their mode is not active. The next checkpoint tries again.
    createCategoryLogger('AppModes').warn('Failed to suspend scheduled tasks', { error });
  }
}

function registerVmGate(): void {
  vmV2Gate.registerVmV2Feature(({ key, onChange }) =>
    // The gate has restored its own snapshot, so it hears only what the service confirms.
    registerFeatureGate({
      key,
      dispatchDeletedAsNull: true,
      requireConfirmedInitialResponse: true,
      onChange: (value, { localOverride }) =>
        onChange(isRecord(value) ? { useVm: value.useVm === true } : null, !localOverride),
    }),
  );
}
