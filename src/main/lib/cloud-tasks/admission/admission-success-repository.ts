import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { parseJson } from '#shared/json.ts';

const admissionSuccessSchema = z.strictObject({
  /** Names the user, the organisation and the service that admitted them. */
  contextKey: z.string().min(1),
  admittedAt: z.iso.datetime(),
});
export type AdmissionSuccess = z.infer<typeof admissionSuccessSchema>;

/** Keeps the record of the last successful admission. */
export class CloudAdmissionSuccessRepository {
  readonly #file: string;
  readonly #queue = new KeyedMutex();

  constructor(file: string) {
    this.#file = file;
  }

  /** Returns undefined if there is no valid record. */
  read(): Promise<AdmissionSuccess | undefined> {
    return this.#queue.run('', async () => {
      const text = await readFile(this.#file, 'utf8').catch(() => '');
      return admissionSuccessSchema.safeParse(parseJson(text)).data;
    });
  }

  /** Replaces the record, or removes it if there is no new one. */
  write(record: AdmissionSuccess | undefined): Promise<void> {
    return this.#queue.run('', async () => {
      if (!record) return rm(this.#file, { force: true });
      const text = JSON.stringify(admissionSuccessSchema.parse(record));
      await mkdir(path.dirname(this.#file), { recursive: true, mode: 0o700 });
      await writeFileAtomic(this.#file, text);
    });
  }
}
