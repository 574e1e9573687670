import { readFile } from 'node:fs/promises';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { removePluginDirectory } from '../../plugins/package/remove-plugin-directory.ts';
import { listSkillFolderNames, skillFolderPath } from '../../skills/skill-directories.ts';
import { parseSkillMd, skillDocumentPath } from '../../skills/skill-document.ts';
import type { InstallServiceImpl } from '../install/install-service.ts';
import {
  type BundledSkill,
  type BundleOwner,
  connectorInstallSource,
  type ConnectorSkillItem,
  inspectExistingSkill,
  normalizeBundledSkill,
  writeConnectorMetadata,
} from './bundled-skill.ts';

interface Deps {
  installer: Pick<InstallServiceImpl, 'install'>;
  getUserRoot: () => string;
  withRootWrite: <Result>(root: string, write: () => Promise<Result>) => Promise<Result>;
  /** Returns what the user reads about a failure. */
  formatError: (message: string) => string;
  log: CategoryLogger;
}

export interface BundleInstallRequest extends BundleOwner {
  items: readonly ConnectorSkillItem[];
  /** Whether a skill from another source may be replaced. */
  allowReplacement: boolean;
}

export interface BundleWarning {
  skillId: string;
  message: string;
  reason?: 'conflict' | 'install-failed';
}

export interface BundleInstallResult {
  /** The ids of the skills. */
  installed: string[];
  skipped: string[];
  warnings: BundleWarning[];
}

export interface BundleRemovalResult {
  removed: string[];
  skipped: string[];
  warnings: BundleWarning[];
}

const conflictPrefix = 'Skill folder already exists with a different source:';

/** Installs and removes the skills that belong to a connector. A failed skill never fails the connector. */
export class ConnectorSkills {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async installConnectorBundledSkills(request: BundleInstallRequest): Promise<BundleInstallResult> {
    const result: BundleInstallResult = { installed: [], skipped: [], warnings: [] };
    const { connectorId, serverId, assertCurrentScope } = request;
    for (const item of request.items) {
      try {
        const { installed, skill } = await this.#installConnectorBundledSkill(request, item);
        (installed ? result.installed : result.skipped).push(skill.skillId);
      } catch (error) {
        assertCurrentScope?.();
        const message = errorMessage(error);
        const fields = { connectorId, serverId, skillId: item.id, error: message };
        this.#deps.log.warn('Bundled skill install failed', fields);
        result.warnings.push({
          skillId: item.id,
          message: this.#deps.formatError(errorMessage(error)),
          ...(assertCurrentScope && {
            reason: message.startsWith(conflictPrefix) ? 'conflict' : 'install-failed',
          }),
        });
      }
    }
    return result;
  }

  async uninstallConnectorBundledSkills(
    request: BundleOwner & { items: readonly ConnectorSkillItem[] },
  ): Promise<BundleRemovalResult> {
    const result: BundleRemovalResult = { removed: [], skipped: [], warnings: [] };
    const noted = new Set<string>();
    const attempt = async (skillId: string, remove: () => Promise<boolean>): Promise<void> => {
      try {
        ((await remove()) ? result.removed : result.skipped).push(skillId);
      } catch (error) {
        const fields = { ...describe(request), skillId, error: errorMessage(error) };
        this.#deps.log.warn('Bundled skill uninstall failed', fields);
        result.warnings.push({ skillId, message: this.#deps.formatError(errorMessage(error)) });
      }
    };
    for (const item of request.items) {
      await attempt(item.id, async () => {
        const skill = normalizeBundledSkill(item, { requireDownloadUrl: false });
        noted.add(skill.folderName);
        return this.#uninstallConnectorBundledSkill(request.connectorId, skill);
      });
    }
    for (const { folderName, skillId } of await this.#listByMetadata(request.connectorId)) {
      if (noted.has(folderName)) continue;
      await attempt(skillId, () => this.#remove(folderName));
    }
    return result;
  }

  async #installConnectorBundledSkill(
    request: BundleInstallRequest,
    item: ConnectorSkillItem,
  ): Promise<{ installed: boolean; skill: BundledSkill }> {
    const { connectorId, allowReplacement, assertCurrentScope } = request;
    const skill = normalizeBundledSkill(item);
    const { skillId, folderName, version, downloadUrl } = skill;
    const directory = skillFolderPath(this.#deps.getUserRoot(), folderName);
    const existing = await inspectExistingSkill(directory, connectorId, skill);
    if (existing.sameSource && existing.sameVersion) return { installed: false, skill };
    if (existing.exists && !existing.sameSource && !allowReplacement) {
      throw new Error(`${conflictPrefix} ${folderName}`);
    }
    const record = {
      id: skillId,
      name: skillId,
      description: '',
      descriptionCn: '',
      version,
      downloadUrl,
      iconUrl: '',
      tags: [],
    };
    const result = await this.#deps.installer.install(record, downloadUrl, {
      targetFolderName: folderName,
      replace: existing.exists,
      assertCommit: assertCurrentScope,
      prepareTarget: (staged) => writeConnectorMetadata(staged, request, skill),
    });
    if (!result.success) throw result.error;
    return { installed: true, skill };
  }

  async #uninstallConnectorBundledSkill(
    connectorId: string,
    skill: BundledSkill,
  ): Promise<boolean> {
    const directory = skillFolderPath(this.#deps.getUserRoot(), skill.folderName);
    const { sameSource } = await inspectExistingSkill(directory, connectorId, skill);
    return sameSource && this.#remove(skill.folderName);
  }

  async #listByMetadata(connectorId: string): Promise<{ folderName: string; skillId: string }[]> {
    const root = this.#deps.getUserRoot();
    const found: { folderName: string; skillId: string }[] = [];
    for (const folderName of await listSkillFolderNames(root)) {
      const file = skillDocumentPath(skillFolderPath(root, folderName));
      const { data, header } = parseSkillMd(await readFile(file, 'utf8').catch(() => ''));
      const isOwn =
        data.install_source === connectorInstallSource && data.connector_market_id === connectorId;
      if (isOwn) found.push({ folderName, skillId: header.skillId ?? folderName });
    }
    return found;
  }

  async #remove(folderName: string): Promise<boolean> {
    const root = this.#deps.getUserRoot();
    await this.#deps.withRootWrite(root, () =>
      removePluginDirectory(skillFolderPath(root, folderName)),
    );
    return true;
  }
}

function describe({ connectorId, serverId }: BundleOwner): object {
  return { connectorId, serverId };
}
