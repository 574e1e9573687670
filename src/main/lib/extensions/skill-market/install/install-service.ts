import { randomUUID } from 'node:crypto';
import { mkdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import type { RecoveredRoots } from '../../plugins/package/recovered-roots.ts';
import { removePluginDirectory } from '../../plugins/package/remove-plugin-directory.ts';
import {
  copyToTrash,
  isSkillEdited,
  type MoveToTrash,
  recordInstalledContent,
} from '../../skills/replaced-versions.ts';
import {
  installDirectory,
  installedDigestKey,
  skillFolderPath,
} from '../../skills/skill-directories.ts';
import {
  parseSkillMd,
  readNamedSkillMd,
  skillDocumentPath,
  updateSkillMd,
} from '../../skills/skill-document.ts';
import type { MarketSkillRecord } from '../market-skill.ts';
import type { ResolvedSkillInstall } from '../sharing/resolved-install.ts';
import {
  checkNames,
  commitSkillDirectory,
  copyDirectoryContentsExclusive,
  withSkillRoot,
} from './commit-directory.ts';
import { downloadFile, normalizePackageHash } from './download.ts';
import type { CacheStats, SkillPackageCache } from './package-cache.ts';
import { writeMarketSourceToFrontmatter, writeShareSourceToFrontmatter } from './provenance.ts';
import { unpackSkill } from './staged-skill.ts';
import { readFileFromZip } from './zip-files.ts';

interface Deps {
  cache: SkillPackageCache;
  getUserRoot: () => string;
  /** Returns the roots of the skills that ship with the application. */
  getBuiltinRoots: () => readonly string[];
  /** Runs a write into a skills root while nobody reads it. */
  withRootWrite: <Result>(root: string, write: () => Promise<Result>) => Promise<Result>;
  fetch: typeof globalThis.fetch;
  moveToTrash: MoveToTrash;
  approvals: Pick<ClientApprovals, 'approvePackageDirectory'>;
  recovered: Pick<RecoveredRoots, 'recover'>;
  log: CategoryLogger;
}

export interface PlaceOptions {
  /** Defaults to the user's skills. */
  destinationRoot?: string;
  /** Updates the installed skill in that folder and keeps its settings. Without it, that folder is an error. */
  replace?: boolean;
  /** Throws `SKILL_EDITED` instead of replacing a skill that the user has changed. */
  keepsEdits?: boolean;
  /** Throws once the installation may no longer proceed, for example after a change of the identity. */
  assertCommit?: () => void;
}

export interface InstallOptions extends PlaceOptions {
  /** What the user has seen and approved. */
  context?: ResolvedSkillInstall;
  /** Defaults to the market's id of the skill. A function chooses it by the skill's own name. */
  targetFolderName?: string | ((name: string) => string);
  /** Changes the unpacked skill before it is installed. Replaces the provenance of the public market. */
  prepareTarget?: (stagedDirectory: string) => Promise<void>;
  /** True for a package that no market has reviewed. */
  needsApproval?: boolean;
  signal?: AbortSignal;
}

export type InstallResult =
  | { success: true; skillId: string; version: string }
  | { success: false; skillId: string; version: string; message: string; error: unknown };

export interface PackageSkillDetail {
  name: string;
  description: string;
  descriptionZh?: string;
  /** The instructions for the agent. */
  markdown: string;
}

type Packaged = Pick<MarketSkillRecord, 'id' | 'version' | 'fileHash'>;

/** Installs skill packages. After a failure or a crash, the old version is there whole, or none. */
export class InstallServiceImpl {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Downloads and installs a skill. A failure is returned, not thrown. */
  async install(
    skill: MarketSkillRecord,
    downloadUrl: string,
    options: InstallOptions = {},
  ): Promise<InstallResult> {
    const { targetFolderName = skill.id, context, prepareTarget, needsApproval } = options;
    const { version } = skill;
    let folderName = typeof targetFolderName === 'string' ? targetFolderName : skill.id;
    try {
      await this.#withPackage(skill, downloadUrl, options.signal, async (archive) => {
        await withTemporaryDirectory('skill-', async (directory) => {
          const staged = await unpackSkill(archive, directory);
          if (prepareTarget) await prepareTarget(staged);
          else await recordSource(staged, skill, context?.shareId);
          if (typeof targetFolderName === 'function') {
            const document = await readNamedSkillMd(skillDocumentPath(staged));
            folderName = targetFolderName(requireDocument(document).header.name);
          }
          const approved = needsApproval ? await this.approve(staged, directory) : staged;
          await this.place(approved, folderName, options);
        });
      });
      this.#deps.log.info('Skill installed', { skillId: folderName, version });
      return { success: true, skillId: folderName, version };
    } catch (error) {
      const message = errorMessage(error);
      this.#deps.log.error('Failed to install skill', { skillId: skill.id, error: message });
      return { success: false, skillId: folderName, version, message, error };
    }
  }

  /**
   * Asks the organisation's hooks whether the user may add the skill. Returns the folder to install, which is a new one in
   * the temporary directory if the hooks have changed the content.
   */
  async approve(staged: string, temporary: string): Promise<string> {
    const { approvals } = this.#deps;
    const write = await approvals.approvePackageDirectory('SkillAdded', staged, 'manual_config');
    if (!write) return staged;
    const approved = path.join(temporary, `approved-${randomUUID()}`);
    await write(approved);
    return approved;
  }

  /** Puts a prepared skill folder in its place. */
  async place(staged: string, folderName: string, options: PlaceOptions = {}): Promise<void> {
    const { getUserRoot, getBuiltinRoots, withRootWrite, moveToTrash } = this.#deps;
    const { destinationRoot: userRoot = getUserRoot(), replace, assertCommit } = options;
    const builtinRoots = getBuiltinRoots().filter(
      (root) => path.resolve(root) !== path.resolve(userRoot),
    );
    const document = requireDocument(await readNamedSkillMd(skillDocumentPath(staged)));
    // The switch of whoever has shared or exported the skill is not the user's.
    if (document.header.disabled) await updateSkillMd(staged, { disabled: undefined });
    // A shared copy of a market's skill tells what the market had, so that an update notices the changes of the sharer.
    if (!document.data[installedDigestKey]) await recordInstalledContent(staged);
    const target = skillFolderPath(userRoot, folderName);
    await this.#deps.recovered.recover(userRoot);
    await withRootWrite(userRoot, async () => {
      if (!replace || !(await isDirectory(target))) {
        const request = { folderName, userRoot, builtinRoots, sourceDir: staged, assertCommit };
        await commitSkillDirectory(request);
        return;
      }
      await withSkillRoot(userRoot, async () => {
        const { name } = document.header;
        for (const root of builtinRoots) await checkNames(root, folderName, name);
        await checkNames(userRoot, folderName, name, { allowExactFolder: true });
        const isEdited = await isSkillEdited(target);
        if (isEdited && options.keepsEdits) {
          throw new CodedError('SKILL_EDITED', { details: { folderName } });
        }
        await keepUserSettings(target, staged);
        assertCommit?.();
        if (isEdited !== false) await copyToTrash(target, moveToTrash);
        await installDirectory(target, async (copy) => {
          await copyDirectory(staged, copy);
          assertCommit?.();
        }).catch((error: unknown) => {
          // Windows refuses to move a folder while a program has one of its files open.
          if (!['EBUSY', 'EPERM'].includes(errorCode(error) ?? '')) throw error;
          const message = `SKILL_DIR_IN_USE:${folderName}`;
          throw new CodedError('SKILL_DIR_IN_USE', { message, cause: error });
        });
      });
    });
  }

  async uninstall(skillId: string): Promise<void> {
    if (!validateFolderName(skillId)) throw new Error(`Invalid skill ID: ${skillId}`);
    const { getUserRoot, withRootWrite, log } = this.#deps;
    const root = getUserRoot();
    try {
      await withRootWrite(root, () => removePluginDirectory(skillFolderPath(root, skillId)));
      log.info('Skill uninstalled', { skillId });
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
      log.warn('Skill not found for uninstall', { skillId });
    }
  }

  clearPackageCache(skillId?: string): Promise<void> {
    return this.#deps.cache.clearPackageCache(skillId);
  }

  getCacheStats(): Promise<CacheStats> {
    return this.#deps.cache.getCacheStats();
  }

  /** Describes a skill by its package, which is downloaded unless it is cached. */
  async getSkillDetail(
    skillId: string,
    downloadUrl: string,
    version: string,
    fileHash?: string,
  ): Promise<PackageSkillDetail> {
    const skill = { id: skillId, version, fileHash };
    const text = await this.#withPackage(skill, downloadUrl, undefined, (archive) =>
      readFileFromZip(archive, 'SKILL.md'),
    );
    if (text === null) throw new Error('SKILL.md not found in skill package');
    const { header, body } = parseSkillMd(text);
    return {
      name: header.name || skillId,
      description: header.description,
      descriptionZh: header.descriptionZh,
      markdown: body.trim(),
    };
  }

  /** A cached package that cannot be used is removed, so that the next attempt downloads it again. */
  async #withPackage<Result>(
    { id, version, fileHash }: Packaged,
    downloadUrl: string,
    signal: AbortSignal | undefined,
    use: (archive: string) => Promise<Result>,
  ): Promise<Result> {
    const { cache, fetch, log } = this.#deps;
    // A package can change without a new version, and others may share another one of the same name.
    const sha256 = normalizePackageHash(fileHash);
    const content = sha256 ?? sha256Hex(downloadUrl);
    const folder = [version, content.slice(0, 16)].filter(Boolean).join('-');
    const archive = cache.getPackageCachePath(id, folder, downloadUrl);
    if (await cache.isPackageCached(archive)) {
      log.debug('Using cached package', { skillId: id, version });
    } else {
      log.debug('Downloading package', { skillId: id, version });
      await downloadFile(downloadUrl, archive, { fetch, log, sha256, signal });
    }
    try {
      return await use(archive);
    } catch (error) {
      await rm(archive, { force: true });
      throw error;
    }
  }
}

async function recordSource(
  staged: string,
  skill: MarketSkillRecord,
  shareId: string | undefined,
): Promise<void> {
  if (shareId !== undefined) {
    // The skills of connectors and tools, which agents are told to use, are known by their source.
    await updateSkillMd(staged, { install_source: undefined });
    await writeShareSourceToFrontmatter(staged, shareId, skill.marketSkillId);
    return;
  }
  const { id, nameCn, descriptionCn, version } = skill;
  const { header } = requireDocument(await readNamedSkillMd(skillDocumentPath(staged)));
  const source = {
    skillId: id,
    nameZh: nameCn,
    descriptionZh: descriptionCn,
    fallbackNameZh: header.nameZh,
    fallbackDescriptionZh: header.descriptionZh,
    version,
  };
  await writeMarketSourceToFrontmatter(staged, source, true);
}

function requireDocument<Document>(document: Document | undefined): Document {
  if (document) return document;
  throw new CodedError('SKILL_PACKAGE_INVALID', { details: { reason: 'name' } });
}

/** A skill that the user has switched off stays off. */
async function keepUserSettings(installed: string, staged: string): Promise<void> {
  const current = await readNamedSkillMd(skillDocumentPath(installed)).catch((error: unknown) => {
    // The folder holds no skill.
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  });
  await updateSkillMd(staged, { disabled: current?.header.disabled || undefined });
}

async function copyDirectory(source: string, destination: string): Promise<void> {
  await mkdir(destination);
  await copyDirectoryContentsExclusive(source, destination);
}

async function isDirectory(directory: string): Promise<boolean> {
  return (await stat(directory).catch(() => undefined))?.isDirectory() ?? false;
}
