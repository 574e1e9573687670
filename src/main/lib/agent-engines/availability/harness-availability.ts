import { accessSync, constants, existsSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { getLoginShell } from '../environment/login-shell.ts';
import {
  type EngineLaunchConfig,
  loadLocalEngineLaunchConfigs,
  resolveEngineRuntimeManifestPath,
} from './engine-manifest.ts';
import {
  applyEngineRequiredArgumentBindings,
  type EngineMode,
  findEngineMode,
  withExeSuffix,
} from './engine-modes.ts';
import { readNpmProgram } from './npm-program.ts';

type HarnessSource = 'dovri-cli-sdk' | 'local-manifest' | 'bundled-binary' | 'installed-program';
type UnavailableReason =
  | 'artifact-missing'
  | 'artifact-not-file'
  | 'artifact-not-executable'
  | 'invalid-manifest'
  | 'unknown-harness';

export type HarnessAvailability =
  | { available: true; harness: string; source: HarnessSource }
  | { available: false; harness: string; reason: UnavailableReason };

/** The places where the programs of engines may be. */
export interface EngineLocations {
  platform: string;
  manifestPath: string | undefined;
  bundledDirectory: string;
  /** The directories that hold the programs which the user has installed. */
  searchDirectories: readonly string[];
}

/** Returns the directory of the engine programs that ship with the product. */
export function getAgentSdkHostBinDir(): string {
  return path.join(applicationDirectory(), 'resources', 'engines', 'bin');
}

/** Looks at the disk on every call, so an engine is offered as soon as the user has installed it. */
export function resolveEngineHarnessRuntimeAvailability(
  harness: string,
  locations?: EngineLocations,
): HarnessAvailability {
  if (harness === 'dovri-cli') return { available: true, harness, source: 'dovri-cli-sdk' };
  const places = locations ?? getEngineLocations();
  const mode = findEngineMode(harness);
  try {
    const { manifestPath } = places;
    const config = manifestPath && loadLocalEngineLaunchConfigs(manifestPath).get(harness);
    if (config && mode) {
      applyEngineRequiredArgumentBindings(mode.engine, config);
      return { available: true, harness, source: 'local-manifest' };
    }
  } catch {
    return { available: false, harness, reason: 'invalid-manifest' };
  }
  if (!mode) return { available: false, harness, reason: 'unknown-harness' };
  const [bundledPath = ''] = listProgramPaths(mode, places);
  const bundled = inspectBundledBinary(harness, bundledPath, places.platform);
  if (bundled.available || !findEngineProgram(harness, places)) return bundled;
  return { available: true, harness, source: 'installed-program' };
}

export function inspectBundledBinary(
  harness: string,
  binaryPath: string,
  platform: string = process.platform,
): HarnessAvailability {
  if (!existsSync(binaryPath)) return { available: false, harness, reason: 'artifact-missing' };
  try {
    if (!statSync(binaryPath).isFile()) {
      return { available: false, harness, reason: 'artifact-not-file' };
    }
    if (platform !== 'win32') accessSync(binaryPath, constants.X_OK);
  } catch {
    return { available: false, harness, reason: 'artifact-not-executable' };
  }
  return { available: true, harness, source: 'bundled-binary' };
}

/** Returns how to start the engine's packaged program, else the one that the user has installed. */
export function findEngineProgram(
  engineId: string,
  locations = getEngineLocations(),
): Pick<EngineLaunchConfig, 'binaryPath' | 'args'> | undefined {
  const mode = findEngineMode(engineId);
  if (!mode) return undefined;
  const { platform } = locations;
  const binaryPath = listProgramPaths(mode, locations).find(
    (file) => inspectBundledBinary(engineId, file, platform).available,
  );
  if (binaryPath) return { binaryPath, args: [] };
  if (platform !== 'win32') return undefined;
  const batchFiles = listDirectories(locations).map((directory) =>
    path.join(directory, `${mode.binaryName}.cmd`),
  );
  return batchFiles.map(readNpmProgram).find(Boolean);
}

function listProgramPaths({ binaryName }: EngineMode, locations: EngineLocations): string[] {
  return listDirectories(locations).map((directory) =>
    path.join(directory, withExeSuffix(binaryName, locations.platform)),
  );
}

function listDirectories({ bundledDirectory, searchDirectories }: EngineLocations): string[] {
  // A relative entry of PATH would start a program from the working directory.
  return [bundledDirectory, ...searchDirectories.filter((entry) => path.isAbsolute(entry))];
}

function getEngineLocations(): EngineLocations {
  // A desktop launcher passes on less of PATH than the user's shell has.
  const paths = [process.env.PATH, getLoginShell().peek()?.PATH];
  return {
    platform: process.platform,
    manifestPath: resolveEngineRuntimeManifestPath(),
    bundledDirectory: getAgentSdkHostBinDir(),
    searchDirectories: [
      ...paths.flatMap((value) => value?.split(path.delimiter) ?? []),
      path.join(homedir(), '.opencode', 'bin'),
      path.join(homedir(), '.local', 'bin'),
      // Where npm installs on Windows. If Node came after our start, our PATH does not have it yet.
      ...(process.env.APPDATA ? [path.join(process.env.APPDATA, 'npm')] : []),
    ],
  };
}
