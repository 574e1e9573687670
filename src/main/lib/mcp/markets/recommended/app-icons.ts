import { readdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type MicrosoftConnectorId, microsoftConnectorIds } from '#shared/mcp/recommended.ts';
import type { ReadFileIcon } from './file-icon.ts';

/** Where the application of a connector is found on Windows. */
export interface WindowsIconDefinition {
  shortcuts: readonly string[];
  /** Each location is a variable of the environment and path segments below its value. */
  executables: readonly (readonly [string, ...string[]])[];
}

interface Deps {
  platform: string;
  runProgram: RunProgram;
  readFileIcon: ReadFileIcon;
  /** The path of each Apple connector's application. */
  appleApplications: Readonly<Record<string, string>>;
  microsoftApplications: Readonly<Record<MicrosoftConnectorId, WindowsIconDefinition>>;
  /** Returns the environment of the user's Windows session. */
  windowsEnvironment: () => Readonly<Record<string, string | undefined>>;
  temporaryDirectory: string;
  exists: (file: string) => Promise<boolean>;
  log: Pick<CategoryLogger, 'warn'>;
}

const iconSide = 64;
const minimumDataUrlLength = 100;
const maxShortcutDepth = 6;
const preferredIconNames = ['appicon', 'applicationicon', 'icon'];

/** Reads the icons of the applications behind the built-in connectors. Failures are logged and give no icon. */
export class ConnectorAppIcons {
  readonly #deps: Deps;
  readonly #apple = new Map<string, string>();
  /** Also remembers icons that were not found, so that they are not searched again. */
  readonly #windows = new Map<MicrosoftConnectorId, string | undefined>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async readAppleConnectorAppIcon(connectorId: string): Promise<string | undefined> {
    const known = this.#apple.get(connectorId);
    if (known) return known;
    const { appleApplications, platform } = this.#deps;
    if (platform !== 'darwin' || !Object.hasOwn(appleApplications, connectorId)) return undefined;
    const application = appleApplications[connectorId]!;
    const icon =
      (await this.#convertAppleIcon(application)) ?? (await this.#readAppleFileIcon(application));
    if (icon) this.#apple.set(connectorId, icon);
    return icon;
  }

  async getMicrosoftConnectorWindowsAppIcons(): Promise<
    Record<MicrosoftConnectorId, string | undefined>
  > {
    const isWindows = this.#deps.platform === 'win32';
    const icons = await Promise.all(
      microsoftConnectorIds.map(
        async (id) => [id, isWindows ? await this.#readWindowsAppIcon(id) : undefined] as const,
      ),
    );
    return Object.fromEntries(icons) as Record<MicrosoftConnectorId, string | undefined>;
  }

  async #convertAppleIcon(application: string): Promise<string | undefined> {
    const { runProgram, temporaryDirectory, log } = this.#deps;
    const source = await findAppleIconFile(path.join(application, 'Contents', 'Resources'));
    if (!source) return undefined;
    const random = Math.random().toString(36).slice(2, 8).padEnd(6, '0');
    const name = `devizovev-apple-icon-${process.pid}-${Date.now()}-${random}.png`;
    const target = path.join(temporaryDirectory, name);
    try {
      const args = ['-s', 'format', 'png', source, '--out', target, '-Z', String(iconSide)];
      const { exitCode, stderr } = await runProgram('sips', args, { timeout: 2000 });
      if (exitCode !== 0) throw new Error(stderr.trim() || `sips exited with ${exitCode}`);
      const image = await readFile(target);
      return image.length > 0 ? `data:image/png;base64,${image.toString('base64')}` : undefined;
    } catch (error) {
      const fields = { application, error: errorMessage(error) };
      log.warn('Failed to convert Apple connector app icon', fields);
      return undefined;
    } finally {
      await rm(target, { force: true }).catch(() => {});
    }
  }

  async #readAppleFileIcon(application: string): Promise<string | undefined> {
    const { readFileIcon, log } = this.#deps;
    try {
      return toUsableDataUrl(await readFileIcon(application, iconSide));
    } catch (error) {
      const fields = { application, error: errorMessage(error) };
      log.warn('Failed to read Apple connector app icon', fields);
      return undefined;
    }
  }

  async #readWindowsAppIcon(id: MicrosoftConnectorId): Promise<string | undefined> {
    if (this.#windows.has(id)) return this.#windows.get(id);
    const { readFileIcon, microsoftApplications, log } = this.#deps;
    let dataUrl: string | undefined;
    try {
      const file = await this.#findWindowsIconFile(microsoftApplications[id]);
      if (file) dataUrl = toUsableDataUrl(await readFileIcon(file, iconSide));
    } catch (error) {
      const fields = { id, error: errorMessage(error) };
      log.warn('Failed to read Microsoft connector Windows app icon', fields);
    }
    this.#windows.set(id, dataUrl);
    return dataUrl;
  }

  async #findWindowsIconFile({
    shortcuts,
    executables,
  }: WindowsIconDefinition): Promise<string | undefined> {
    const environment = this.#deps.windowsEnvironment();
    const wanted = shortcuts.map((name) => name.toLowerCase());
    for (const variable of ['APPDATA', 'ProgramData']) {
      const root = environment[variable];
      if (!root) continue;
      const menu = path.join(root, 'Microsoft', 'Windows', 'Start Menu', 'Programs');
      const links = await listShortcuts(menu, maxShortcutDepth);
      const link = links.find((file) =>
        wanted.includes(path.basename(file, path.extname(file)).toLowerCase()),
      );
      if (link) return link;
    }
    for (const [variable, ...segments] of executables) {
      const root = environment[variable];
      const file = root && path.join(root, ...segments);
      if (file && (await this.#deps.exists(file))) return file;
    }
    return undefined;
  }
}

async function findAppleIconFile(directory: string): Promise<string | undefined> {
  const names = await readdir(directory).catch(() => []);
  const icons = names.filter((name) => name.toLowerCase().endsWith('.icns'));
  const preferred = preferredIconNames
    .map((part) => icons.find((name) => name.toLowerCase().includes(part)))
    .find((name) => name !== undefined);
  const chosen = preferred ?? icons[0];
  return chosen && path.join(directory, chosen);
}

/** Returns the shortcuts in the directory and, `depth` levels down, in those below it. */
async function listShortcuts(directory: string, depth: number): Promise<string[]> {
  const entries = await readdir(directory, { withFileTypes: true }).catch(() => []);
  const found = await Promise.all(
    entries.map(async (entry) => {
      const file = path.join(directory, entry.name);
      if (entry.isDirectory()) return depth > 0 ? listShortcuts(file, depth - 1) : [];
      return entry.name.toLowerCase().endsWith('.lnk') ? [file] : [];
    }),
  );
  return found.flat();
}

/** A shorter one holds no picture. */
function toUsableDataUrl(dataUrl: string): string | undefined {
  return dataUrl.length >= minimumDataUrlLength ? dataUrl : undefined;
}
