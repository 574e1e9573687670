import { randomUUID } from 'node:crypto';
import { mkdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import type { SelectedPluginPackage } from '#shared/extension-market/plugin-records.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { toFolderName } from '#shared/skills/folder-name.ts';
import { pluginMcpFileName } from '../plugins/package/connectors.ts';
import { findPluginPackageRoot } from '../plugins/package/package-root.ts';
import { type PlaceOptions, placePlugin } from '../plugins/install-package.ts';
import { writeIdentityPluginState } from '../plugins/identity-plugin-state.ts';
import { validatePluginPackage } from '../plugins/package/declared-content.ts';
import { scanPluginCommands, scanPluginSkills } from '../plugins/package/package-content.ts';
import { assertSharedExtensionPackage } from '../plugins/package/shared-package.ts';
import type { PluginDirectories } from '../plugins/plugin-roots.ts';
import { copyToTrash, type MoveToTrash } from '../skills/replaced-versions.ts';
import { assertResourceTree } from '../skills/resource-tree.ts';
import { downloadFile } from '../skill-market/install/download.ts';
import { describePluginPrograms } from './plugin-programs.ts';
import { copyPackageFolder } from '../plugins/package/package-files.ts';

interface Deps extends Pick<PlaceOptions, 'approvals' | 'withSourceWrite'> {
  /** Lets the user choose an archive or a folder. Returns undefined if they cancel. */
  choose: (kind: 'file' | 'folder') => Promise<string | undefined>;
  directories: Pick<PluginDirectories, 'captureScope' | 'preparePersonalPlugins'>;
  announceInstall: (replacedFolder?: string) => Promise<void>;
  fetch: typeof globalThis.fetch;
  moveToTrash: MoveToTrash;
  log: CategoryLogger;
}

interface Selection {
  temporary: string;
  pluginRoot: string;
  folderName: string;
  scope: LocalIdentityScope | undefined;
}

interface InstallOptions {
  replace?: boolean;
  /** Lets the user look at the plugin before anything of it runs. */
  isSwitchedOff?: boolean;
}

type Prepare = (pluginRoot: string) => Promise<void>;

const maxSelections = 8;
const packageLimits = { maxEntries: 5000, maxBytes: 128 * 1024 * 1024 };

/** Installs plugins that the user chooses from disk or by address, after they have seen what it is. */
export class PluginSelections {
  readonly #deps: Deps;
  readonly #selections = new Map<string, Selection>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns null if the user chose nothing. */
  async selectPackage(kind: 'file' | 'folder'): Promise<SelectedPluginPackage | null> {
    const source = await this.#deps.choose(kind);
    return source === undefined ? null : this.selectFrom(source);
  }

  selectFrom(source: string): Promise<SelectedPluginPackage> {
    return this.#select(async (temporary) => {
      const unpacked = path.join(temporary, path.parse(source).name || 'plugin');
      if ((await stat(source)).isDirectory()) {
        const { pluginRoot } = await findPluginPackageRoot(source);
        await copyPackageFolder(pluginRoot, unpacked);
      } else {
        await mkdir(unpacked);
        await unpackZip(source, unpacked, packageLimits);
      }
      return unpacked;
    });
  }

  /** `prepare` may add to the package once it has been accepted. */
  selectPackageFromUrl(
    url: string,
    sha256?: string,
    prepare?: Prepare,
  ): Promise<SelectedPluginPackage> {
    return this.#select(async (temporary) => {
      const { fetch, log } = this.#deps;
      const archive = path.join(temporary, 'package.zip');
      await downloadFile(url, archive, { fetch, log, sha256 });
      const unpacked = path.join(temporary, 'plugin');
      await mkdir(unpacked);
      await unpackZip(archive, unpacked, packageLimits);
      return unpacked;
    }, prepare);
  }

  async installSelectedPackage(
    selectionId: string,
    { replace = false, isSwitchedOff = false }: InstallOptions = {},
  ): Promise<{ folderName: string }> {
    const { directories, approvals, withSourceWrite, announceInstall, moveToTrash } = this.#deps;
    const selection = this.#selections.get(selectionId);
    if (!selection) throw new CodedError('PLUGIN_SELECTION_EXPIRED');
    const { scope, pluginRoot, folderName } = selection;
    if (scope) assertLocalIdentityScope(scope);
    const { custom: root } = await directories.preparePersonalPlugins(scope);
    if (isSwitchedOff) {
      await writeIdentityPluginState(root, scope?.identityKey ?? '', folderName, true);
    }
    const installed = path.join(root, folderName);
    // It can be one that the user has made.
    if (replace && (await pathExists(installed))) {
      await copyToTrash(installed, moveToTrash, { except: [pluginMcpFileName] });
    }
    await placePlugin(pluginRoot, {
      root,
      scope,
      folderName,
      replace,
      approvalSource: 'manual_config',
      approvals,
      withSourceWrite,
    });
    // A failed installation keeps the selection, so that the user can decide to replace the installed plugin.
    await this.discard(selectionId);
    await announceInstall(replace ? folderName : undefined);
    return { folderName };
  }

  async discard(selectionId: string): Promise<void> {
    const selection = this.#selections.get(selectionId);
    this.#selections.delete(selectionId);
    if (selection) await rm(selection.temporary, { recursive: true, force: true });
  }

  async close(): Promise<void> {
    await Promise.all(Array.from(this.#selections.keys(), (id) => this.discard(id)));
  }

  async #select(
    fetchPackage: (temporary: string) => Promise<string>,
    prepare?: Prepare,
  ): Promise<SelectedPluginPackage> {
    const { directories } = this.#deps;
    const scope = directories.captureScope();
    const temporary = await createTemporaryDirectory('plugin-selection-');
    try {
      const { pluginRoot } = await findPluginPackageRoot(await fetchPackage(temporary));
      await assertResourceTree(pluginRoot);
      await assertSharedExtensionPackage(pluginRoot, 'plugins');
      const manifest = await validatePluginPackage(pluginRoot);
      const { name, version, description } = manifest;
      const [skills, commands, programs] = await Promise.all([
        scanPluginSkills(pluginRoot),
        scanPluginCommands(pluginRoot),
        describePluginPrograms(pluginRoot, manifest, t),
      ]);
      await prepare?.(pluginRoot);
      if (scope) assertLocalIdentityScope(scope);
      const folderName = toFolderName(name);
      if (!folderName) throw new Error('Invalid plugin folder name');
      const { custom, market } = await directories.preparePersonalPlugins(scope);
      // The user's own plugin also hides the market's of that name.
      const installed = await Promise.all(
        [custom, market].map((root) => pathExists(path.join(root, folderName))),
      );
      const selectionId = randomUUID();
      const [oldest] = this.#selections.keys();
      if (this.#selections.size >= maxSelections && oldest) await this.discard(oldest);
      this.#selections.set(selectionId, { temporary, pluginRoot, folderName, scope });
      return {
        selectionId,
        folderName,
        name,
        version: typeof version === 'string' ? version : undefined,
        description: typeof description === 'string' ? description : undefined,
        skillCount: skills.length,
        commandCount: commands.length,
        programs,
        isInstalled: installed.includes(true),
      };
    } catch (error) {
      await rm(temporary, { recursive: true, force: true });
      throw error;
    }
  }
}
