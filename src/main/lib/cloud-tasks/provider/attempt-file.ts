import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { readEach } from '#main/lib/agent-engines/events/wire-values.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { createSessionSchema, idempotencyKeySchema } from '#shared/cloud-sessions/protocol.ts';
import { cloudWindowDraftSchema } from '#shared/cloud-tasks/window-draft.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

const attemptFields = z.object({
  /** Also the `Idempotency-Key` of the request. */
  attemptId: idempotencyKeySchema,
  /** The task that is continued. Absent for a new task until the service has created it. */
  taskId: z.string().optional(),
  operation: z.enum(['create', 'continue']),
  registeredAt: z.number(),
  draftRevision: z.int().nonnegative(),
  request: createSessionSchema,
  /** What the window can restore if the message has failed. */
  draft: cloudWindowDraftSchema.optional(),
  projectAssignment: z.string().optional(),
  hasFailed: z.boolean(),
  errorCode: z.string().optional(),
});
export type StoredAttempt = z.infer<typeof attemptFields>;

/** Keeps the messages whose delivery is not settled, so that none is lost or sent twice after a restart. */
export class AttemptFile {
  readonly #file: string;
  readonly #writing = new KeyedMutex();

  constructor(file: string) {
    this.#file = file;
  }

  /** Leaves out what cannot be read, such as an entry of a later version. */
  async read(): Promise<StoredAttempt[]> {
    try {
      const stored = parseJson(await readFile(this.#file, 'utf8'));
      return readEach(stored, (entry) => attemptFields.safeParse(entry).data);
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    }
  }

  write(attempts: readonly StoredAttempt[]): Promise<void> {
    const text = JSON.stringify(attempts);
    return this.#writing.run(this.#file, async () => {
      await mkdir(path.dirname(this.#file), { recursive: true, mode: 0o700 });
      await writeFileAtomic(this.#file, text);
    });
  }
}
