import { lstat, mkdir, readFile, realpath } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import {
  parseSkillMdStrict,
  readNamedSkillMd,
  type SkillDocument,
  skillDocumentPath,
} from '../skills/skill-document.ts';
import type { SkillService } from './skill-service.ts';

interface Deps {
  skills: Pick<SkillService, 'getUserSkillsDir' | 'list'>;
  moveToSystemTrash: (target: string) => Promise<void>;
  now: () => number;
  log: CategoryLogger;
}

/** Returns what is wrong with the name of a user's skill, if anything. */
export function validateSkillName(name: string): string | undefined {
  if (name === '') return 'Missing required parameter: name';
  if (name.length > 64) return 'Skill name too long (max 64 characters)';
  if (!validateFolderName(name)) return 'Skill name contains invalid characters (no .., /, \\)';
  if (/^[a-z0-9-]+$/.test(name)) return undefined;
  return 'Skill name must use only lowercase letters, digits, and hyphens (e.g. my-skill)';
}

/** Writes and removes the folders of the user's own skills. Each `check` throws once the identity has changed. */
export class UserSkillFiles {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the skill's folder, or undefined if there is none. */
  async find(name: string): Promise<string | undefined> {
    const directory = this.#folderOf(name);
    try {
      await lstat(directory);
      return directory;
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined;
      throw error;
    }
  }

  /** Throws if a link leads the target's parent out of the user's skills directory. */
  async assertSkillPath(target: string): Promise<void> {
    const root = await realpath(this.#deps.skills.getUserSkillsDir());
    const parent = await realpath(path.dirname(target));
    if (parent !== root && !isPathInside(root, parent)) {
      throw new Error('Skill path escapes the current identity root');
    }
  }

  /** Returns what an update replaces, and the frontmatter that it has to keep, such as the user's switch. */
  async readDocument(name: string): Promise<SkillDocument | undefined> {
    try {
      return await readNamedSkillMd(skillDocumentPath(this.#folderOf(name)));
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined;
      throw error;
    }
  }

  /** Writes the skill's document, and returns its folder. */
  async write(name: string, content: string, check: () => void): Promise<string> {
    const directory = this.#folderOf(name);
    const file = skillDocumentPath(directory);
    check();
    await mkdir(directory, { recursive: true });
    await this.assertSkillPath(file);
    check();
    await writeFileAtomic(file, content, { mode: 0o644 });
    return directory;
  }

  /** Returns whether the folder holds exactly this document, and agents are offered the skill. */
  async recognizeCreatedSkill(name: string, expectedContent: string): Promise<boolean> {
    const text = await readFile(skillDocumentPath(this.#folderOf(name)), 'utf8');
    if (text !== expectedContent) return false;
    const { header } = parseSkillMdStrict(text);
    if (header.name !== name || !header.description || header.disabled) return false;
    return (await this.#deps.skills.list()).some(
      (skill) =>
        skill.source === 'user' &&
        skill.folderName === name &&
        skill.name === name &&
        skill.description === header.description &&
        !skill.disabled,
    );
  }

  /** Moves the folder to the system's trash, or else to ".trash" in the skills directory. */
  async moveToTrash(directory: string, name: string, check: () => void): Promise<void> {
    const { skills, moveToSystemTrash, now, log } = this.#deps;
    check();
    try {
      await moveToSystemTrash(directory);
      return;
    } catch (error) {
      log.warn('Failed to move a skill to the system trash', { name, error: errorMessage(error) });
    }
    check();
    const trash = path.join(skills.getUserSkillsDir(), '.trash');
    await mkdir(trash, { recursive: true });
    const target = path.join(trash, `devizovev-skill-${name}-${now()}`);
    await this.assertSkillPath(target);
    check();
    await renameWithRetry(directory, target);
    await lstat(target);
  }

  #folderOf(name: string): string {
    return path.join(this.#deps.skills.getUserSkillsDir(), name);
  }
}
