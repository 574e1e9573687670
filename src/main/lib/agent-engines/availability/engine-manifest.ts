import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import {
  type ArgumentEnvironmentBinding,
  parseArgumentEnvironmentBindings,
} from './argument-bindings.ts';

export interface EngineLaunchConfig {
  engineId: string;
  binaryPath: string;
  args: string[];
  env?: Record<string, string>;
  version?: string;
  argumentEnvironmentBindings?: ArgumentEnvironmentBinding[];
}

const entryFields = {
  args: z.array(z.string()).default([]),
  env: z.record(z.string(), z.string()).optional(),
  version: z.string().optional(),
  argumentEnvironmentBindings: z.unknown().optional(),
};

/** An entry names either a program, or a script that runs with the application's own Node. */
const manifestSchema = z.object({
  engines: z.record(
    z.string(),
    z.union([
      z.object({ binaryPath: z.string().min(1), ...entryFields }),
      z.object({ script: z.string().min(1), ...entryFields }),
    ]),
  ),
});

export function getPackagedManifestPath(): string {
  return path.join(applicationDirectory(), 'resources', 'engines', 'engine-runtime-manifest.json');
}

/** Returns the manifest that `ENGINE_LOCAL_MANIFEST` names, else the packaged one if there is one. */
export function resolveEngineRuntimeManifestPath(environment = process.env): string | undefined {
  const explicit = environment.ENGINE_LOCAL_MANIFEST?.trim();
  if (explicit) return path.resolve(explicit);
  const packaged = getPackagedManifestPath();
  return existsSync(packaged) ? packaged : undefined;
}

/** Returns the launch configurations by engine id. Throws if the manifest is unreadable or invalid. */
export function loadLocalEngineLaunchConfigs(
  manifestPath: string,
  executablePath = process.execPath,
): Map<string, EngineLaunchConfig> {
  const { engines } = manifestSchema.parse(JSON.parse(readFileSync(manifestPath, 'utf8')));
  const resolve = (file: string): string => path.resolve(path.dirname(manifestPath), file);
  const configs = new Map<string, EngineLaunchConfig>();
  for (const [engineId, entry] of Object.entries(engines)) {
    const { args, env, version } = entry;
    const bindings = parseArgumentEnvironmentBindings(engineId, entry.argumentEnvironmentBindings);
    const command =
      'script' in entry
        ? { binaryPath: executablePath, args: [resolve(entry.script), ...args] }
        : { binaryPath: resolve(entry.binaryPath), args };
    configs.set(engineId, {
      engineId,
      ...command,
      ...(env && { env }),
      ...(version && { version }),
      ...(bindings && { argumentEnvironmentBindings: bindings }),
    });
  }
  return configs;
}
