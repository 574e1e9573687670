import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { agentTraceService } from '#main/lib/observability/traces/agent-trace-service.ts';
import { getCrashLogger } from '#main/lib/system/lifecycle/crash-logger.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import type { EngineLaunchConfig } from '../availability/engine-manifest.ts';
import { releaseOpenCodeConfiguration } from '../harness-storage/opencode-snapshots.ts';
import { EngineDiagnosticRouter, type EngineDiagnosticSink } from './engine-diagnostics.ts';
import {
  logEngineCapabilitySnapshot,
  readManifestLaunchConfigs,
  resolveLaunchConfig,
} from './launch-config.ts';
import { EngineProcessRegistry } from './lease-registry.ts';
import { CLI_IDENTITY_TICKET_ENV } from './process-environment.ts';
import { inspectProcess } from './process-inspection.ts';
import { isTrustedLease } from './process-lease.ts';
import type { ProcessTelemetryProvider } from './process-telemetry.ts';
import {
  type EnginePlatform,
  isProcessAlive,
  isProcessTreeAlive,
  terminateEngineProcessTree,
} from './terminate-process-tree.ts';

const LEASE_FILE_PATH = 'engine-processes.json';

/** Holds what every start of an engine process needs from the host. */
export interface EngineKernel {
  platform: EnginePlatform;
  /** No engine process inherits these variables. */
  omittedProcessEnvironmentKeys: readonly string[];
  resolveLaunchConfig: (engineId: string) => EngineLaunchConfig;
  lifecycleObserver: Pick<EngineProcessRegistry, 'register'>;
  onDiagnostic: EngineDiagnosticSink;
  telemetryProvider?: ProcessTelemetryProvider;
}

const platform: EnginePlatform = { isWindows: process.platform === 'win32' };
let kernel: EngineKernel | undefined;
let registry: EngineProcessRegistry | undefined;

/** Returns the application's kernel. Only the first call configures it. */
export function configureEngineKernelFromHost(): EngineKernel {
  if (kernel) return kernel;
  const log = createCategoryLogger('Engine');
  try {
    const manifestSource = process.env.ENGINE_LOCAL_MANIFEST?.trim() ? 'explicit' : 'bundled';
    logEngineCapabilitySnapshot(manifestSource, readManifestLaunchConfigs(), log);
  } catch (error) {
    log.warn('Failed to read the engine manifest', { error: errorMessage(error) });
  }
  kernel = {
    platform,
    omittedProcessEnvironmentKeys: [CLI_IDENTITY_TICKET_ENV],
    resolveLaunchConfig,
    lifecycleObserver: getRegistry(),
    onDiagnostic: new EngineDiagnosticRouter({ log }).route,
    telemetryProvider,
  };
  return kernel;
}

/** Lets engines send their spans to the host, while turns are traced. */
const telemetryProvider: ProcessTelemetryProvider = {
  async openProcess(_runtimeEpochId, { engineId }) {
    // OpenCode's spans do not join the trace of the turn. The model proxy measures its calls.
    const grant = engineId === 'opencode' ? undefined : await agentTraceService.openProcess();
    return grant && { ...grant, reservedPrefixes: ['OTEL_', 'NUVIKWORK_TELEMETRY_'] };
  },
};

function getRegistry(): EngineProcessRegistry {
  registry ??= new EngineProcessRegistry({
    leasePath: getDeviceDataPath(LEASE_FILE_PATH),
    ownerPid: process.pid,
    isProcessAlive,
    isProcessTreeAlive: (pid) => isProcessTreeAlive(pid, platform),
    inspectProcess: (pid) => inspectProcess(pid, { platform, runProgram, isProcessAlive }),
    isTrustedLease: (lease) => isTrustedLease(lease, readManifestLaunchConfigs),
    releaseResource: async ({ engineId, resourceId }) =>
      engineId !== 'opencode' || !resourceId || releaseOpenCodeConfiguration(resourceId),
    terminateProcessTree: (pid) => terminateEngineProcessTree({ pid, platform }),
    onDiagnostic(level, message, detail) {
      createCategoryLogger('Engine')[level](message, detail);
      getCrashLogger()[level]('[ENGINE-SUBPROCESS]', message, detail);
    },
  });
  return registry;
}

/** Ends the engine processes that a crash of the application left behind. */
export function sweepOrphanedEngineProcesses(): Promise<void> {
  return getRegistry().sweep();
}
