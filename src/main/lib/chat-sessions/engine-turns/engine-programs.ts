import { createAcpEngineSession } from '#main/lib/agent-engines/acp/acp-engine-adapter.ts';
import { shutdownResidentAcp } from '#main/lib/agent-engines/acp/resident-pool.ts';
import { resolveEngineHarnessRuntimeAvailability } from '#main/lib/agent-engines/availability/harness-availability.ts';
import { buildEngineProcessEnv } from '#main/lib/agent-engines/environment/runtime-environment.ts';
import { definedVariables } from '#main/lib/agent-engines/environment/variables.ts';
import { resolveHarnessStorage } from '#main/lib/agent-engines/harness-storage/harness-storage.ts';
import { temporaryDirectoryOf } from '#main/lib/agent-engines/nuvik-code/contract.ts';
import { openCodeResidentAcpGate } from '#main/lib/agent-engines/opencode/rollout-gates.ts';
import { resolveLaunchConfig } from '#main/lib/agent-engines/processes/launch-config.ts';
import {
  applyHostRuntimeContext,
  HOST_PRIVATE_VARIABLES,
} from '#main/lib/host-tools/shell/command-environment.ts';
import { CodedError } from '#shared/errors.ts';
import type { EnginePrograms } from './launch-runtime.ts';

/** Starts the engine programs that are found on this machine. */
export const installedEnginePrograms: EnginePrograms = {
  async createSession(config, handler) {
    const whole = definedVariables({ ...(await buildEngineProcessEnv()), ...config.environment });
    const environment = applyHostRuntimeContext(whole, {
      ...HOST_PRIVATE_VARIABLES,
      protectedEnv: {},
      assertCurrent: () => config.signal?.throwIfAborted(),
    });
    const availability = resolveEngineHarnessRuntimeAvailability(config.engineId);
    if (!availability.available) {
      throw new CodedError('ENGINE_UNAVAILABLE', { details: { reason: availability.reason } });
    }
    return createAcpEngineSession({ ...config, environment }, handler);
  },
  describeOpenCode(taskId) {
    const { binaryPath, version } = resolveLaunchConfig('opencode');
    return {
      storageNamespace: resolveHarnessStorage('opencode', taskId).environment.OPENCODE_DB!,
      artifactIdentity: version ?? binaryPath,
    };
  },
  findStoredResults: (engine, taskId) =>
    engine === 'vudivadaz'
      ? temporaryDirectoryOf(resolveHarnessStorage(engine, taskId).homeDir)
      : undefined,
  isResident: (engine) => engine === 'opencode' && openCodeResidentAcpGate.get(),
  shutdownResidentProcesses: shutdownResidentAcp,
};
