import { existsSync, readdirSync } from 'node:fs';
import { cp, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { BuiltinCommands } from '../../commands/builtin-commands.ts';
import { matchesBuiltinSkillEntry, matchesBuiltinSkillFiles } from '../builtin-copy.ts';
import type { BuiltinSkillLists } from '../builtin-lists.ts';
import type { BuiltinSourceCatalog } from '../builtin-source-catalog.ts';
import {
  installDirectory,
  recoverInterruptedInstalls,
  skillFolderPath,
} from '../skill-directories.ts';
import {
  parseSkillMdStrict,
  readNamedSkillMd,
  skillDocumentPath,
  updateSkillMd,
} from '../skill-document.ts';
import { type BuiltinMcpServer, enableBuiltinMcpServers } from './builtin-mcp-servers.ts';
import {
  BuiltinMigrations,
  detachComputerUseSkillsFromBuiltinState,
  migrateBrowserMcpToDisabled,
} from './builtin-migrations.ts';
import { type BuiltinDefaults, BuiltinDefaultsFile } from './defaults-state.ts';
import { type FindSkillsMode, FindSkillsRemoval } from './find-skills-removal.ts';
import { readManagedLegacyPagesMetadata } from './legacy-pages.ts';
import { readSkillVersion } from './skill-version.ts';
import { digestSkillDirectory } from './tree-digest.ts';

export interface ProvisionerDeps {
  managedDirectory: string;
  stateFile: string;
  /** Receives the folders that a later release retires. */
  backupDirectory: string;
  findSkillsStateFile: string;
  /** Returns whether the development version of "pptx" can go, given the shipped folders. */
  canRetireOfflinePptx?: (folderNamesBySource: Record<string, string[]>) => boolean;
  commands?: Pick<BuiltinCommands, 'enableBuiltinCommands' | 'listFileNames'>;
  mcpServers?: readonly BuiltinMcpServer[];
  log: CategoryLogger;
}

interface Deps extends ProvisionerDeps {
  sources: BuiltinSourceCatalog;
  /** Hold the skills that ship with the application. */
  sourceDirectories: readonly string[];
  lists: BuiltinSkillLists;
  platform: NodeJS.Platform;
}

/** Installs the defaults of each release once, and keeps those up to date that the user has not edited. */
export class BuiltinProvisioner {
  readonly #deps: Deps;
  readonly #state: BuiltinDefaultsFile;
  readonly #migrations: BuiltinMigrations;
  readonly #findSkills: FindSkillsRemoval;
  #running: Promise<boolean> | undefined;
  #isRecovered = false;

  constructor(deps: Deps) {
    const { managedDirectory, backupDirectory } = deps;
    this.#deps = deps;
    this.#state = new BuiltinDefaultsFile({
      file: deps.stateFile,
      assumeInitialized: () => this.#listShipped(),
    });
    this.#migrations = new BuiltinMigrations({
      ...deps,
      skillsDirectory: managedDirectory,
      isUnchangedCopy: (state, folderName) => this.#isUnchangedCopy(state, folderName),
      now: Date.now,
    });
    this.#findSkills = new FindSkillsRemoval({
      stateFile: deps.findSkillsStateFile,
      managedDirectory: path.join(managedDirectory, 'find-skills'),
      backupRoot: path.join(backupDirectory, 'find-skills'),
    });
  }

  /** The run in progress, or else the last one. */
  get latestRun(): Promise<boolean> | undefined {
    return this.#running;
  }

  readDefaultsStateSync(): BuiltinDefaults {
    return this.#state.readDefaultsStateSync();
  }

  /**
   * Brings the installed defaults up to date, after any run in progress. Never rejects; resolves to false if a
   * step failed, which the next run repeats.
   */
  initializeBuiltinDefaults(getMode: () => FindSkillsMode): Promise<boolean> {
    const before = this.#running ?? Promise.resolve(true);
    return (this.#running = before.then(() => this.#provision(getMode())));
  }

  /** Records a copy that the user has had installed. */
  noteInstalled(folderName: string): Promise<void> {
    const copy = skillFolderPath(this.#deps.managedDirectory, folderName);
    return this.#state.update((state) => remember(state, folderName, copy));
  }

  /** Copies the installed folder to the backups if the user has edited it. Call it before the folder is replaced. */
  async backUpEdits(folderName: string): Promise<void> {
    const { managedDirectory, backupDirectory } = this.#deps;
    const copy = skillFolderPath(managedDirectory, folderName);
    if (!existsSync(copy)) return;
    if (await this.#isUnchangedCopy(this.readDefaultsStateSync(), folderName)) return;
    const backup = path.join(backupDirectory, 'edited-builtins', `${folderName}-${Date.now()}`);
    await cp(copy, backup, { recursive: true, verbatimSymlinks: true });
  }

  /** Returns the lists of a state in which nothing is left to set up. */
  #listShipped(): Partial<BuiltinDefaults> {
    const { sourceDirectories, commands, mcpServers = [] } = this.#deps;
    return {
      initializedBuiltinSkills: sourceDirectories.flatMap((source) =>
        existsSync(source) ? readdirSync(source) : [],
      ),
      initializedBuiltinCommands: commands?.listFileNames() ?? [],
      initializedBuiltinMcpServers: mcpServers.map(({ id }) => id),
      migratedSkillsToDisabled: ['agent-browser'],
      migratedMcpServersToDisabled: ['browser'],
    };
  }

  async #provision(mode: FindSkillsMode): Promise<boolean> {
    const { managedDirectory, commands, mcpServers = [] } = this.#deps;
    const { log } = this.#deps;
    let isComplete = true;
    const attempt = async (step: string, work: () => Promise<unknown>): Promise<void> => {
      try {
        await work();
      } catch (error) {
        isComplete = false;
        log.error('Failed to update the builtin defaults', { step, error: errorMessage(error) });
      }
    };
    await attempt('directory', async () => {
      await mkdir(managedDirectory, { recursive: true });
      // Later runs could meet an installation in progress.
      if (!this.#isRecovered) await recoverInterruptedInstalls(managedDirectory);
      this.#isRecovered = true;
    });
    await attempt('find-skills', () => this.#findSkills.apply(mode));
    await attempt('state', () =>
      this.#state.update(async (state) => {
        await attempt('migrations', () => this.#migrate(state));
        state.initializedBuiltinMcpServers.push(...enableBuiltinMcpServers(state, mcpServers));
        await attempt('commands', async () => {
          const added = (await commands?.enableBuiltinCommands(state)) ?? [];
          state.initializedBuiltinCommands.push(...added);
        });
        for (const folderName of await this.#deps.sources.listFolderNames()) {
          await attempt(folderName, () => this.#bringUpToDate(state, folderName));
        }
      }),
    );
    await attempt('find-skills', async () => {
      const { builtinSkillDigests } = await this.#state.readDefaultsState();
      if (mode === 'keep') await this.#findSkills.noteInstalled(builtinSkillDigests['find-skills']);
    });
    return isComplete;
  }

  async #migrate(state: BuiltinDefaults): Promise<void> {
    const migrations = this.#migrations;
    const folderNames = await this.#deps.sources.getBuiltinSkillFolderNamesBySource();
    const canRetire = this.#deps.canRetireOfflinePptx?.(folderNames) ?? false;
    await migrations.cleanupStalePlatformSkills(state);
    await migrations.migrateRenamedBuiltinSkills(state);
    await migrations.removeDeprecatedBuiltinSkills(state, canRetire ? ['pptx-offline'] : []);
    await migrations.migrateAgentBrowserToDisabled(state);
    migrateBrowserMcpToDisabled(state);
    detachComputerUseSkillsFromBuiltinState(state);
  }

  async #bringUpToDate(state: BuiltinDefaults, folderName: string): Promise<void> {
    const source = this.#deps.sources.sourceOf(folderName);
    const copy = skillFolderPath(this.#deps.managedDirectory, folderName);
    const shippedDigest = await digestSkillDirectory(source);
    const installedDigest = state.builtinSkillDigests[folderName];
    if (shippedDigest === installedDigest) return;
    const isNew = !state.initializedBuiltinSkills.includes(folderName);
    if (await pathExists(copy)) {
      const current = await digestSkillDirectory(copy);
      // The digests are equal if the application quit after copying but before recording the copy.
      if (current !== shippedDigest) {
        // A copy that the user has edited is never overwritten, nor a folder of theirs that cannot be compared.
        if (current === undefined || current !== installedDigest) return;
        const isDisabled = (await readNamedSkillMd(skillDocumentPath(copy), parseSkillMdStrict))
          ?.header.disabled;
        await installCopy(source, copy, isDisabled);
      }
    } else if (isNew) {
      await installCopy(source, copy, await this.#isLegacyOff(folderName, source));
    }
    await remember(state, folderName, source);
  }

  /** "nk-app" replaces "nk-pages", so it starts switched off if the user had switched that off. */
  async #isLegacyOff(folderName: string, source: string): Promise<boolean> {
    if (folderName !== 'nk-app') return false;
    const legacy = await readManagedLegacyPagesMetadata(source, this.#deps.managedDirectory);
    return legacy?.disabled === true;
  }

  async #isUnchangedCopy(state: BuiltinDefaults, folderName: string): Promise<boolean> {
    const copy = skillFolderPath(this.#deps.managedDirectory, folderName);
    const digest = await digestSkillDirectory(copy);
    if (digest !== undefined && digest === state.builtinSkillDigests[folderName]) return true;
    const source = this.#deps.sources.sourceOf(folderName);
    return (await matchesBuiltinSkillEntry(copy, source)) && matchesBuiltinSkillFiles(copy, source);
  }
}

/** The copy has its switch from the start, so that a crash cannot turn a skill on again. */
function installCopy(source: string, copy: string, isDisabled = false): Promise<void> {
  return installDirectory(copy, async (staged) => {
    await cp(source, staged, { recursive: true });
    if (isDisabled) await updateSkillMd(staged, { disabled: true });
  });
}

async function remember(
  state: BuiltinDefaults,
  folderName: string,
  directory: string,
): Promise<void> {
  const version = await readSkillVersion(directory);
  const digest = await digestSkillDirectory(directory);
  if (!state.initializedBuiltinSkills.includes(folderName)) {
    state.initializedBuiltinSkills.push(folderName);
  }
  if (version !== undefined) state.builtinSkillVersions[folderName] = version;
  if (digest !== undefined) state.builtinSkillDigests[folderName] = digest;
}
