import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { z } from 'zod';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { writeFileAtomic } from './atomic-file.ts';

/**
 * Stores a small record in a JSON file. Updates are serialised, so none is lost. If the file cannot be parsed,
 * an update throws instead of replacing it with the default.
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

  /** Returns the stored record, or the initial one if the file does not exist. */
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

  /** Applies `change` to the current record, then stores and returns the result. */
  update(change: (state: State) => State | Promise<State>): Promise<State> {
    return this.#queue.run(this.#file, async () => {
      const next = this.#schema.parse(await change(await this.read()));
      await mkdir(path.dirname(this.#file), { recursive: true, mode: 0o700 });
      await writeFileAtomic(this.#file, `${JSON.stringify(next, null, 2)}\n`);
      return next;
    });
  }
}
