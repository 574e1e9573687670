import { lookup } from 'mime-types';
import { fromBufferPromise, openPromise, type Entry, type ZipFile } from 'yauzl';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { decodeEntryFileName } from '#main/lib/system/zip-entry-names.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { ExtractedFile } from '#shared/knowledge-bases/extracted-file.ts';

const megabyte = 1024 * 1024;

export const KNOWLEDGE_BASE_ZIP_ARCHIVE_MAX_FILE_COUNT = 2000;
export const KNOWLEDGE_BASE_ZIP_ARCHIVE_MAX_FILE_BYTES = 100 * megabyte;
export const KNOWLEDGE_BASE_ZIP_ARCHIVE_MAX_TOTAL_BYTES = 500 * megabyte;
export const KNOWLEDGE_BASE_ZIP_ARCHIVE_MAX_NESTED_DEPTH = 2;

const log = createCategoryLogger('KnowledgeBase');

interface Limits {
  maxFileCount: number;
  maxFileBytes: number;
  maxTotalBytes: number;
  maxNestedDepth: number;
}

/**
 * Reads the files of a zip archive for an upload, and those of the archives in it. Hidden files are left out. Any limit
 * fails the whole archive. `zipPath` may be the archive's content, because some pages know no path.
 */
export async function extractKnowledgeBaseZipArchive({
  zipPath,
  maxFileCount = KNOWLEDGE_BASE_ZIP_ARCHIVE_MAX_FILE_COUNT,
  maxFileBytes = KNOWLEDGE_BASE_ZIP_ARCHIVE_MAX_FILE_BYTES,
  maxTotalBytes = KNOWLEDGE_BASE_ZIP_ARCHIVE_MAX_TOTAL_BYTES,
  maxNestedDepth = KNOWLEDGE_BASE_ZIP_ARCHIVE_MAX_NESTED_DEPTH,
}: { zipPath: string | Uint8Array } & Partial<Limits>): Promise<{ files: ExtractedFile[] }> {
  const limits = { maxFileCount, maxFileBytes, maxTotalBytes, maxNestedDepth };
  const extraction = new ArchiveExtraction(limits);
  try {
    const isFile = typeof zipPath === 'string';
    const zip = isFile ? openPromise(zipPath) : fromBufferPromise(Buffer.from(zipPath));
    await extraction.walk(await zip, '', 0);
    return { files: extraction.files };
  } catch (error) {
    log.error('Knowledge base zip extraction failed', {
      zipPath: typeof zipPath === 'string' ? zipPath : undefined,
      error: errorMessage(error),
    });
    throw error instanceof Error ? error : new Error(String(error));
  }
}

class ArchiveExtraction {
  readonly files: ExtractedFile[] = [];
  readonly #limits: Limits;
  #totalBytes = 0;
  /** The number of archives within the archive. Each can be a large one that holds nothing. */
  #archives = 0;

  constructor(limits: Limits) {
    this.#limits = limits;
  }

  async walk(zip: ZipFile, prefix: string, depth: number): Promise<void> {
    try {
      for await (const entry of zip.eachEntry()) {
        const name = decodeEntryFileName(entry).replaceAll('\\', '/');
        if (name.endsWith('/') || isHidden(name)) continue;
        const relativePath = prefix + name;
        const isArchive = /\.zip$/i.test(name) && depth < this.#limits.maxNestedDepth;
        if (isArchive) this.#assertCount(++this.#archives);
        const data = await this.#read(zip, entry, relativePath, !isArchive);
        if (isArchive)
          await this.walk(await fromBufferPromise(data), `${relativePath}/`, depth + 1);
        else this.#add(relativePath, data);
      }
    } finally {
      zip.close();
    }
  }

  /** Reads an entry. The size that the archive declares may be wrong, so the bytes are counted as they arrive. */
  async #read(
    zip: ZipFile,
    entry: Entry,
    name: string,
    countsTowardTotal: boolean,
  ): Promise<Buffer> {
    const { maxFileBytes, maxTotalBytes } = this.#limits;
    const chunks: Buffer[] = [];
    let size = 0;
    const content = await zip.openReadStreamPromise(entry).catch((error: unknown) => {
      throw error instanceof Error ? error : new Error(`Failed to read zip archive entry: ${name}`);
    });
    for await (const chunk of content as AsyncIterable<Buffer>) {
      size += chunk.length;
      const isOverTotal = countsTowardTotal && this.#totalBytes + size > maxTotalBytes;
      // Leaving the loop destroys the stream.
      if (size > maxFileBytes || isOverTotal) {
        throw tooLarge(`Knowledge base zip archive entry exceeded size limit: ${name}`);
      }
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  }

  #add(relativePath: string, content: Buffer): void {
    const { maxFileBytes, maxTotalBytes } = this.#limits;
    const size = content.length;
    this.#assertCount(this.files.length + 1);
    if (size > maxFileBytes) {
      throw tooLarge(`Knowledge base zip archive file is too large: ${relativePath}`);
    }
    if (this.#totalBytes + size > maxTotalBytes) {
      const limit = Math.round(maxTotalBytes / megabyte);
      throw tooLarge(`Knowledge base zip archive is too large: max ${limit} MB`);
    }
    this.#totalBytes += size;
    const name = relativePath.slice(relativePath.lastIndexOf('/') + 1);
    const mimeType = lookup(name) || 'application/octet-stream';
    this.files.push({ name, relativePath, mimeType, size, data: new Uint8Array(content) });
  }

  #assertCount(count: number): void {
    const { maxFileCount } = this.#limits;
    if (count <= maxFileCount) return;
    throw tooLarge(`Knowledge base zip archive has too many files: max ${maxFileCount}`);
  }
}

/** Archives from a Mac hold a second, hidden file for each of theirs. */
function isHidden(name: string): boolean {
  return name.split('/').some((segment) => segment.startsWith('.') || segment === '__MACOSX');
}

function tooLarge(message: string): CodedError {
  return new CodedError('KNOWLEDGE_BASE_ARCHIVE_TOO_LARGE', { message });
}
