import path from 'node:path';
import { execFileProbe, type ProbeHost } from './dev-tools/probe.ts';
import {
  findWindowsAppPathExe,
  parseExecutable,
  queryWindowsRegistryDefaultValue,
  readWindowsAppIconBase64,
} from './dev-tools/windows-tools.ts';
import {
  type ApplicationList,
  type FileApplicationProvider,
  type LaunchHooks,
  toPngDataUrl,
} from './provider.ts';

interface Deps {
  host: ProbeHost;
  spawnDetached: (command: string, args: string[]) => Promise<boolean>;
}

const userChoices = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Explorer\FileExts`;
/** These need more arguments than the file, or would run it. */
const hostPrograms = /^(?:rundll32|cmd|powershell|wscript|cscript|mshta|msiexec)\.exe$/i;

/** Reads a file type's applications from the registry. An application is identified by its executable. */
export class WindowsFileApplicationProvider implements FileApplicationProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async list(file: string): Promise<ApplicationList> {
    const { host } = this.#deps;
    const extension = path.win32.extname(file);
    if (!extension) return { apps: [], defaultAppIdentifier: null };
    const [choice, programIds, recent, classId] = await Promise.all([
      this.#readValues(`${userChoices}\\${extension}\\UserChoice`),
      this.#readValues(`HKCR\\${extension}\\OpenWithProgids`),
      this.#readValues(`${userChoices}\\${extension}\\OpenWithList`),
      queryWindowsRegistryDefaultValue(`HKCR\\${extension}`, host),
    ]);
    const found = await Promise.all([
      ...[choice.get('ProgId') ?? classId, ...programIds.keys()].map((id) =>
        this.#executableOf(id),
      ),
      ...[...recent.values()]
        .filter((name) => /\.exe$/i.test(name))
        .map((name) => findWindowsAppPathExe(name, host)),
    ]);
    const executables = [...new Set(found)].filter(
      (exe): exe is string => exe !== null && !hostPrograms.test(path.win32.basename(exe)),
    );
    const apps = await Promise.all(
      executables.map(async (exe) => ({
        identifier: exe,
        path: exe,
        name: path.win32.parse(exe).name,
        icon: toPngDataUrl(await readWindowsAppIconBase64(exe, host)),
      })),
    );
    return { apps, defaultAppIdentifier: executables.find((exe) => exe === found[0]) ?? null };
  }

  async open(file: string, executable: string, hooks: LaunchHooks = {}): Promise<void> {
    await hooks.beforeLaunch?.();
    if (await this.#deps.spawnDetached(executable, [file])) return;
    hooks.onUnavailable?.();
    throw new Error('Windows application is unavailable');
  }

  async #executableOf(programId: string | null): Promise<string | null> {
    const { host } = this.#deps;
    if (!programId) return null;
    const key = `HKCR\\${programId}\\shell\\open\\command`;
    return parseExecutable(await queryWindowsRegistryDefaultValue(key, host), host);
  }

  async #readValues(key: string): Promise<Map<string, string>> {
    const output = (await execFileProbe(this.#deps.host, 'reg', ['query', key])) ?? '';
    const rows = output.matchAll(/^ +(\S.*?)(?<! ) +REG_\w+ *(.*)$/gm);
    return new Map(Array.from(rows, ([, name, value]) => [name!, value!.trim()]));
  }
}
