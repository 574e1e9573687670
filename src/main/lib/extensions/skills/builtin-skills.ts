import { access, mkdir, rm } from 'node:fs/promises';
import * as z from 'zod';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  digestSkillDirectory,
  listSkillFolderNames,
  replaceDirectory,
  skillFolderPath,
} from './skill-directories.ts';
import { readNamedSkillMd, updateSkillMd } from './skill-document.ts';

const defaultsSchema = z.looseObject({
  /** Were given to the user once. What happened to them since is the user's choice. */
  initializedBuiltinSkills: z.array(z.string()),
  /** The content that the user was given last, by folder. */
  builtinSkillVersions: z.record(z.string(), z.string()),
});

type Defaults = z.infer<typeof defaultsSchema>;

interface Deps {
  /** What comes with the application. */
  sourceDirectory: string;
  managedDirectory: string;
  stateFile: string;
  /** Folders that the product does not offer. */
  excluded: () => readonly string[];
  log: CategoryLogger;
}

/**
 * The skills that come with the application. One is switched on when the user has a copy of it, which they
 * may change.
 */
export class BuiltinSkills {
  readonly #deps: Deps;
  readonly #state: JsonStateFile<Defaults>;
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

  async listFolderNames(): Promise<string[]> {
    const names = await listSkillFolderNames(this.#deps.sourceDirectory);
    return names.filter((name) => !this.isExcluded(name));
  }

  isExcluded(folderName: string): boolean {
    return this.#deps.excluded().includes(folderName);
  }

  sourceOf(folderName: string): string {
    return skillFolderPath(this.#deps.sourceDirectory, folderName);
  }

  /** Gives the user what is new or newer, once in the life of the process. It never fails. */
  waitForBuiltinDefaults(): Promise<void> {
    this.#provisioning ??= this.#provision().catch((error: unknown) => {
      this.#deps.log.error('Builtin skills could not be updated', { error: errorMessage(error) });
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

  /** False when it was off already. */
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
          const facts = { folderName, error: errorMessage(error) };
          this.#deps.log.warn('Builtin skill could not be installed', facts);
        }
      }
      return state;
    });
  }

  async #bringUpToDate(state: Defaults, folderName: string): Promise<Defaults> {
    const source = this.sourceOf(folderName);
    const copy = skillFolderPath(this.#deps.managedDirectory, folderName);
    const version = await digestSkillDirectory(source);
    const given = state.builtinSkillVersions[folderName];
    if (version === given) return state;
    const isNew = !state.initializedBuiltinSkills.includes(folderName);
    if (await exists(copy)) {
      const current = await digestSkillDirectory(copy);
      // Equal when the application has ended between a copy and its record.
      if (current !== version) {
        // A copy that somebody has changed is theirs.
        if (current !== given) return state;
        const isDisabled = (await readNamedSkillMd(copy))?.header.disabled;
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
