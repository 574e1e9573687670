import { mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { escapeHtml } from '#shared/escape-html.ts';
import { type LinuxAutostartDeps, setLinuxAutoLaunchRegistered } from './linux-autostart.ts';
import type { WindowsLoginItems } from './windows-login-items.ts';

interface Deps extends LinuxAutostartDeps {
  platform: string;
  isPackaged: boolean;
  home: string;
  /** The launcher that starts the newest release, where the installation has one. */
  windowsLauncher: () => string | undefined;
  windowsLoginItems: Pick<
    WindowsLoginItems,
    'add' | 'remove' | 'list' | 'removeWindowsUserAutoLaunchEntriesMatchingLauncher'
  >;
}

/** Makes the system start the application at login, or stops it from doing so. */
export class AutoLaunch {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Whether the system starts this copy of the application. Elsewhere than on Linux, where people also use the copy
   * that `npm start` has built, it does not start a development build.
   */
  get isSupported(): boolean {
    return this.#deps.isPackaged || this.#deps.platform === 'linux';
  }

  async setRegistered(enabled: boolean): Promise<void> {
    const { platform } = this.#deps;
    if (!this.isSupported) return;
    if (platform === 'linux') await setLinuxAutoLaunchRegistered(enabled, this.#deps);
    else if (platform === 'win32') await this.#setOnWindows(enabled);
    else if (platform === 'darwin') await this.#setOnMac(enabled);
  }

  async #setOnWindows(enabled: boolean): Promise<void> {
    const { windowsLoginItems: items, windowsLauncher, execPath, startArguments, id } = this.#deps;
    const launcher = windowsLauncher();
    if (enabled) {
      await items.add(id, launcher ? [launcher] : [execPath, ...startArguments]);
      return;
    }
    await items.removeWindowsUserAutoLaunchEntriesMatchingLauncher(launcher);
    const isLeft = (await items.list()).some(({ name, scope }) => name === id && scope === 'user');
    if (isLeft) await items.remove(id);
  }

  async #setOnMac(enabled: boolean): Promise<void> {
    const { home, id, execPath, startArguments } = this.#deps;
    const file = path.join(home, 'Library/LaunchAgents', `${id}.plist`);
    if (!enabled) {
      await rm(file, { force: true });
      return;
    }
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, buildLaunchAgent(id, [execPath, ...startArguments]), { mode: 0o600 });
  }
}

function buildLaunchAgent(id: string, command: readonly string[]): string {
  const programArguments = command.map((part) => `<string>${escapeHtml(part)}</string>`).join('');
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
<key>Label</key><string>${escapeHtml(id)}</string>
<key>ProgramArguments</key><array>${programArguments}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`;
}
