import { readFileSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

const names = z.array(z.string());

/**
 * Records what was set up once. What the user has removed or switched off since is in these lists, so it does not
 * come back.
 */
const builtinDefaultsSchema = z.looseObject({
  initializedBuiltinMcpServers: names.default(() => []),
  enabledBuiltinMcpServers: names.default(() => []),
  initializedBuiltinSkills: names.default(() => []),
  initializedBuiltinCommands: names.default(() => []),
  migratedSkillsToDisabled: names.default(() => []),
  migratedMcpServersToDisabled: names.optional(),
  migratedRenamedBuiltinSkills: names.optional(),
  migratedRemovedBuiltinSkills: names.optional(),
  /** Maps each folder to the version that was installed last. */
  builtinSkillVersions: z.record(z.string(), z.string()).default(() => ({})),
  /** Maps each folder to the digest of the installed copy, which tells whether the user has edited it. */
  builtinSkillDigests: z.record(z.string(), z.string()).default(() => ({})),
  updatedAt: z.string().default(''),
});

export type BuiltinDefaults = z.infer<typeof builtinDefaultsSchema>;

interface Options {
  file: string;
  /** Returns the lists in which everything that ships counts as set up. */
  assumeInitialized?: () => Partial<BuiltinDefaults>;
  now?: () => Date;
}

/** Stores the builtin defaults together with a copy, which replaces a damaged file. */
export class BuiltinDefaultsFile {
  readonly #options: Options;
  readonly #changes = new KeyedMutex();

  constructor(options: Options) {
    this.#options = options;
  }

  async readDefaultsState(): Promise<BuiltinDefaults> {
    const [text, copy] = await Promise.all(
      this.#files.map((file) => readFile(file, 'utf8').catch(missingAsUndefined)),
    );
    return this.#choose(text, copy);
  }

  readDefaultsStateSync(): BuiltinDefaults {
    const [text, copy] = this.#files.map((file) => {
      try {
        return readFileSync(file, 'utf8');
      } catch (error) {
        return missingAsUndefined(error);
      }
    });
    return this.#choose(text, copy);
  }

  /** Runs `change`, which edits the record in place, and stores the record if it has changed. */
  update<Result>(change: (state: BuiltinDefaults) => Promise<Result>): Promise<Result> {
    const { file, now = () => new Date() } = this.#options;
    return this.#changes.run(file, async () => {
      const state = await this.readDefaultsState();
      const before = JSON.stringify(state);
      const result = await change(state);
      if (JSON.stringify(state) === before) return result;
      const text = `${JSON.stringify({ ...state, updatedAt: now().toISOString() }, null, 2)}\n`;
      await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
      for (const target of this.#files) await writeFileAtomic(target, text);
      return result;
    });
  }

  get #files(): string[] {
    const { file } = this.#options;
    return [file, `${file}.last-good`];
  }

  /** An empty text stands for an unreadable file. */
  #choose(text: string | undefined, copy: string | undefined): BuiltinDefaults {
    if (text === undefined) return builtinDefaultsSchema.parse({});
    const stored = parseState(text) ?? parseState(copy);
    // Without any record, installing the defaults again would undo what the user has removed.
    return stored ?? builtinDefaultsSchema.parse(this.#options.assumeInitialized?.() ?? {});
  }
}

function parseState(text = ''): BuiltinDefaults | undefined {
  return builtinDefaultsSchema.safeParse(parseJson(text)).data;
}

function missingAsUndefined(error: unknown): string | undefined {
  return errorCode(error) === 'ENOENT' ? undefined : '';
}
