import { Archive } from '#platform/reader-process/archive.ts';
import type { PackageFiles } from './package-files.ts';

const limits = { maxEntries: 10_000, maxBytes: 128 * 1024 * 1024 };
const maxDocumentBytes = 1024 * 1024;
/** The package may lie in a directory of the archive. */
const documentName = /^(?:[^/]+\/)?(SKILL\.md|\.(?:dovri|claude)-plugin\/plugin\.json)$/;

/** Returns the documents in which an uploaded skill or plugin describes itself. Throws if the archive is refused. */
export async function readUploadedDocuments(zip: Uint8Array): Promise<PackageFiles> {
  const archive = await Archive.open(zip, limits);
  const documents = new Map<string, Uint8Array>();
  for (const entry of archive.entries) {
    const name = documentName.exec(entry.name)?.[1];
    if (name && entry.size <= maxDocumentBytes) documents.set(name, await archive.read(entry));
  }
  return documents;
}
