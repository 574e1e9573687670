import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { z } from 'zod';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { writeFileAtomic } from './atomic-file.ts';

/**
 * A small record kept in a JSON file. Changes queue up, so none overwrites another; a file that cannot be
 * understood is an error for those who change it and is never replaced by the default.
 */
export class JsonStateFile<State> {
  readonly #file: string;
  readonly #schema: z.ZodType<State>;
  readonly #initial: () => State;
  readonly #queue = new KeyedMutex();

  constructor(options: { file: string; schema: z.ZodType<State>; initial: () => State }) {
    this.#file = options.file;
    this.#schema = options.schema;
    this.#initial = options.initial;
  }

  /** The stored record; the initial one when there is no file yet. */
  async read(): Promise<State> {
    let text: string;
    try {
      text = await readFile(this.#file, 'utf8');
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return this.#initial();
      throw error;
    }
    const parsed = this.#schema.safeParse(parseJson(text));
    if (parsed.success) return parsed.data;
    throw new Error(`${this.#file} is damaged: ${parsed.error.message}`);
  }

  /** Stores what `change` makes of the current record and answers it. */
  update(change: (state: State) => State | Promise<State>): Promise<State> {
    return this.#queue.run(this.#file, async () => {
      const next = this.#schema.parse(await change(await this.read()));
      await mkdir(path.dirname(this.#file), { recursive: true, mode: 0o700 });
      await writeFileAtomic(this.#file, `${JSON.stringify(next, null, 2)}\n`);
      return next;
    });
  }
}
