import path from 'node:path';
import * as z from 'zod';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import type { BrandMemoryDocument } from '#shared/brand-memory/records.ts';
import { BrandMemoryDataError } from './errors.ts';

const documentSchema = z.object({
  revision: z.int().min(0),
  body: z.string(),
  updatedAt: z.string().nullable(),
  ownBody: z.string().nullable().default(null),
  /** What agents read in place of a long text. */
  condensed: z.string().nullable().default(null),
});
type StoredDocument = z.infer<typeof documentSchema> & BrandMemoryDocument;

/** Stores the text of the brand memory. Each change needs the revision that it was made from, and otherwise throws "conflict". */
export class BrandMemoryDocumentStore {
  readonly #file: JsonStateFile<StoredDocument>;
  readonly #now: () => Date;

  constructor(directory: string, now = () => new Date()) {
    this.#now = now;
    this.#file = new JsonStateFile<StoredDocument>({
      file: path.join(directory, 'brand-memory.json'),
      schema: documentSchema,
      initial: () => documentSchema.parse({ revision: 0, body: '', updatedAt: null }),
    });
  }

  async read(): Promise<StoredDocument> {
    try {
      return await this.#file.read();
    } catch (error) {
      throw new BrandMemoryDataError('readFailed', { cause: error });
    }
  }

  /** Stores what the user has written. `check` runs right before the write. */
  save(body: string, expectedRevision: number, check?: () => void): Promise<StoredDocument> {
    return this.#change({ ...this.#next(body, expectedRevision), ownBody: body }, check);
  }

  /** Stores a text that a model has written. The user's own one is kept beside it. */
  saveGenerated(
    body: string,
    expectedRevision: number,
    check?: () => void,
  ): Promise<StoredDocument> {
    return this.#change(this.#next(body, expectedRevision), check);
  }

  /** Stores a shorter form of the text, which stays as it is. */
  saveCondensed(condensed: string, revision: number, check?: () => void): Promise<StoredDocument> {
    return this.#change({ expectedRevision: revision, revision, condensed }, check);
  }

  #next(body: string, expectedRevision: number) {
    const updatedAt = this.#now().toISOString();
    return { expectedRevision, revision: expectedRevision + 1, body, updatedAt, condensed: null };
  }

  async #change(
    { expectedRevision, ...fields }: Partial<StoredDocument> & { expectedRevision: number },
    check: () => void = () => {},
  ): Promise<StoredDocument> {
    let refusal: unknown;
    try {
      return await this.#file.update((current) => {
        try {
          if (current.revision !== expectedRevision) throw new BrandMemoryDataError('conflict');
          check();
        } catch (error) {
          refusal = error;
          throw error;
        }
        return { ...current, ...fields };
      });
    } catch (error) {
      if (error === refusal) throw error;
      throw new BrandMemoryDataError('saveFailed', { cause: error });
    }
  }
}
