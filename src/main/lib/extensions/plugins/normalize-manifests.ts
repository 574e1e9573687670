import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { listSkillFolderNames } from '../skills/skill-directories.ts';
import { listMarketFolders } from './installed-plugins.ts';
import { normalizePluginContentPathsForSdk } from './package/declared-paths.ts';
import { findPluginManifest, parseManifest, writeManifest } from './package/manifest.ts';
import type { PluginRoots } from './plugin-roots.ts';

/** Rewrites the content paths of installed manifests to the form that engines require. Never rejects for one plugin. */
export async function normalizeManifestsForSdk(
  { market, custom }: PluginRoots,
  log: CategoryLogger,
): Promise<void> {
  const directories = [
    ...(await listMarketFolders(market)).map((name) => path.join(market, name)),
    ...(await listSkillFolderNames(custom)).map((name) => path.join(custom, name)),
  ];
  let count = 0;
  for (const directory of directories) {
    try {
      if (await normalizeManifest(directory)) count++;
    } catch (error) {
      log.warn('Skipped incompatible plugin during startup normalization', {
        folderName: path.basename(directory),
        error: errorMessage(error),
      });
    }
  }
  if (count > 0) log.info('Installed plugin manifests normalized for SDK', { count });
}

async function normalizeManifest(directory: string): Promise<boolean> {
  const file = await findPluginManifest(directory);
  if (!file) return false;
  const manifest = parseManifest(await readFile(file, 'utf8'));
  if (!manifest) throw new Error('Invalid plugin.json format');
  const skills = normalizePluginContentPathsForSdk(manifest.skills, 'skills');
  const commands = normalizePluginContentPathsForSdk(manifest.commands, 'commands');
  if (!skills.changed && !commands.changed) return false;
  await writeManifest(file, {
    ...manifest,
    ...(skills.changed && { skills: skills.value }),
    ...(commands.changed && { commands: commands.value }),
  });
  return true;
}
