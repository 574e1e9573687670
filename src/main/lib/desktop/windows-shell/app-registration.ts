import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import {
  getWindowsInstallRootDir,
  type Installation,
  WINDOWS_LANCHER_FILENAME,
} from '#main/lib/config/install-layout.ts';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ShortcutFiles } from './shortcut-files.ts';

interface Deps {
  appId: string;
  /** The product's name, which is also the name of its shortcuts. */
  name: string;
  installation: Pick<Installation, 'isPackaged' | 'platform' | 'executable' | 'appPath'>;
  environment: NodeJS.ProcessEnv;
  /** The user's desktop, if Windows could tell it. */
  desktopDirectory: string | undefined;
  iconPath: string;
  shortcuts: Pick<ShortcutFiles, 'read' | 'write'>;
  runProgram: RunProgram;
  log: CategoryLogger;
}

const startMenu = path.join('Microsoft', 'Windows', 'Start Menu', 'Programs');

/**
 * Registers the application with Windows, which shows notifications under its name and icon only if a shortcut carries
 * its id. No operation throws.
 */
export class WindowsAppRegistration {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Repairs the application's shortcuts, and adds one to the Start menu if it has none there. */
  async registerShortcuts(activatorClassId: string): Promise<void> {
    let isInMenu = false;
    for (const file of this.getShortcutCandidatePaths()) {
      const isRepaired = await this.repairShortcut(file, activatorClassId);
      isInMenu ||= isRepaired && file.includes(startMenu);
    }
    if (!isInMenu) await this.ensurePerUserStartMenuShortcut(activatorClassId);
  }

  /** Returns where an installer or an earlier version may have put the application's shortcuts. */
  getShortcutCandidatePaths(): string[] {
    const { environment, desktopDirectory, name } = this.#deps;
    const { APPDATA, PROGRAMDATA, PUBLIC } = environment;
    const file = this.#fileName;
    const menus = [APPDATA, PROGRAMDATA].flatMap((folder) => (folder ? programsIn(folder) : []));
    const paths = menus.flatMap((menu) => [path.join(menu, name, file), path.join(menu, file)]);
    if (desktopDirectory) paths.push(path.join(desktopDirectory, file));
    if (PUBLIC) paths.push(path.join(PUBLIC, 'Desktop', file));
    return [...new Set(paths)];
  }

  /** Gives a shortcut the application's id and target. Returns whether it was rewritten. */
  async repairShortcut(file: string, activatorClassId: string): Promise<boolean> {
    const { appId, shortcuts, installation, log } = this.#deps;
    if (!existsSync(file)) return false;
    try {
      const old = await shortcuts.read(file);
      const isLauncherUsed = this.shouldUseWindowsLancher();
      const target = isLauncherUsed
        ? this.getWindowsLancherPathOrCurrentExe()
        : old.target || installation.executable;
      const updated = await shortcuts.write(file, 'update', {
        ...old,
        target,
        cwd: (!isLauncherUsed && old.cwd) || path.dirname(target),
        args: isLauncherUsed ? '' : old.args,
        // Windows then takes the icon of the target.
        icon: '',
        iconIndex: 0,
        appUserModelId: appId,
        toastActivatorClsid: activatorClassId,
      });
      const data = { path: file, updated, appId, activatorClassId };
      log.info('Windows notification shortcut repaired', data);
      return updated;
    } catch (error) {
      const data = { path: file, error: errorMessage(error) };
      log.warn('Failed to repair Windows notification shortcut', data);
      return false;
    }
  }

  /** Writes the shortcut in the user's Start menu. Returns whether it was written. */
  async ensurePerUserStartMenuShortcut(activatorClassId: string): Promise<boolean> {
    const { appId, name, shortcuts, log } = this.#deps;
    const file = this.getPerUserStartMenuShortcutPath();
    if (!file) {
      log.warn('Windows per-user Start Menu shortcut path unavailable');
      return false;
    }
    try {
      await mkdir(path.dirname(file), { recursive: true });
      const target = this.getWindowsLancherPathOrCurrentExe();
      const created = await shortcuts.write(file, 'replace', {
        target,
        cwd: path.dirname(target),
        description: name,
        appUserModelId: appId,
        toastActivatorClsid: activatorClassId,
      });
      const data = { path: file, created, appId, activatorClassId };
      log.info('Windows per-user Start Menu shortcut ensured', data);
      return created;
    } catch (error) {
      const data = { path: file, error: errorMessage(error) };
      log.warn('Failed to ensure Windows per-user Start Menu shortcut', data);
      return false;
    }
  }

  /** Registers the icon that Windows shows on the application's notifications. */
  async registerApplicationIcon(): Promise<void> {
    const { appId, iconPath, runProgram, log } = this.#deps;
    if (!existsSync(iconPath)) return;
    const key = `HKCU\\Software\\Classes\\AppUserModelId\\${appId}`;
    try {
      await addRegistryValue(runProgram, key, 'IconUri', iconPath);
    } catch (error) {
      const data = { iconPath, error: errorMessage(error) };
      log.warn('Failed to register Windows application icon', data);
    }
  }

  getPerUserStartMenuShortcutPath(): string | undefined {
    const { APPDATA } = this.#deps.environment;
    return APPDATA && path.join(programsIn(APPDATA), this.#fileName);
  }

  /** Returns whether the installation has a launcher, which starts the newest installed version. */
  shouldUseWindowsLancher(): boolean {
    const { installation } = this.#deps;
    const isInstalled = installation.isPackaged && installation.platform === 'win32';
    return isInstalled && existsSync(this.#launcher);
  }

  getWindowsLancherPathOrCurrentExe(): string {
    return this.shouldUseWindowsLancher() ? this.#launcher : this.#deps.installation.executable;
  }

  get #launcher(): string {
    return path.join(getWindowsInstallRootDir(this.#deps.installation), WINDOWS_LANCHER_FILENAME);
  }

  get #fileName(): string {
    return `${this.#deps.name}.lnk`;
  }
}

function programsIn(directory: string): string {
  return path.join(directory, startMenu);
}

/** Writes a text value into the registry. Throws if that fails. */
async function addRegistryValue(
  runProgram: RunProgram,
  key: string,
  name: string,
  value: string,
): Promise<void> {
  const args = ['add', key, '/v', name, '/t', 'REG_SZ', '/d', value, '/f'];
  await readProgramOutput(runProgram, 'reg.exe', args);
}
