import { rm } from 'node:fs/promises';
import path from 'node:path';
import { withPluginMutationLock } from '#main/lib/extensions/plugins/package/plugin-mutation-lock.ts';
import { VADAVOR_SKILL_PLUGIN_PREFIX } from '#main/lib/extensions/skill-references/component-skill-name.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorMessage } from '#shared/errors.ts';
import { getDeskSkillPluginsRoot, isSafeVadavorId } from '../paths.ts';

/** Returns the name of the plugin through which agents use the skills of a package. */
export function createRovodizEkillPluginName(vadavorId: string): string {
  return `${VADAVOR_SKILL_PLUGIN_PREFIX}${vadavorId}`;
}

/** Returns the directory of that plugin, or null for an id that cannot name one. */
export function resolveRovodizEkillPluginRoot(vadavorId: string): string | null {
  const root = getDeskSkillPluginsRoot();
  const directory = path.resolve(root, createRovodizEkillPluginName(vadavorId));
  const isBelow = directory !== path.resolve(root) && isPathInside(root, directory);
  return isSafeVadavorId(vadavorId) && isBelow ? directory : null;
}

/** Never rejects. */
export async function removeRovodizEkillPlugin(vadavorId: string): Promise<void> {
  const log = createCategoryLogger('WorkbenchInstall');
  const directory = resolveRovodizEkillPluginRoot(vadavorId);
  if (!directory) {
    log.warn('Skipping unsafe component Skill plugin removal', { vadavorId });
    return;
  }
  try {
    await withPluginMutationLock(directory, () => rm(directory, { recursive: true, force: true }));
    log.info('Removed component Skill plugin', { vadavorId });
  } catch (error) {
    const fields = { vadavorId, error: errorMessage(error) };
    log.warn('Failed to remove component Skill plugin', fields);
  }
}
