import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { RelativeFile } from './folder-entries.ts';
import { UploadError } from './upload-error.ts';

/** Reads the files of a zip archive. Throws if it is damaged or too large. */
export async function extractZipArchive(archive: File): Promise<{ files: RelativeFile[] }> {
  const zip = (await window.shell.pathOf(archive)) ?? new Uint8Array(await archive.arrayBuffer());
  try {
    const extracted = await getDesktopApi().extractKnowledgeBaseZipArchive?.(zip);
    const files = (extracted?.files ?? []).map(({ name, relativePath, mimeType: type, data }) => ({
      file: new File([new Uint8Array(data)], name, { type }),
      relativePath,
    }));
    return { files };
  } catch (error) {
    const isTooLarge = errorCode(error) === 'KNOWLEDGE_BASE_ARCHIVE_TOO_LARGE';
    throw new UploadError(isTooLarge ? 'too-large' : 'archive', errorMessage(error));
  }
}
