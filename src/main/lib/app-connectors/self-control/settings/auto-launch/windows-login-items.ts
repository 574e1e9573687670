import type { RunProgram } from '#main/lib/system/run-program.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface WindowsLoginItem {
  name: string;
  path: string;
  args: string[];
  /** Whose sign-in starts the program. */
  scope: 'user' | 'machine';
}

interface Deps {
  runProgram: RunProgram;
  log: CategoryLogger;
}

const runKeys = {
  user: String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Run`,
  machine: String.raw`HKLM\Software\Microsoft\Windows\CurrentVersion\Run`,
} as const;

/** Reads and changes the programs that Windows starts at login. */
export class WindowsLoginItems {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async list(): Promise<WindowsLoginItem[]> {
    const [user, machine] = await Promise.all([this.#read('user'), this.#read('machine')]);
    return [...user, ...machine];
  }

  async add(name: string, command: readonly string[]): Promise<void> {
    const value = command.map((part) => `"${part}"`).join(' ');
    await this.#run(['add', runKeys.user, '/v', name, '/t', 'REG_SZ', '/d', value, '/f']);
  }

  async remove(name: string): Promise<void> {
    await this.#run(['delete', runKeys.user, '/v', name, '/f']);
  }

  /** Removes the user's entries that start this launcher, whatever their names are. */
  async removeWindowsUserAutoLaunchEntriesMatchingLauncher(
    launcher: string | undefined,
    args: readonly string[] = [],
  ): Promise<void> {
    if (!launcher) return;
    const removed: string[] = [];
    for (const item of await this.list()) {
      const isSame =
        item.path.toLowerCase() === launcher.toLowerCase() &&
        item.args.join(' ') === args.join(' ');
      if (!isSame || item.scope !== 'user' || !item.name) continue;
      await this.remove(item.name);
      removed.push(item.name);
    }
    if (removed.length > 0) {
      this.#deps.log.info('Removed start-at-login entries', { names: removed, launcher });
    }
  }

  async #read(scope: 'user' | 'machine'): Promise<WindowsLoginItem[]> {
    // The key is missing until a program has been added.
    const { stdout } = await this.#deps.runProgram('reg.exe', ['query', runKeys[scope]]);
    return stdout.split(/\r?\n/).flatMap((line) => {
      const [, name = '', command = ''] =
        /^\s{4}(.*?)\s{4}REG_(?:EXPAND_)?SZ\s{4}(.*)$/.exec(line) ?? [];
      const [path, ...args] = splitCommand(command);
      return name && path ? [{ name, path, args, scope }] : [];
    });
  }

  async #run(args: string[]): Promise<void> {
    const { exitCode, stderr } = await this.#deps.runProgram('reg.exe', args);
    if (exitCode !== 0) throw new Error(stderr.trim() || 'The registry could not be changed');
  }
}

function splitCommand(command: string): string[] {
  return Array.from(command.matchAll(/"([^"]*)"|(\S+)/g), ([, quoted, plain]) => quoted ?? plain!);
}
