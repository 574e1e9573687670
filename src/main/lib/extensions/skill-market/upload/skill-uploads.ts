import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { cp, mkdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { createTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import type { SkillUploadResult, UploadDecision } from '#shared/extension-market/skill-records.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { toFolderName } from '#shared/skills/folder-name.ts';
import {
  parseSkillMd,
  readNamedSkillMd,
  readSkillText,
  skillDocumentName,
  skillDocumentPath,
  updateSkillMd,
} from '../../skills/skill-document.ts';
import type { SkillService } from '../../skill-management/skill-service.ts';
import type { InstallServiceImpl } from '../install/install-service.ts';
import { copyPackageFolder } from '../../plugins/package/package-files.ts';
import { installationFields } from '../submissions/skill-package.ts';
import { admitStagedSkill, findSkillDir, unpackSkill } from '../install/staged-skill.ts';

interface Deps {
  /** Lets the user choose a file or a folder. Returns undefined if they cancel. */
  choose: (kind: 'file' | 'folder') => Promise<string | undefined>;
  installer: Pick<InstallServiceImpl, 'approve' | 'place'>;
  skills: Pick<SkillService, 'getInstalledSkillDirectory' | 'injectMetadataToSkillMd'>;
  captureScope: () => LocalIdentityScope | undefined;
}

/** A chosen skill that waits for the user's decision. */
interface PendingUpload {
  temporary: string;
  skillDir: string;
  folderName: string;
  scope: LocalIdentityScope | undefined;
}

const maxPending = 8;

/** Installs skills from the user's disk: a folder, a zip archive or a single SKILL.md. */
export class SkillUploads {
  readonly #deps: Deps;
  readonly #pending = new Map<string, PendingUpload>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns null if the user chose nothing. */
  async upload(kind: 'file' | 'folder'): Promise<SkillUploadResult | null> {
    const scope = this.#deps.captureScope();
    const source = await this.#deps.choose(kind);
    return source === undefined ? null : this.uploadFrom(source, scope);
  }

  async uploadFrom(source: string, scope = this.#deps.captureScope()): Promise<SkillUploadResult> {
    const id = randomUUID();
    const temporary = await createTemporaryDirectory('skill-upload-');
    try {
      const { skillDir, folderName } = await stage(source, temporary);
      const [oldest] = this.#pending.keys();
      if (this.#pending.size >= maxPending && oldest) await this.discard(oldest);
      this.#pending.set(id, { temporary, skillDir, folderName, scope });
      return await this.complete({ tempDir: id });
    } catch (error) {
      this.#pending.delete(id);
      await rm(temporary, { recursive: true, force: true });
      throw error;
    }
  }

  /** Continues an upload with the user's decision. After a failure it waits for another one, such as another name. */
  async complete(decision: UploadDecision): Promise<SkillUploadResult> {
    const { tempDir, overwrite = false, name, description } = decision;
    const upload = this.#pending.get(tempDir);
    if (!upload) throw new CodedError('SKILL_PREVIEW_REQUIRED');
    const { skillDir, scope } = upload;
    if (scope) assertLocalIdentityScope(scope);
    const file = skillDocumentPath(skillDir);
    let text = await readSkillText(file);
    if (name || description) {
      const given = name || parseSkillMd(text).header.name;
      text = this.#deps.skills.injectMetadataToSkillMd(text, given, description || undefined);
      await writeFileAtomic(file, text, { mode: 0o644 });
    }
    const { header } = parseSkillMd(text);
    const metadata = {
      name: header.name,
      description: header.description,
      version: header.version,
    };
    if (!header.name || !header.description) {
      const configReason = header.name ? 'missing-description' : 'missing-name';
      const parsedMetadata = metadata;
      return { success: false, requireConfig: true, configReason, tempDir, parsedMetadata };
    }
    const folderName = await this.#chooseFolder(upload.folderName, header.name);
    try {
      await this.#install(upload, folderName, overwrite);
    } catch (error) {
      // The name may also be that of a builtin skill, which nothing can replace.
      const mayReplace =
        !overwrite &&
        hasErrorCode(error, 'SKILL_TARGET_EXISTS') &&
        existsSync(this.#deps.skills.getInstalledSkillDirectory(folderName));
      if (!mayReplace) throw error;
      const skillName = header.name;
      return { success: false, requireOverwrite: true, tempDir, skillName, metadata };
    }
    await this.discard(tempDir);
    return { success: true, folderName, nameCn: header.nameZh, ...metadata };
  }

  async discard(id: string): Promise<void> {
    const upload = this.#pending.get(id);
    this.#pending.delete(id);
    if (upload) await rm(upload.temporary, { recursive: true, force: true });
  }

  /** Removes everything that waits for a decision. */
  async close(): Promise<void> {
    await Promise.all(Array.from(this.#pending.keys(), (id) => this.discard(id)));
  }

  /** Different skills often come in folders or archives of the same name, such as "main.zip". */
  async #chooseFolder(folderName: string, skillName: string): Promise<string> {
    if (!folderName) return toFolderName(skillName);
    const directory = this.#deps.skills.getInstalledSkillDirectory(folderName);
    const installed = await readNamedSkillMd(skillDocumentPath(directory)).catch(() => undefined);
    const isOther = installed !== undefined && installed.header.name !== skillName;
    return (isOther && toFolderName(skillName)) || folderName;
  }

  async #install(
    { temporary, skillDir, scope }: PendingUpload,
    folderName: string,
    replace: boolean,
  ): Promise<void> {
    const { installer } = this.#deps;
    // Only an installation from a market may say so.
    await updateSkillMd(skillDir, { ...installationFields, skill_id: undefined });
    const approved = await installer.approve(skillDir, temporary);
    await installer.place(approved, folderName, {
      replace,
      assertCommit: () => {
        if (scope) assertLocalIdentityScope(scope);
      },
    });
  }
}

/** Copies the chosen skill into the temporary directory. */
async function stage(
  source: string,
  temporary: string,
): Promise<{ skillDir: string; folderName: string }> {
  const unpacked = path.join(temporary, 'skill');
  const { name, ext } = path.parse(source);
  if ((await stat(source)).isDirectory()) {
    const chosen = await findSkillDir(source);
    if (!chosen) throw new CodedError('SKILL_PACKAGE_INVALID', { details: { reason: 'SKILL.md' } });
    await copyPackageFolder(chosen, unpacked);
    await admitStagedSkill(unpacked);
    return { skillDir: unpacked, folderName: toFolderName(path.basename(chosen)) };
  }
  await mkdir(unpacked);
  if (ext.toLowerCase() === '.md') {
    await cp(source, path.join(unpacked, skillDocumentName));
    await admitStagedSkill(unpacked);
    // The file's name says nothing about the skill.
    return { skillDir: unpacked, folderName: '' };
  }
  const skillDir = await unpackSkill(source, unpacked);
  const folder = skillDir === unpacked ? name : path.basename(skillDir);
  return { skillDir, folderName: toFolderName(folder) };
}
