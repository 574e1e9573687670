import { readdirSync } from 'node:fs';
import { copyFile, mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { rejectInLocalIdentityPhase1A } from '#main/auth/identity/phase-restriction.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { parseCommandDocument } from './command-document.ts';

export interface BuiltinCommand {
  name: string;
  description: string;
  descriptionZh?: string;
  fileName: string;
  /** True if the user's commands directory holds a file of that name. */
  enabled: boolean;
}

interface Deps {
  builtinDirectory: string;
  /** Throws while identities are isolated, because all of them would share the directory. */
  userDirectory: () => string;
  /** Names the files that are enabled when they first ship. */
  enabledByDefault: readonly string[];
  log: CategoryLogger;
}

/** These commands suit everybody. The others in the folder are offered, but off. */
export const commandsEnabledByDefault: readonly string[] = ['summarize.md', 'minutes.md'];

const extension = '.md';

/** Manages the slash commands that ship with the application. One is enabled while the user has a copy of it. */
export class BuiltinCommands {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Lists the shipped commands, sorted by name. Files that cannot be read are left out. */
  async scanBuiltinCommands(): Promise<BuiltinCommand[]> {
    const { builtinDirectory, log } = this.#deps;
    const commands: BuiltinCommand[] = [];
    for (const fileName of this.listFileNames()) {
      try {
        const text = await readFile(path.join(builtinDirectory, fileName), 'utf8');
        const { name, description = '', descriptionZh } = parseCommandDocument(text);
        commands.push({
          name: name ?? path.basename(fileName, extension),
          description,
          ...(descriptionZh !== undefined && { descriptionZh }),
          fileName,
          enabled: await this.isBuiltinCommandEnabled(fileName),
        });
      } catch (error) {
        log.debug('Skipping builtin command', { fileName, error: errorMessage(error) });
      }
    }
    return commands.toSorted((a, b) => a.name.localeCompare(b.name));
  }

  async isBuiltinCommandEnabled(fileName: string): Promise<boolean> {
    return pathExists(this.#userFile(fileName));
  }

  async enable(fileName: string): Promise<void> {
    await copyCommand(path.join(this.#deps.builtinDirectory, fileName), this.#userFile(fileName));
  }

  /**
   * Copies the new commands that are enabled by default, and returns the names of all new ones. A command that
   * the user has removed is not new, so it does not come back.
   */
  async enableBuiltinCommands(state: {
    initializedBuiltinCommands: readonly string[];
  }): Promise<string[]> {
    const fileNames = this.listFileNames().filter(
      (name) => !state.initializedBuiltinCommands.includes(name),
    );
    if (fileNames.length === 0) return [];
    try {
      await mkdir(this.#deps.userDirectory(), { recursive: true });
    } catch (error) {
      // Isolated identities have no commands directory. The commands stay new until there is one.
      if (hasErrorCode(error, 'LOCAL_IDENTITY_PHASE_RESTRICTED')) return [];
      throw error;
    }
    for (const fileName of fileNames) {
      const isWanted = this.#deps.enabledByDefault.includes(fileName);
      if (isWanted && !(await this.isBuiltinCommandEnabled(fileName))) await this.enable(fileName);
    }
    return fileNames;
  }

  /** Returns the names of the shipped command files. */
  listFileNames(): string[] {
    try {
      return readdirSync(this.#deps.builtinDirectory, { withFileTypes: true })
        .filter((entry) => entry.isFile() && entry.name.endsWith(extension))
        .map(({ name }) => name)
        .filter(isEntryName);
    } catch {
      return [];
    }
  }

  #userFile(fileName: string): string {
    if (!isEntryName(fileName)) throw new Error('Invalid command file name');
    return path.join(this.#deps.userDirectory(), fileName);
  }
}

export function getBuiltinCommandsPath(): string {
  return path.join(applicationDirectory(), 'resources/commands');
}

/** Returns the directory of the user's own commands. Throws while identities are isolated. */
export function getUserCommandsDir(): string {
  rejectInLocalIdentityPhase1A('commands.legacySharedStorage');
  return getDevizovevPath('commands');
}

async function copyCommand(source: string, destination: string): Promise<void> {
  await mkdir(path.dirname(destination), { recursive: true });
  await copyFile(source, destination);
}

function isEntryName(name: string): boolean {
  return name !== '' && !/\.\.|[/\\\0]/.test(name);
}
