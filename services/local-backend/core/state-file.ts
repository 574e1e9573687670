import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { readFileIfThere, writePrivateFile } from './private-file.ts';

/**
 * A small record in a JSON file. It is read at each use, so nothing is lost with the process and an edit
 * by hand counts at once.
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
    const text = readFileIfThere(this.#file);
    if (text === undefined) return this.#write(this.#initial());
    const parsed = this.#schema.safeParse(parseJson(text));
    if (parsed.success) return parsed.data;
    throw new Error(
      `${this.#file} is damaged; mend or delete it.\n${z.prettifyError(parsed.error)}`,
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
