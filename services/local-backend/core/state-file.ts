import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { readFileIfExists, writePrivateFile } from './private-file.ts';

/**
 * Keeps a small record in a JSON file. The file is read on every use, so manual edits take effect immediately.
 */
export class StateFile<State> {
  readonly #file: string;
  readonly #schema: z.ZodType<State>;
  readonly #initial: () => State;

  constructor(options: { file: string; schema: z.ZodType<State>; initial: () => State }) {
    this.#file = options.file;
    this.#schema = options.schema;
    this.#initial = options.initial;
  }

  read(): State {
    const text = readFileIfExists(this.#file);
    if (text === undefined) return this.#write(this.#initial());
    const parsed = this.#schema.safeParse(parseJson(text));
    if (parsed.success) return parsed.data;
    throw new Error(
      `${this.#file} is damaged; repair or delete it.\n${z.prettifyError(parsed.error)}`,
    );
  }

  update(change: (state: State) => State): State {
    return this.#write(change(this.read()));
  }

  #write(state: State): State {
    writePrivateFile(this.#file, `${JSON.stringify(state, null, 2)}\n`);
    return state;
  }
}
