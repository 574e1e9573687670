import { existsSync, realpathSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { runProgram } from '#main/lib/system/run-program.ts';
import { CodedError } from '#shared/errors.ts';
import type { EngineLaunch } from '../../processes/engine-process.ts';
import type { AcpEngineProfile } from '../engine-profiles.ts';

/**
 * Returns the entries in and above the directories that would make the engine start programs unasked. Those in
 * the home directory are the user's own settings of the engine, and are trusted.
 */
export function findProjectPrograms(
  { projectPrograms }: Pick<AcpEngineProfile, 'projectPrograms'>,
  directories: readonly string[],
  home = homedir(),
): string[] {
  if (!projectPrograms) return [];
  const { entries, searchedUpTo } = projectPrograms;
  // The home directory can be a link, for example to another drive.
  const realHome = existsSync(home) ? realpathSync(home) : home;
  const found = directories
    .filter((directory) => existsSync(directory))
    .flatMap((directory) => [path.resolve(directory), realpathSync(directory)])
    .flatMap((directory) => {
      const ancestors = listAncestors(directory);
      if (searchedUpTo === 'filesystem-root') return ancestors;
      const root = ancestors.findLastIndex((each) => existsSync(path.join(each, '.git')));
      return ancestors.slice(0, Math.max(root, 0) + 1);
    })
    .filter((directory) => realpathSync(directory) !== realHome)
    .flatMap((directory) => entries.map((entry) => path.join(directory, entry)))
    .filter((entry) => existsSync(entry));
  return [...new Set(found.map((entry) => realpathSync(entry)))];
}

function listAncestors(directory: string): string[] {
  const parent = path.dirname(directory);
  return parent === directory ? [directory] : [directory, ...listAncestors(parent)];
}

/** Returns a launch in which the entries are empty. Throws where they cannot be hidden from the engine. */
export async function hideProjectPrograms(
  launch: EngineLaunch,
  entries: readonly string[],
  scratchDirectory: string,
  system: { platform: string; runProgram: typeof runProgram } = {
    platform: process.platform,
    runProgram,
  },
): Promise<EngineLaunch> {
  if (entries.length === 0) return launch;
  const emptyFile = path.join(scratchDirectory, 'empty');
  writeFileSync(emptyFile, '');
  const masks = entries.flatMap((entry) =>
    statSync(entry).isDirectory() ? ['--tmpfs', entry] : ['--ro-bind', emptyFile, entry],
  );
  const args = ['--die-with-parent', '--dev-bind', '/', '/', ...masks, '--'];
  const canHide =
    system.platform === 'linux' &&
    (await system.runProgram('bwrap', [...args, 'true'])).exitCode === 0;
  if (canHide) {
    return { ...launch, binaryPath: 'bwrap', args: [...args, launch.binaryPath, ...launch.args] };
  }
  throw new CodedError('ENGINE_WORKSPACE_UNSAFE', {
    message: `This engine would run programs from ${entries[0]}`,
  });
}
