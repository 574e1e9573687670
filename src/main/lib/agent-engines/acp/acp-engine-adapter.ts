import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { EngineInteractionHandler } from '../events/engine-interaction.ts';
import type { EngineSessionConfig } from '../events/engine-session.ts';
import { JsonRpcError } from '../failures/acp-errors.ts';
import { createAcpFailureDecoder } from '../failures/acp-failures.ts';
import { EngineFailureError, isEngineFailureError } from '../failures/engine-failure-error.ts';
import { resolveHarnessStorage } from '../harness-storage/harness-storage.ts';
import { ENGINE_DIAGNOSTICS, guardDiagnostics } from '../processes/engine-diagnostics.ts';
import { configureEngineKernelFromHost, type EngineKernel } from '../processes/engine-kernel.ts';
import { AcpEngineSession } from './acp-engine-session.ts';
import type { AcpProcess } from './acp-process.ts';
import { getAcpEngineProfile } from './engine-profiles.ts';
import { findProjectPrograms } from './engines/project-programs.ts';
import { launchEngine, type LaunchPlan } from './launch-engine.ts';
import { openAcpSession, type OpenedAcpSession } from './open-session.ts';
import type { ResidentAcpProcess } from './resident-acp-process.ts';
import { getResidentAcpPool, type ResidentAcpPool } from './resident-pool.ts';

export interface AcpAdapterDeps {
  kernel: EngineKernel;
  pool: ResidentAcpPool;
  agentDataPath: (...segments: string[]) => string;
}

interface ObtainedProcess {
  acp: AcpProcess;
  resident?: ResidentAcpProcess;
  reclaimedIdleProcess?: boolean;
  residentFallbackReason?: string;
}

/**
 * Starts an engine, or reuses a resident one, and opens a session on it. Rejects with an `EngineFailureError`, or
 * with the reason of `config.signal`, and then leaves no process but a resident one.
 */
export async function createAcpEngineSession(
  config: EngineSessionConfig,
  interactionHandler: EngineInteractionHandler,
  deps: AcpAdapterDeps = {
    kernel: configureEngineKernelFromHost(),
    pool: getResidentAcpPool(),
    agentDataPath: getDevizovevPath,
  },
): Promise<AcpEngineSession> {
  const { engineId } = config;
  const kernel = { ...deps.kernel, onDiagnostic: guardDiagnostics(deps.kernel.onDiagnostic) };
  const profile = getAcpEngineProfile(engineId);
  const failureDecoder = createAcpFailureDecoder(engineId);
  const startedAt = Date.now();
  const report = (result: string): void =>
    kernel.onDiagnostic(ENGINE_DIAGNOSTICS.startupOperation, {
      engineId,
      result,
      elapsedMs: Date.now() - startedAt,
    });
  try {
    const plan: LaunchPlan = {
      config,
      profile,
      kernel,
      failureDecoder,
      launchConfig: kernel.resolveLaunchConfig(engineId),
      storage: resolveHarnessStorage(engineId, config.taskId, deps.agentDataPath),
      hiddenEntries: findProgramsOfSession({ config, profile }),
    };
    const session = await openSession(
      plan,
      await obtainProcess(plan, deps.pool),
      interactionHandler,
    );
    report('succeeded');
    return session;
  } catch (cause) {
    report(config.signal?.aborted ? 'cancelled' : 'failed');
    config.signal?.throwIfAborted();
    if (isEngineFailureError(cause)) throw cause;
    const failure = failureDecoder.decode({ phase: 'initialize', protocol: 'acp', cause });
    throw new EngineFailureError(failure, cause);
  }
}

function findProgramsOfSession({
  config,
  profile,
}: Pick<LaunchPlan, 'config' | 'profile'>): string[] {
  const { workingDir, additionalDirectories = [] } = config;
  return findProjectPrograms(profile, [workingDir, ...additionalDirectories]);
}

async function obtainProcess(plan: LaunchPlan, pool: ResidentAcpPool): Promise<ObtainedProcess> {
  if (!plan.config.resident) return { acp: await launchEngine(plan) };
  const key = residentKeyOf(plan);
  const reclaimed = pool.reclaim(key);
  if (reclaimed) return { ...reclaimed, reclaimedIdleProcess: true };
  const residentFallbackReason = pool.admit();
  if (residentFallbackReason) return { acp: await launchEngine(plan), residentFallbackReason };
  return pool.start(key, () => launchEngine(plan), plan.kernel);
}

/** A process keeps the configuration that it was started with, so all of it is part of the key. */
function residentKeyOf({
  config,
  profile,
  launchConfig,
  storage,
  hiddenEntries,
}: LaunchPlan): string {
  // The servers' credentials end with each runtime, and most engines get them when a session opens.
  const mcpServers = Object.entries(config.mcpServers ?? {}).map(([name, server]) =>
    profile.configuresMcpServers ? [name, server] : [name, server.timeout],
  );
  const ofProcess = { ...config, mcpServers, resumeSessionId: undefined, signal: undefined };
  return canonicalJsonDigest([ofProcess, launchConfig, storage, hiddenEntries]);
}

async function openSession(
  plan: LaunchPlan,
  obtained: ObtainedProcess,
  interactionHandler: EngineInteractionHandler,
): Promise<AcpEngineSession> {
  const { config, profile, failureDecoder, kernel } = plan;
  const { acp, resident } = obtained;
  const idle = resident?.idleSession;
  const serversDigest = canonicalJsonDigest(config.mcpServers ?? {});
  const reclaimedIdleSession =
    idle?.serversDigest === serversDigest && idle.sessionId === config.resumeSessionId;
  let isReaping = false;
  const session = new AcpEngineSession({
    acp,
    config,
    profile,
    failureDecoder,
    interactionHandler,
    onDiagnostic: kernel.onDiagnostic,
    isResident: resident !== undefined,
    seesProjectPrograms: () =>
      findProgramsOfSession(plan).some((entry) => !plan.hiddenEntries.includes(entry)),
    async release(idleSession) {
      if (!resident) return acp.stop();
      // An engine that failed or was cut off in mid-turn may still be working.
      return idleSession || isReaping ? resident.release(idleSession) : resident.stop();
    },
  });
  const open = async (): Promise<OpenedAcpSession> => {
    if (reclaimedIdleSession) return { ...idle, resumed: true };
    if (idle && acp.agent.capabilities.closeSession) {
      const closing = acp.request('session/close', { sessionId: idle.sessionId });
      // An engine may have dropped the session already.
      await closing.catch((error: unknown) => {
        if (!(error instanceof JsonRpcError)) throw error;
      });
    }
    return { ...(await openAcpSession(acp, config, profile, kernel.onDiagnostic)), serversDigest };
  };
  const opening = open();
  try {
    session.adopt(await untilAborted(opening, config.signal));
    reportResidentTransport(plan, { ...obtained, reclaimedIdleSession }, 'succeeded');
    return session;
  } catch (error) {
    reportResidentTransport(plan, { ...obtained, reclaimedIdleSession }, 'failed');
    const failure = await acp.explain(error, 'session-create', failureDecoder);
    isReaping = config.signal?.aborted ?? false;
    if (isReaping) void resident?.reapAbandonedOpen(opening);
    await session.close().catch((cleanupError: unknown) => acp.reportCleanupFailure(cleanupError));
    throw failure;
  }
}

function reportResidentTransport(
  { config, kernel }: LaunchPlan,
  obtained: ObtainedProcess & { reclaimedIdleSession: boolean },
  result: 'succeeded' | 'failed',
): void {
  if (config.engineId !== 'opencode') return;
  const { resident, reclaimedIdleProcess = false, reclaimedIdleSession } = obtained;
  const fallbackReason =
    obtained.residentFallbackReason ?? config.residentAcpFallbackReason ?? 'no-resident-config';
  kernel.onDiagnostic(ENGINE_DIAGNOSTICS.residentTransport, {
    mode: resident ? 'resident' : 'dedicated',
    result,
    executionEnv: config.diagnosticContext?.executionEnv,
    ...(resident
      ? { reclaimedIdleProcess, ...(reclaimedIdleSession && { reclaimedIdleSession }) }
      : { fallbackReason }),
  });
}
