import { rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { captureDataOwner } from '#main/auth/identity/scope.ts';
import { getRegionCachePath } from '#main/lib/agent-engines/engines.ts';
import { APP_DATA_DIRECTORY } from '#main/lib/apps/constants.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { checkChatIdentityAccess } from '#main/lib/data/ownership.ts';
import {
  getDeviceUserDataDir,
  getDevizovevDir,
  getDevizovevPath,
  pathManager,
} from '#main/lib/data/paths/path-manager.ts';
import { findRemoteConnections } from '#main/lib/device-sync/gateway/current-gateway.ts';
import { flushLogs, getLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { getNetworkProber } from '#main/lib/network/probes/network-prober.ts';
import { collaborationDiagnostics } from '#main/lib/observability/collaboration/collaboration-diagnostics.ts';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import { getDiagnosticLogPaths } from '#main/lib/observability/start-log.ts';
import { createTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { buildValues } from '#shared/build-values.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import {
  archivePendingCrashDumps,
  getBrowserCrashDumpDirectory,
  getFatalArtifactDirectories,
} from './crash-dumps.ts';
import { DiagnosticCollector, type DiagnosticSources } from './diagnostic-collector.ts';
import { generateNetworkDiagnosticReport } from './network-report.ts';
import type {
  DiagnosticArchiveOptions,
  DiagnosticArchiveResult,
  ListedDiagnosticFile,
} from './types.ts';
import { readLatestArchivedSelectiveFailure } from './migration-failures.ts';
import { readUpdaterDescription } from './updater-description.ts';
import { writeVersionsFile } from './versions-file.ts';
import { generateDiagnosticArchive } from './zip-archive.ts';

const directoryPrefix = 'nuvikwork-diagnostics-';

/** Packs the diagnostics into a new file that only the user can read. The caller deletes it. */
export async function collectDiagnosticPackage(
  options: DiagnosticArchiveOptions,
): Promise<DiagnosticArchiveResult> {
  const { contents } = await collect(options);
  const archive = await generateDiagnosticArchive(contents.entries);
  const directory = await createTemporaryDirectory(directoryPrefix);
  const time = new Date().toISOString().slice(0, 19).replaceAll(':', '-');
  const zipPath = path.join(directory, `devizovev-diagnostic-${time}.zip`);
  try {
    await writeFile(zipPath, archive, { flag: 'wx', mode: 0o600 });
  } catch (error) {
    await cleanupDiagnosticPackage(zipPath);
    throw error;
  }
  const { entries, rawSize: totalSize, errors } = contents;
  return { zipPath, totalFiles: entries.size, totalSize, errors };
}

/** Lists the files that `collectDiagnosticPackage` would take. */
export async function listDiagnosticPackageFiles(
  options: DiagnosticArchiveOptions,
): Promise<ListedDiagnosticFile[]> {
  const { contents } = await collect({ ...options, listOnly: true });
  return contents.listedFiles;
}

/** Deletes an archive that `collectDiagnosticPackage` has written. Any other path is left alone. */
export async function cleanupDiagnosticPackage(zipPath: string): Promise<void> {
  const directory = path.dirname(zipPath);
  if (!path.basename(directory).startsWith(directoryPrefix)) return;
  await rm(directory, { recursive: true, force: true, maxRetries: 3 });
}

async function collect(
  options: DiagnosticArchiveOptions & { listOnly?: boolean },
): Promise<DiagnosticCollector> {
  const userData = getDeviceUserDataDir();
  const collector = new DiagnosticCollector(options, buildSources(userData));
  const { errors } = collector.contents;
  try {
    await flushLogs();
    const version = getApplicationVersion();
    const updater = await readUpdaterDescription();
    if (updater) collector.contents.addJson('updates/state.json', updater);
    const migration = await readLatestArchivedSelectiveFailure(userData).catch(() => null);
    if (migration) collector.contents.addJson('migration/latest-failure.json', migration);
    // The agent SDK and its engine are built into the application.
    await writeVersionsFile(version, version, buildValues.commitId, buildValues.commitId, {
      userData,
      vmVersionFile: getDevizovevPath('vm', 'virtualhost', 'VERSION'),
      getInstallType: () => updater?.installType.installType ?? 'unknown',
    });
    const { crashDumps } = getFatalArtifactDirectories(userData);
    await archivePendingCrashDumps(getBrowserCrashDumpDirectory(userData), crashDumps, errors);
  } catch (error) {
    errors.push(`prepare diagnostics: ${errorMessage(error)}`);
  }
  await collector.collect();
  return collector;
}

/** Returns what belongs to the signed-in user, who may share the computer with others. */
function describeOwner(): Pick<DiagnosticSources, 'appData' | 'isOwnTask'> {
  try {
    const owner = captureDataOwner();
    const root = pathManager.getHostDataRoot(owner?.identityKey);
    return {
      appData: path.join(root, APP_DATA_DIRECTORY),
      isOwnTask: (chatId) => !owner || ownsChat(chatId, owner),
    };
  } catch {
    // Nobody is signed in.
    return { appData: undefined, isOwnTask: () => false };
  }
}

function ownsChat(chatId: string, owner: LocalIdentityScope): boolean {
  try {
    return checkChatIdentityAccess(chatId, owner);
  } catch {
    return false;
  }
}

function buildSources(userData: string): DiagnosticSources {
  const runtime = getNetworkRuntime();
  return {
    userData,
    agentHome: getDevizovevDir(),
    ...describeOwner(),
    launchId: getLogger().getSessionId(),
    userDataLogs: getDiagnosticLogPaths(),
    getMachineId,
    readTraceDiagnostics: async (sessionId) => {
      const { agentTraceService } =
        await import('#main/lib/observability/traces/agent-trace-service.ts');
      return agentTraceService.readSessionDiagnostics(sessionId);
    },
    readTrajectory: async (subChatId) => {
      const { getAgentTrajectoryLedger } = await import('../trajectory/start.ts');
      return getAgentTrajectoryLedger().readRecentTurns(subChatId);
    },
    readDeliveries: async (subChatId) => {
      const { readWorkbenchDeliveries } = await import('../workbench-delivery/start.ts');
      return readWorkbenchDeliveries(subChatId);
    },
    readCollaboration: () => {
      const snapshot = collaborationDiagnostics.getSnapshot();
      return snapshot.startup || snapshot.serviceObserved ? snapshot : undefined;
    },
    readRemoteConnections: () =>
      findRemoteConnections()?.readRemoteConnectionCoordination() ?? null,
    network: {
      getState: () => runtime.getNetworkDiagnosticsState(),
      getAttempts: (count) => runtime.getRecentAttempts(count),
      getStreamEvents: (count) => runtime.getRecentNetworkStreamEvents(count),
      getRuntimeEvents: (count) => runtime.getRecentNetworkRuntimeEvents(count),
      getProbes: (count) => getNetworkProber().getRecentProbeResults(count),
      generateReport: () =>
        generateNetworkDiagnosticReport({
          getRegionCachePath,
          getDnsCacheSummary: () => runtime.getDnsCacheSummary(),
        }),
    },
  };
}
