import type { RelativeFile } from './folder-entries.ts';
import { UploadError } from './upload-error.ts';
import { extensionOf } from './upload-method.ts';

interface SelectionUpload {
  files: readonly (File | null | undefined)[];
  host: { extractZipArchive: (archive: File) => Promise<{ files: RelativeFile[] }> };
  uploader: {
    uploadFiles: (files: File[]) => Promise<void>;
    uploadFolder: (items: (File | RelativeFile)[]) => Promise<void>;
  };
  /** Returns false once the user has cancelled. */
  shouldContinue?: () => boolean;
}

/** Uploads the chosen files. The files in zip archives are uploaded as folders. */
export async function uploadSelection({
  files,
  host,
  uploader,
  shouldContinue = () => true,
}: SelectionUpload): Promise<void> {
  const chosen = files.filter((file) => file instanceof File);
  const archives = chosen.filter(isZipArchive);
  const others = chosen.filter((file) => !isZipArchive(file));
  if (archives.length === 0) {
    if (shouldContinue()) await uploader.uploadFiles(others);
    return;
  }
  const items: (File | RelativeFile)[] = [...others];
  for (const archive of archives) {
    if (!shouldContinue()) return;
    const extracted = await host.extractZipArchive(archive);
    if (!shouldContinue()) return;
    items.push(...extracted.files);
  }
  if (items.length === 0) throw new UploadError('no-files', 'The selection contains no files');
  if (shouldContinue()) await uploader.uploadFolder(items);
}

function isZipArchive({ name, type }: File): boolean {
  return extensionOf(name) === '.zip' || type === 'application/zip';
}
