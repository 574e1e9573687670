import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

const transferRecordSchema = z.strictObject({
  transferId: z.string().min(1),
  startedAt: z.iso.datetime(),
});
export type TransferRecord = z.infer<typeof transferRecordSchema>;

const keyPattern = /^[\da-f]{64}$/;

/** Remembers which transfer brings which file, so that a restart does not begin another one. */
export class RemoteArtifactTransferRepository {
  readonly #directory: string | undefined;
  readonly #records = new Map<string, TransferRecord>();

  /** Without a directory, the records last as long as the process. */
  constructor(directory?: string) {
    this.#directory = directory;
  }

  async get(key: string): Promise<TransferRecord | undefined> {
    const file = this.#fileOf(key);
    const known = this.#records.get(key);
    if (known || !file) return known;
    const text = await readFile(file, 'utf8').catch((error: unknown) => {
      if (errorCode(error) === 'ENOENT') return '';
      throw error;
    });
    // A damaged record costs one transfer.
    const { data } = transferRecordSchema.safeParse(parseJson(text));
    if (data) this.#records.set(key, data);
    return data;
  }

  async put(key: string, record: TransferRecord): Promise<void> {
    const file = this.#fileOf(key);
    const valid = transferRecordSchema.parse(record);
    if (file) {
      await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
      await writeFileAtomic(file, JSON.stringify(valid));
    }
    this.#records.set(key, valid);
  }

  #fileOf(key: string): string | undefined {
    if (!keyPattern.test(key)) throw new Error('Invalid artifact record key');
    return this.#directory && path.join(this.#directory, `${key}.json`);
  }
}
