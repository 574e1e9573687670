import path from 'node:path';
import type { OpenResult } from '#shared/files/file-actions.ts';
import { isProgram } from '../access/programs.ts';
import { ApplicationQueryCache } from './application-query-cache.ts';
import type { LocalDevToolInfo } from './dev-tools/definitions.ts';
import { type LaunchHooks, toPngDataUrl } from './provider.ts';
import type { OfferedApplication } from './system-file-application-service.ts';

interface Deps {
  discoverTools: () => Promise<LocalDevToolInfo[]>;
  /** Returns whether the tool started. */
  launchTool: (appPath: string, file: string) => Promise<boolean>;
  openDefault: (file: string, onUnavailable?: () => void) => Promise<OpenResult>;
  showInFolder: (file: string) => Promise<void>;
}

/** Editors are not offered for these. */
const binaryFiles =
  /^\.(?:doc[xm]?|xls[xm]?|ppt[xm]?|od[tsp]|pdf|png|jpe?g|gif|webp|tiff?|mp[34]|mov|wav|zip)$/i;

/** Opens files with the well-known tools: editors, the default application and the file manager. */
export class RegisteredTargets {
  readonly #deps: Deps;
  readonly #cache = new ApplicationQueryCache<{ success: true; tools: LocalDevToolInfo[] }>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the installed editors that suit the file. */
  async list(file: string): Promise<OfferedApplication[]> {
    if (binaryFiles.test(path.extname(file))) return [];
    return (await this.#discover())
      .filter(({ appPath }) => appPath !== null)
      .map(({ id, name, icon }) => ({
        target: { type: 'registered', id },
        name,
        icon: toPngDataUrl(icon),
      }));
  }

  async openRegisteredTarget(id: string, file: string, hooks: LaunchHooks): Promise<OpenResult> {
    const { launchTool, openDefault, showInFolder } = this.#deps;
    if (id === 'default-app' || id === 'folder') {
      const isOpened = id === 'default-app' && !(await isProgram(file));
      await hooks.beforeLaunch?.();
      if (isOpened) return openDefault(file, hooks.onUnavailable);
      await showInFolder(file);
      return { success: true };
    }
    const appPath = (await this.#discover()).find((tool) => tool.id === id)?.appPath;
    if (!appPath) return { success: false, reason: 'invalid_app' };
    await hooks.beforeLaunch?.();
    if (await launchTool(appPath, file)) return { success: true };
    this.#cache.clear();
    hooks.onUnavailable?.();
    return { success: false, reason: 'open_failed' };
  }

  async #discover(): Promise<LocalDevToolInfo[]> {
    const { tools } = await this.#cache.queryApplications('tools', async () => ({
      success: true,
      tools: await this.#deps.discoverTools(),
    }));
    return tools;
  }
}
