import { access, mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SkillHeader } from '#shared/skills/skill-records.ts';
import { type BuiltinSkillLists, builtinSkillLists } from './builtin-lists.ts';
import { listBuiltinSkillFolderEntries } from './builtin-sources.ts';
import { digestSkillDirectory, replaceDirectory, skillFolderPath } from './skill-directories.ts';
import {
  parseSkillMdStrict,
  readNamedSkillMd,
  updateSkillMd,
  skillDocumentPath,
} from './skill-document.ts';

const defaultsSchema = z.looseObject({
  /** These skills were installed once, and are not installed again if the user removes them. */
  initializedBuiltinSkills: z.array(z.string()),
  /** Maps each folder to the digest of the version that was installed last. */
  builtinSkillVersions: z.record(z.string(), z.string()),
});

type Defaults = z.infer<typeof defaultsSchema>;

interface Deps {
  /** Holds the skills that ship with the application. */
  sourceDirectory: string;
  /** These supply the skills that only a product profile ships. */
  profileSourceDirectories?: readonly string[];
  managedDirectory: string;
  stateFile: string;
  /** Returns the folders that the product does not offer. */
  excluded: () => readonly string[];
  lists?: BuiltinSkillLists;
  platform?: NodeJS.Platform;
  log: CategoryLogger;
}

/** Manages the skills that ship with the application. A skill is enabled while the user has a copy of it. */
export class BuiltinSkills {
  readonly #deps: Deps;
  readonly #state: JsonStateFile<Defaults>;
  readonly #sourceByFolder = new Map<string, string>();
  readonly #headerByFolder = new Map<string, SkillHeader>();
  #sourceScan: Promise<void> | undefined;
  #provisioning: Promise<void> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#state = new JsonStateFile({
      file: deps.stateFile,
      schema: defaultsSchema,
      initial: () => ({ initializedBuiltinSkills: [], builtinSkillVersions: {} }),
    });
  }

  get managedDirectory(): string {
    return this.#deps.managedDirectory;
  }

  get lists(): BuiltinSkillLists {
    return this.#deps.lists ?? builtinSkillLists;
  }

  /** Reads the shipped skills once per process. Concurrent callers share the read, and a failed one is retried. */
  initBuiltinSkillsCache(): Promise<void> {
    this.#sourceScan ??= this.#scanSources().catch((error: unknown) => {
      this.#sourceScan = undefined;
      throw error;
    });
    return this.#sourceScan;
  }

  /** Lists the shipped skills that this product offers on this platform. */
  async listFolderNames(): Promise<string[]> {
    await this.initBuiltinSkillsCache();
    return Array.from(this.#sourceByFolder.keys()).filter((name) => !this.isExcluded(name));
  }

  /** Groups all shipped folders by source: "main", or the directory name of a profile source. */
  async getBuiltinSkillFolderNamesBySource(): Promise<Record<string, string[]>> {
    await this.initBuiltinSkillsCache();
    const bySource: Record<string, string[]> = {};
    for (const [folderName, source] of this.#sourceByFolder) {
      const key = source === this.#deps.sourceDirectory ? 'main' : path.basename(source);
      (bySource[key] ??= []).push(folderName);
    }
    return bySource;
  }

  /** Returns the shipped skill's header, or undefined if its document is invalid. */
  async getHeader(folderName: string): Promise<SkillHeader | undefined> {
    await this.initBuiltinSkillsCache();
    return this.#headerByFolder.get(folderName);
  }

  async #scanSources(): Promise<void> {
    const { sourceDirectory, profileSourceDirectories = [], log } = this.#deps;
    const sources = [sourceDirectory, ...profileSourceDirectories];
    for (const { folderName, sourceDir } of await listBuiltinSkillFolderEntries(sources, log)) {
      this.#sourceByFolder.set(folderName, sourceDir);
      const document = await readNamedSkillMd(
        skillDocumentPath(this.sourceOf(folderName)),
        parseSkillMdStrict,
      ).catch((error: unknown) => {
        log.warn('Failed to read a builtin skill', { folderName, error: errorMessage(error) });
      });
      if (document) this.#headerByFolder.set(folderName, document.header);
    }
  }

  isExcluded(folderName: string): boolean {
    const { excluded, platform = process.platform } = this.#deps;
    const isForAnotherPlatform = Object.entries(this.lists.platformSpecific).some(
      ([name, required]) => name === folderName && required !== platform,
    );
    return isForAnotherPlatform || excluded().includes(folderName);
  }

  sourceOf(folderName: string): string {
    const source = this.#sourceByFolder.get(folderName) ?? this.#deps.sourceDirectory;
    return skillFolderPath(source, folderName);
  }

  /** Installs new and updated builtin skills, once per process. Never rejects. */
  waitForBuiltinDefaults(): Promise<void> {
    this.#provisioning ??= this.#provision().catch((error: unknown) => {
      this.#deps.log.error('Failed to update builtin skills', { error: errorMessage(error) });
    });
    return this.#provisioning;
  }

  async enable(folderName: string): Promise<void> {
    await this.#assertBuiltin(folderName);
    const copy = skillFolderPath(this.#deps.managedDirectory, folderName);
    if (await exists(copy)) {
      await updateSkillMd(copy, { disabled: undefined });
      return;
    }
    await replaceDirectory(this.sourceOf(folderName), copy);
    const version = await digestSkillDirectory(copy);
    await this.#state.update((state) => remember(state, folderName, version));
  }

  /** Returns false if the skill was already disabled. */
  async disable(folderName: string): Promise<boolean> {
    await this.#assertBuiltin(folderName);
    const copy = skillFolderPath(this.#deps.managedDirectory, folderName);
    if (!(await exists(copy))) return false;
    await rm(copy, { recursive: true });
    return true;
  }

  async #assertBuiltin(folderName: string): Promise<void> {
    await this.waitForBuiltinDefaults();
    const names = await this.listFolderNames();
    if (!names.includes(folderName)) throw new Error(`Builtin skill not found: ${folderName}`);
  }

  async #provision(): Promise<void> {
    await mkdir(this.#deps.managedDirectory, { recursive: true });
    const folderNames = await this.listFolderNames();
    await this.#state.update(async (before) => {
      let state = before;
      for (const folderName of folderNames) {
        try {
          state = await this.#bringUpToDate(state, folderName);
        } catch (error) {
          const fields = { folderName, error: errorMessage(error) };
          this.#deps.log.warn('Failed to install a builtin skill', fields);
        }
      }
      return state;
    });
  }

  async #bringUpToDate(state: Defaults, folderName: string): Promise<Defaults> {
    const source = this.sourceOf(folderName);
    const copy = skillFolderPath(this.#deps.managedDirectory, folderName);
    const version = await digestSkillDirectory(source);
    const installedVersion = state.builtinSkillVersions[folderName];
    if (version === installedVersion) return state;
    const isNew = !state.initializedBuiltinSkills.includes(folderName);
    if (await exists(copy)) {
      const current = await digestSkillDirectory(copy);
      // The versions are equal if the application quit after copying but before recording the copy.
      if (current !== version) {
        // A copy that the user has edited is never overwritten.
        if (current !== installedVersion) return state;
        const isDisabled = (await readNamedSkillMd(skillDocumentPath(copy), parseSkillMdStrict))
          ?.header.disabled;
        await replaceDirectory(source, copy);
        if (isDisabled) await updateSkillMd(copy, { disabled: true });
      }
    } else if (isNew) {
      await replaceDirectory(source, copy);
    }
    return remember(state, folderName, version);
  }
}

function remember(state: Defaults, folderName: string, version = ''): Defaults {
  return {
    ...state,
    initializedBuiltinSkills: [...new Set([...state.initializedBuiltinSkills, folderName])],
    builtinSkillVersions: { ...state.builtinSkillVersions, [folderName]: version },
  };
}

async function exists(file: string): Promise<boolean> {
  return access(file).then(
    () => true,
    () => false,
  );
}
