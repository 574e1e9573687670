import { type InvalidateOptions, useQueryClient } from '@tanstack/react-query';
import { atom, useAtomValue, useStore } from 'jotai';
import { useEffect, useEffectEvent } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { useKnowledgeBase } from '../knowledge-base-context.tsx';
import { extractZipArchive } from './extract-zip-archive.ts';
import { NotebookUploader } from './notebook-uploader.ts';
import { uploadFailureKey } from './upload-error.ts';
import { uploadSelection } from './upload-selection.ts';
import { newUpload, type UploadState } from './upload-state.ts';

type Uploads = Readonly<Partial<Record<string, RunningUpload>>>;

interface RunningUpload extends UploadState {
  controller: AbortController;
  /** Files that the user has added in the meantime. */
  waiting: readonly File[];
}

/** The uploads by notebook. They go on while the user visits other screens. */
const uploadsAtom = atom<Uploads>({});

const log = createPageLogger('KnowledgeBase');

/** Returns the notebook's upload with the functions that keep track of it. */
function useRunningUpload(notebookId: string) {
  const store = useStore();
  const upload = useAtomValue(uploadsAtom)[notebookId];

  const read = (): RunningUpload | undefined => store.get(uploadsAtom)[notebookId];
  const write = (next: RunningUpload | undefined): void =>
    store.set(uploadsAtom, (uploads) => ({ ...uploads, [notebookId]: next }));
  const change = (update: (current: RunningUpload) => Partial<RunningUpload>): void => {
    const current = read();
    if (current) write({ ...current, ...update(current) });
  };
  const fail = (name: string, error: unknown): void => {
    const reason = uploadFailureKey(error);
    // The error's message may name the file.
    log.warn('Failed to add a file', { reason });
    change(({ failed }) => ({ failed: [...failed, { name, reason }] }));
  };
  return { upload, read, write, change, fail };
}

/** Adds files to a notebook, and tells how far that is. */
export function useUploads(notebookId: string) {
  const { client } = useKnowledgeBase();
  const { knowledgeBase } = useRpc();
  const queryClient = useQueryClient();
  const { upload, read, write, change, fail } = useRunningUpload(notebookId);
  const refresh = (options?: InvalidateOptions) =>
    queryClient.invalidateQueries(knowledgeBase.list.queryFilter(), options);
  const run = async (files: readonly File[], signal: AbortSignal): Promise<void> => {
    const uploader = new NotebookUploader({
      client,
      notebookId,
      signal,
      observer: {
        onStart: (count) => change(({ total }) => ({ total: total + count })),
        onProgress: ({ percent }) => change(() => ({ percent })),
        onFileDone: () => {
          change(({ done }) => ({ done: done + 1, percent: 0 }));
          // Small files arrive faster than a long list loads, which would then never be shown.
          void refresh({ cancelRefetch: false });
        },
        onFileFailed: fail,
      },
    });
    const shouldContinue = (): boolean => !signal.aborted;
    try {
      await uploadSelection({ files, host: { extractZipArchive }, uploader, shouldContinue });
    } catch (error) {
      if (shouldContinue()) fail(files.map(({ name }) => name).join(', '), error);
    }
  };

  const start = async (files: readonly File[]): Promise<void> => {
    if (files.length === 0) return;
    if (read()?.isUploading) {
      change(({ waiting }) => ({ waiting: [...waiting, ...files] }));
      return;
    }
    const controller = new AbortController();
    const { signal } = controller;
    write({ ...newUpload, controller, waiting: files });
    for (let next = files; next.length > 0 && !signal.aborted; next = read()?.waiting ?? []) {
      change(() => ({ waiting: [] }));
      await run(next, signal);
    }
    if (signal.aborted) {
      const addedSince = read()?.waiting ?? [];
      write(undefined);
      await start(addedSince);
    } else {
      change(() => ({ isUploading: false }));
    }
    await refresh();
  };

  /** The file that is being sent may still arrive. Files that are added from now on are a new upload. */
  const cancel = (): void => {
    upload?.controller.abort();
    change(() => ({ waiting: [] }));
  };
  const dismiss = (): void => write(undefined);
  const dismissResult = useEffectEvent(() => {
    if (!read()?.isUploading) dismiss();
  });
  // The user has seen the result, so it does not come back with the next visit.
  useEffect(() => () => dismissResult(), []);

  return {
    upload,
    start,
    dismiss,
    cancel,
  };
}
