import path from 'node:path';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type EngineLaunchConfig,
  loadLocalEngineLaunchConfigs,
  resolveEngineRuntimeManifestPath,
} from '../availability/engine-manifest.ts';
import {
  applyEngineRequiredArgumentBindings,
  ENGINE_MODES,
  findEngineMode,
  withExeSuffix,
} from '../availability/engine-modes.ts';
import { findEngineProgram, getAgentSdkHostBinDir } from '../availability/harness-availability.ts';
import { DENIED_MEDIA_AND_SEARCH_TOOLS } from '../harness-storage/harness-tools.ts';

/** Returns the launch configurations of the engine manifest. Throws if it cannot be read. */
export function readManifestLaunchConfigs(): Map<string, EngineLaunchConfig> {
  const manifestPath = resolveEngineRuntimeManifestPath();
  return manifestPath ? loadLocalEngineLaunchConfigs(manifestPath) : new Map();
}

/** Returns how to start an engine: as the manifest says, else its packaged or installed program. */
export function resolveLaunchConfig(
  engineId: string,
  readManifest = readManifestLaunchConfigs,
): EngineLaunchConfig {
  if (engineId === 'dovri-cli')
    return { engineId, binaryPath: '<dovri-cli-sdk-managed>', args: [] };
  const local = readManifest().get(engineId);
  const mode = findEngineMode(engineId);
  if (local) return mode ? applyEngineRequiredArgumentBindings(mode.engine, local) : local;
  if (!mode) {
    const available = Object.keys(ENGINE_MODES).join(', ');
    throw new Error(
      `engine-kernel-bridge: resolveLaunchConfig cannot find any mode for engineId=${engineId} (available: ${available})`,
    );
  }
  const packaged = path.join(getAgentSdkHostBinDir(), withExeSuffix(mode.binaryName));
  const program = findEngineProgram(engineId) ?? { binaryPath: packaged, args: [] };
  return applyEngineRequiredArgumentBindings(mode.engine, { engineId, ...program });
}

export function logEngineCapabilitySnapshot(
  manifestSource: 'explicit' | 'bundled',
  launchConfigs: Map<string, EngineLaunchConfig>,
  log: CategoryLogger,
): void {
  const engines = [...launchConfigs].map(([engineId, { version = null }]) => {
    const facts = {
      runtimeVersion: version,
      artifactVersion: version,
      subAgentProjection: engineId === 'vudivadaz' ? 'native' : 'unsupported',
      nativeDeniedToolCount: DENIED_MEDIA_AND_SEARCH_TOOLS[engineId]?.length ?? 0,
      capabilitySource: 'host-adapter-static',
    };
    return [engineId, facts] as const;
  });
  log.info('Loaded engine capability snapshot', {
    manifestSource,
    engineCount: engines.length,
    engines: Object.fromEntries(engines),
    zezezIzi: {
      runtime: 'sdk-managed',
      subAgentProjection: 'sdk-managed',
      nativeDeniedToolCount: 2,
      managedCapabilityCount: 3,
    },
  });
}
