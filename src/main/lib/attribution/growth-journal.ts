import { mkdir, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode } from '#shared/errors.ts';

const maxJournalBytes = 2 * 1024 * 1024;

const growthReportSchema = z.object({
  /** Names the milestone, so that it is reported once. */
  key: z.string().min(1),
  event: z.enum(['first_open', 'homepage_registration']),
  /** Identifies the report to the service, also when it is sent again. */
  eventId: z.string().min(1),
  /** Removed once the report is settled. */
  userId: z.string().optional(),
  occurredAt: z.number(),
  /** When the service accepted or refused the report. */
  settledAt: z.number().optional(),
});
const journalSchema = z.object({ version: z.literal(1), entries: z.array(growthReportSchema) });

export type GrowthReport = z.infer<typeof growthReportSchema>;

/** Keeps the reports of one reporter on disk, so that they survive a restart. */
export class GrowthReportRepository {
  readonly #file: string;

  constructor(file: string) {
    this.#file = file;
  }

  /** Throws if there is a journal that cannot be read. */
  async read(): Promise<GrowthReport[]> {
    try {
      const { size } = await stat(this.#file);
      assertJournalSize(size);
      return journalSchema.parse(JSON.parse(await readFile(this.#file, 'utf8'))).entries;
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    }
  }

  async save(entries: readonly GrowthReport[]): Promise<void> {
    const text = JSON.stringify(journalSchema.parse({ version: 1, entries }));
    assertJournalSize(Buffer.byteLength(text));
    await mkdir(path.dirname(this.#file), { recursive: true, mode: 0o700 });
    await writeFileAtomic(this.#file, text, {
      temporaryPrefix: `${path.basename(this.#file)}.`,
    });
  }
}

function assertJournalSize(bytes: number): void {
  if (bytes > maxJournalBytes) throw new Error('growth journal exceeds limit');
}
