import { cp } from 'node:fs/promises';
import path from 'node:path';
import { getPersonalSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { withPluginRuntimeSourceWrite } from '#main/lib/extensions/plugin-runtime/source-watchers/active-watchers.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import { digestSkillDirectory } from '#main/lib/extensions/skills/defaults/tree-digest.ts';
import {
  installDirectory,
  removeInstalledDirectory,
} from '#main/lib/extensions/skills/skill-directories.ts';
import {
  readNamedSkillMd,
  skillDocumentPath,
  updateSkillMd,
} from '#main/lib/extensions/skills/skill-document.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { errorCode } from '#shared/errors.ts';

/** The instructions that tell agents how to use a tool. Only the identity that uses the tool has them. */
export interface ToolSkill {
  install: () => Promise<void>;
  /** Replaces those of an earlier release, if that takes less than to install them. */
  update?: () => Promise<void>;
  remove: () => Promise<void>;
}

/** A skill of the same name that the user has made stays as it is. */
export function createToolSkill(folderName: string, installSource: string): ToolSkill {
  const findOwner = async (directory: string): Promise<'nobody' | 'tool' | 'user'> => {
    try {
      const document = await readNamedSkillMd(skillDocumentPath(directory));
      return document?.header.installSource === installSource ? 'tool' : 'user';
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return 'nobody';
      throw error;
    }
  };
  const change = async (
    write: (directory: string, owner: 'nobody' | 'tool') => Promise<void>,
  ): Promise<void> => {
    const root = getPersonalSkillsDir();
    const directory = path.join(root, folderName);
    const owner = await findOwner(directory);
    if (owner === 'user') return;
    await withPluginRuntimeSourceWrite(root, () => write(directory, owner));
    getSkillService().announceChange();
  };
  return {
    async install() {
      const shipped = path.join(
        applicationDirectory(),
        'resources/cli-connectors/skills',
        folderName,
      );
      const installed = path.join(getPersonalSkillsDir(), folderName);
      const digests = await Promise.all([shipped, installed].map(digestSkillDirectory));
      if (digests[0] === digests[1]) return;
      await change(async (directory, owner) => {
        const earlier = owner === 'tool' && (await readNamedSkillMd(skillDocumentPath(directory)));
        await installDirectory(directory, async (staged) => {
          await cp(shipped, staged, { recursive: true });
          if (earlier && earlier.header.disabled) await updateSkillMd(staged, { disabled: true });
        });
      });
    },
    remove: () =>
      change(async (directory, owner) => {
        if (owner === 'tool') await removeInstalledDirectory(directory);
      }),
  };
}
