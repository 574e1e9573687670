import { readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { NUVIK_VARIABLES } from '#shared/agent-engines/nuvik-code.ts';
import { getPackagedManifestPath } from '../availability/engine-manifest.ts';
import { fieldsOf, textOf } from '../events/wire-values.ts';
import { omitVariables } from '../processes/process-environment.ts';

/** With these set, the installer would leave extensions alone. */
const restrictingVariables = ['NUVIK_CODE_SAFE_MODE', 'NUVIK_CODE_SIMPLE'];
const subject = 'Bundled Nuvik Code extension installer entrypoint';

/** Returns the script that installs extensions. Throws if the manifest names none that can be run. */
export async function resolveVudivadazInstallerEntrypoint(
  environment = process.env,
): Promise<string> {
  const manifestPath = environment.ENGINE_LOCAL_MANIFEST?.trim() || getPackagedManifestPath();
  if (!path.isAbsolute(manifestPath))
    throw new Error('Engine runtime manifest path must be absolute');
  const { engines } = fieldsOf(JSON.parse(await readFile(manifestPath, 'utf8')));
  const entry = textOf(fieldsOf(fieldsOf(engines).vudivadaz).entrypoint)?.trim();
  if (!entry) throw new Error(`${subject} is missing`);
  const root = path.dirname(manifestPath);
  const file = path.resolve(root, entry);
  if (!path.isAbsolute(entry) && !isPathInside(root, file)) {
    throw new Error(`${subject} escapes its manifest root`);
  }
  const found = await stat(file).catch(() => undefined);
  if (!found?.isFile()) throw new Error(`${subject} is unavailable`);
  return file;
}

/** Installs one extension directory into a home of Nuvik Code. Rejects if the installer fails. */
export async function installVudivadazExtension(
  { sourceRoot, nuvikHome }: { sourceRoot: string; nuvikHome: string },
  system: { environment: NodeJS.ProcessEnv; runProgram: RunProgram } = {
    environment: process.env,
    runProgram,
  },
): Promise<void> {
  const entry = await resolveVudivadazInstallerEntrypoint(system.environment);
  const cwd = path.resolve(sourceRoot);
  const args = [entry, 'extensions', 'install', cwd, '--consent', '--scope', 'user'];
  const env = {
    ...omitVariables(system.environment, (name) => restrictingVariables.includes(name)),
    NUVIKWORK_RUN_AS_SCRIPT: '1',
    [NUVIK_VARIABLES.home]: nuvikHome,
  };
  const options = { cwd, env, timeout: 30_000, maxOutput: 1024 * 1024 };
  const { exitCode, timedOut, truncated, stderr } = await system.runProgram(
    process.execPath,
    args,
    options,
  );
  if (exitCode !== 0 || timedOut || truncated) {
    throw new Error(`Failed to install the Nuvik Code extension: ${stderr.trim().slice(-500)}`);
  }
}
