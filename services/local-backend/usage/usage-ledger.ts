import { appendFileSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { readFileIfExists } from '../core/private-file.ts';

const entrySchema = z.object({
  identity: z.string(),
  sessionId: z.string().nullable(),
  /** In ISO 8601 format. */
  at: z.string(),
  inputTokens: z.number(),
  outputTokens: z.number(),
});

/** One model request. */
export type UsageEntry = z.infer<typeof entrySchema>;

/** Records every counted model request, one line of JSON each. */
export class UsageLedger {
  readonly #file: string;
  #entries: UsageEntry[] | undefined;

  constructor({ folder }: { folder: string }) {
    this.#file = path.join(folder, 'usage.jsonl');
  }

  /** Returns the identity's requests, oldest first. */
  entriesOf(identityId: string): UsageEntry[] {
    return this.#load().filter(({ identity }) => identity === identityId);
  }

  add(entry: UsageEntry): void {
    this.#load().push(entry);
    // The line break comes first, so that a line that a crash cut off does not swallow this one.
    appendFileSync(this.#file, `\n${JSON.stringify(entry)}`, { mode: 0o600 });
  }

  #load(): UsageEntry[] {
    this.#entries ??= (readFileIfExists(this.#file) ?? '')
      .split('\n')
      .flatMap((line) => entrySchema.safeParse(parseJson(line)).data ?? []);
    return this.#entries;
  }
}
