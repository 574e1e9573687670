import type { UploadConfig } from '#shared/knowledge-bases/records.ts';
import type { NotebookPageClient } from '../notebook-page-client.ts';
import { buildFolderEntries, type RelativeFile } from './folder-entries.ts';
import {
  buildSourceRegistration,
  readPresignResponse,
  type UploadProgress,
  uploadToPresignedUrl,
} from './presigned-upload.ts';
import { validateKnowledgeBaseUpload } from './upload-method.ts';

/** Follows an upload, for the user. */
export interface UploadObserver {
  onStart: (files: number) => void;
  onProgress: (progress: UploadProgress) => void;
  onFileDone: () => void;
  onFileFailed: (name: string, error: unknown) => void;
}

interface Deps {
  client: Pick<
    NotebookPageClient,
    'uploadFile' | 'createPresignedUpload' | 'registerSource' | 'getUploadConfig'
  >;
  notebookId: string;
  signal: AbortSignal;
  observer: UploadObserver;
}

/** Uploads files one after the other. A file that fails does not stop the others. */
export class NotebookUploader {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** The files of a chosen folder keep their places in it. */
  readonly uploadFiles = (files: readonly File[]): Promise<void> => this.uploadFolder(files);

  readonly uploadFolder = (items: readonly (File | RelativeFile)[]): Promise<void> =>
    this.#uploadAll(
      buildFolderEntries(items, false).map(({ file, folderSegments, filePath }) => ({
        file,
        ...(folderSegments.length > 0 && { path: filePath }),
      })),
    );

  async #uploadAll(entries: readonly { file: File; path?: string }[]): Promise<void> {
    const { client, observer, signal } = this.#deps;
    observer.onStart(entries.length);
    const config = await client.getUploadConfig();
    for (const { file, path } of entries) {
      if (signal.aborted) return;
      try {
        await this.#upload(file, path, config);
        observer.onFileDone();
      } catch (error) {
        if (signal.aborted) return;
        observer.onFileFailed(path ?? file.name, error);
      }
    }
  }

  async #upload(file: File, path: string | undefined, config: UploadConfig): Promise<void> {
    const { client, notebookId, signal, observer } = this.#deps;
    const { method, sourceType, mimeType } = validateKnowledgeBaseUpload(file, config);
    const { name, size } = file;
    if (method === 'multipart') {
      const bytes = new Uint8Array(await file.arrayBuffer());
      await client.uploadFile({ notebookId, path }, { name, type: mimeType, bytes });
      return;
    }
    const upload = readPresignResponse(
      await client.createPresignedUpload(notebookId, { filename: name, mimeType, size }),
    );
    await uploadToPresignedUrl({ ...upload, file, signal, onProgress: observer.onProgress });
    await client.registerSource(
      notebookId,
      buildSourceRegistration({
        uri: upload.uri,
        fileName: name,
        fileSize: size,
        mimeType,
        sourceType,
        path,
      }),
    );
  }
}
