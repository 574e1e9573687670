import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { lookup } from 'mime-types';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { Archive } from '#platform/reader-process/archive.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { ExtractedFile } from '#shared/knowledge-bases/extracted-file.ts';

const megabyte = 1024 * 1024;

export const KNOWLEDGE_BASE_ZIP_ARCHIVE_MAX_FILE_COUNT = 2000;
export const KNOWLEDGE_BASE_ZIP_ARCHIVE_MAX_FILE_BYTES = 100 * megabyte;
export const KNOWLEDGE_BASE_ZIP_ARCHIVE_MAX_TOTAL_BYTES = 500 * megabyte;
export const KNOWLEDGE_BASE_ZIP_ARCHIVE_MAX_NESTED_DEPTH = 2;
/** Archives are no larger than their files, and these can be in archives on two levels. */
const defaultMaxArchiveBytes = 1000 * megabyte;

const log = createCategoryLogger('KnowledgeBase');

interface Limits {
  maxFileCount: number;
  maxFileBytes: number;
  maxTotalBytes: number;
  maxNestedDepth: number;
  /** The size of all archives within the archive. Each can be a large one that holds nothing. */
  maxArchiveBytes: number;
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
  maxArchiveBytes = defaultMaxArchiveBytes,
}: { zipPath: string | Uint8Array } & Partial<Limits>): Promise<{ files: ExtractedFile[] }> {
  const limits = { maxFileCount, maxFileBytes, maxTotalBytes, maxNestedDepth, maxArchiveBytes };
  const extraction = new ArchiveExtraction(limits);
  try {
    await extraction.walk(zipPath, '', 0);
    return { files: extraction.files };
  } catch (error) {
    log.error('Knowledge base zip extraction failed', {
      zipPath: typeof zipPath === 'string' ? zipPath : undefined,
      error: errorMessage(error),
    });
    throw error;
  }
}

class ArchiveExtraction {
  readonly files: ExtractedFile[] = [];
  readonly #limits: Limits;
  #fileCount = 0;
  #totalBytes = 0;
  #archiveCount = 0;
  #archiveBytes = 0;

  constructor(limits: Limits) {
    this.#limits = limits;
  }

  async walk(source: string | Uint8Array, prefix: string, depth: number): Promise<void> {
    const archive = await Archive.open(source);
    const wanted = archive.entries.flatMap((entry) => {
      const name = entry.name.replaceAll('\\', '/');
      if (name.endsWith('/') || isHidden(name)) return [];
      const isArchive = /\.zip$/i.test(name) && depth < this.#limits.maxNestedDepth;
      this.#account(prefix + name, entry.size, isArchive);
      return [{ entry, relativePath: prefix + name, isArchive }];
    });
    await withTemporaryDirectory('knowledge-base-zip-', async (directory) => {
      await archive.unpack(
        directory,
        wanted.map(({ entry }) => [entry, String(entry.index)]),
      );
      for (const { entry, relativePath, isArchive } of wanted) {
        const file = path.join(directory, String(entry.index));
        if (isArchive) await this.walk(file, `${relativePath}/`, depth + 1);
        else this.#add(relativePath, await readFile(file));
      }
    });
  }

  /** Archives have limits of their own, because their files are counted too. */
  #account(relativePath: string, size: number, isArchive: boolean): void {
    const { maxFileCount, maxFileBytes, maxTotalBytes, maxArchiveBytes } = this.#limits;
    if (isArchive) {
      this.#archiveCount += 1;
      this.#archiveBytes += size;
    } else {
      this.#fileCount += 1;
      this.#totalBytes += size;
    }
    if (Math.max(this.#fileCount, this.#archiveCount) > maxFileCount) {
      throw tooLarge(`Knowledge base zip archive has too many files: max ${maxFileCount}`);
    }
    const isTooLarge = this.#totalBytes > maxTotalBytes || this.#archiveBytes > maxArchiveBytes;
    if (size > maxFileBytes || isTooLarge) {
      throw tooLarge(`Knowledge base zip archive entry exceeded size limit: ${relativePath}`);
    }
  }

  #add(relativePath: string, data: Uint8Array): void {
    const name = relativePath.slice(relativePath.lastIndexOf('/') + 1);
    const mimeType = lookup(name) || 'application/octet-stream';
    this.files.push({ name, relativePath, mimeType, size: data.length, data });
  }
}

/** Archives from a Mac hold a second, hidden file for each of theirs. */
function isHidden(name: string): boolean {
  return name.split('/').some((segment) => segment.startsWith('.') || segment === '__MACOSX');
}

function tooLarge(message: string): CodedError {
  return new CodedError('KNOWLEDGE_BASE_ARCHIVE_TOO_LARGE', { message });
}
