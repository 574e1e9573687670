import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { parseJson } from '#shared/json.ts';

/** The rest of the workflow's state is found out again after each start. */
const persistedStateSchema = z.object({ selected: z.boolean() });
export type PersistedWorkflowState = z.infer<typeof persistedStateSchema>;

/** Keeps the user's choice of the model on this device. */
export class LocalInferenceStateFile {
  readonly #file: string;

  constructor(file: string) {
    this.#file = file;
  }

  /** Returns the stored state, or undefined if there is none that can be read. */
  async load(): Promise<PersistedWorkflowState | undefined> {
    try {
      return persistedStateSchema.safeParse(parseJson(await readFile(this.#file, 'utf8'))).data;
    } catch {
      return undefined;
    }
  }

  async save(state: PersistedWorkflowState): Promise<void> {
    await mkdir(path.dirname(this.#file), { recursive: true });
    const text = JSON.stringify(persistedStateSchema.parse(state), null, 2);
    await writeFileAtomic(this.#file, text, { mode: 0o600 });
  }

  async clear(): Promise<void> {
    await rm(this.#file, { force: true });
  }
}
