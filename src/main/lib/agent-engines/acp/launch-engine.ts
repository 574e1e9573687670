import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { bindArguments } from '../availability/argument-bindings.ts';
import type { EngineLaunchConfig } from '../availability/engine-manifest.ts';
import type { EngineSessionConfig } from '../events/engine-session.ts';
import type { EngineFailureDecoder } from '../failures/engine-failure.ts';
import { createHarnessStorage, type HarnessStorage } from '../harness-storage/harness-storage.ts';
import type { EngineKernel } from '../processes/engine-kernel.ts';
import type { EngineLaunch } from '../processes/engine-process.ts';
import { omitVariables } from '../processes/process-environment.ts';
import { AcpProcess } from './acp-process.ts';
import type { AcpEngineProfile } from './engine-profiles.ts';
import { hideProjectPrograms } from './engines/project-programs.ts';

export interface LaunchPlan {
  config: EngineSessionConfig;
  profile: AcpEngineProfile;
  kernel: EngineKernel;
  failureDecoder: EngineFailureDecoder;
  launchConfig: EngineLaunchConfig;
  storage: HarnessStorage;
  /** The engine must not see these files and directories. */
  hiddenEntries: string[];
}

const firstStarts = new KeyedMutex();
const initializedStorages = new Set<string>();

/**
 * Writes an engine's files and starts it. The first start on a storage runs alone, because it creates or migrates
 * the engine's database, and of two that do so at once one dies.
 */
export async function launchEngine(plan: LaunchPlan): Promise<AcpProcess> {
  const { configurationDir } = plan.storage;
  const first = await firstStarts.run(configurationDir, async () => {
    if (initializedStorages.has(configurationDir)) return undefined;
    const acp = await start(plan);
    initializedStorages.add(configurationDir);
    return acp;
  });
  return first ?? start(plan);
}

async function start(plan: LaunchPlan): Promise<AcpProcess> {
  const { config, profile, kernel, launchConfig, storage } = plan;
  config.signal?.throwIfAborted();
  await createHarnessStorage(storage);
  const prepared = await profile.prepareLaunch?.(config, storage, launchConfig);
  const env = { ...launchConfig.env, ...storage.environment, ...prepared?.env };
  const isOwnVariable = (name: string): boolean =>
    profile.ownVariablePrefixes?.some((prefix) => name.startsWith(prefix)) ?? false;
  const launch: EngineLaunch = {
    ...launchConfig,
    ...prepared,
    args: [
      ...launchConfig.args,
      ...bindArguments(launchConfig.argumentEnvironmentBindings ?? [], env),
    ],
    env,
    baseEnvironment: omitVariables(config.environment ?? process.env, isOwnVariable),
    workingDir: config.workingDir,
  };
  const guarded = await hideProjectPrograms(
    launch,
    plan.hiddenEntries,
    storage.configurationDir,
  ).catch(async (error: unknown) => {
    await launch.release?.();
    throw error;
  });
  return AcpProcess.start(guarded, kernel, plan.failureDecoder, config.signal);
}
