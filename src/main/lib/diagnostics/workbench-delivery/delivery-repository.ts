import { mkdir, readdir, readFile, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { isWorkbenchDeliveryRecord, type WorkbenchDeliveryRecord } from './delivery-record.ts';

const maxRecords = 500;
const retentionMs = 30 * 24 * 60 * 60 * 1000;
const recordFile = /^[\w-]{1,128}\.json$/;

/** Stores one file for each turn on a workbench. */
export class FileWorkbenchDeliveryRepository {
  readonly #directory: string;

  constructor(directory: string) {
    this.#directory = directory;
  }

  async save(record: WorkbenchDeliveryRecord): Promise<void> {
    const name = `${record.turnId}.json`;
    if (!recordFile.test(name)) throw new TypeError('The turn has no valid id');
    await mkdir(this.#directory, { recursive: true, mode: 0o700 });
    await writeFileAtomic(path.join(this.#directory, name), JSON.stringify(record));
  }

  /** Returns the records of a conversation, the latest first. */
  async list(subChatId: string): Promise<WorkbenchDeliveryRecord[]> {
    const records = await Promise.all(
      (await this.#listFiles()).map(async (file) =>
        parseJson(await readFile(file, 'utf8').catch(() => '')),
      ),
    );
    return records
      .filter(isWorkbenchDeliveryRecord)
      .filter((record) => record.subChatId === subChatId)
      .toSorted((a, b) => b.endedAtMs - a.endedAtMs);
  }

  /** Removes old records, and the oldest if there are too many. */
  async prune(): Promise<void> {
    const files = await Promise.all(
      (await this.#listFiles()).map(async (file) => ({ file, at: (await stat(file)).mtimeMs })),
    );
    const oldest = Date.now() - retentionMs;
    for (const [index, { file, at }] of files.toSorted((a, b) => b.at - a.at).entries()) {
      if (index >= maxRecords || at < oldest) await rm(file, { force: true });
    }
  }

  async #listFiles(): Promise<string[]> {
    try {
      const names = await readdir(this.#directory);
      return names
        .filter((name) => recordFile.test(name))
        .map((name) => path.join(this.#directory, name));
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    }
  }
}
