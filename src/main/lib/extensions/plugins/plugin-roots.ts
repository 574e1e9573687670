import { mkdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { captureDataOwner, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { PluginSource } from '#shared/plugins/plugin-records.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import {
  getIdentityExtensionStore,
  type IdentityExtensionStore,
} from '../identity-extensions/identity-extension-store.ts';
import { assertSharedExtensionPackage } from './package/shared-package.ts';
import { RecoveredRoots } from './package/recovered-roots.ts';

/** Folders of the market root that belong to the plugin command line and hold no plugin. */
export const pluginManagementDirectories: readonly string[] = ['plugin-cli'];

export interface PluginRoots {
  custom: string;
  market: string;
}

export interface PluginDirectory {
  directory: string;
  source: PluginSource;
}

interface Deps {
  extensions: Pick<IdentityExtensionStore, 'listFolderNames' | 'packagePath' | 'find'>;
  /** Returns one of the personal plugin directories of an identity. */
  personalDirectory: (
    name: 'plugins' | 'plugins-custom',
    scope: LocalIdentityScope | undefined,
  ) => string;
  /** Returns the identity whose plugins the caller works with, or undefined where all accounts share them. */
  captureScope: () => LocalIdentityScope | undefined;
}

/** Knows where an identity's plugins are kept. */
export class PluginDirectories {
  readonly #deps: Deps;
  readonly #recovered = new RecoveredRoots();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the scope to work under, or undefined where all accounts share their plugins. */
  captureScope(): LocalIdentityScope | undefined {
    return this.#deps.captureScope();
  }

  personalRoots(scope = this.captureScope()): PluginRoots {
    const { personalDirectory } = this.#deps;
    return {
      custom: personalDirectory('plugins-custom', scope),
      market: personalDirectory('plugins', scope),
    };
  }

  /** Creates the personal plugin directories of the identity and returns them. */
  async preparePersonalPlugins(scope = this.captureScope()): Promise<PluginRoots> {
    const roots = this.personalRoots(scope);
    for (const root of [roots.custom, roots.market]) {
      await mkdir(root, { recursive: true, mode: 0o700 });
      await this.#recovered.recover(root);
    }
    return roots;
  }

  /** Returns the folder of the organisation's plugin of that name, if the identity has it. */
  async findExtension(
    scope: LocalIdentityScope | undefined,
    folderName: string,
  ): Promise<string | undefined> {
    return scope && this.#deps.extensions.find(scope, 'plugins', folderName);
  }

  async listExtensions(scope: LocalIdentityScope | undefined): Promise<string[]> {
    return scope ? this.#deps.extensions.listFolderNames(scope, 'plugins') : [];
  }

  extensionPath(scope: LocalIdentityScope, folderName: string): string {
    return this.#deps.extensions.packagePath(scope, 'plugins', folderName);
  }

  /**
   * Returns the folder of an installed plugin. The organisation's plugin comes first, then the user's own, then the
   * market's. Throws if there is none.
   */
  async resolveUserPluginDir(
    folderName: string,
    roots?: Partial<PluginRoots>,
  ): Promise<PluginDirectory> {
    if (!validateFolderName(folderName)) throw new Error('Plugin directory not found');
    const scope = this.captureScope();
    const extension = await this.findExtension(scope, folderName);
    if (extension) return { directory: extension, source: 'enterprise' };
    const { custom, market } = { ...(await this.preparePersonalPlugins(scope)), ...roots };
    for (const [source, root] of [
      ['custom', custom],
      ['market', market],
    ] as const) {
      if (source === 'market' && pluginManagementDirectories.includes(folderName)) continue;
      const directory = path.join(root, folderName);
      const found = await stat(directory).catch(() => undefined);
      if (!found?.isDirectory()) continue;
      await assertSharedExtensionPackage(directory, 'plugins');
      return { directory, source };
    }
    throw new Error('Plugin directory not found');
  }
}

let directories: PluginDirectories | undefined;

export function getPluginDirectories(): PluginDirectories {
  directories ??= new PluginDirectories({
    extensions: getIdentityExtensionStore(),
    personalDirectory: (name, scope) => pathManager.getSdkResourceDir(name, scope?.identityKey),
    captureScope: () => captureDataOwner(getChatIdentityScope()),
  });
  return directories;
}
