import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const pollIntervalMs = 3000;

export interface ArtifactSnapshot<File = unknown> {
  subChatId: string;
  chatId: string;
  files: readonly File[];
  presentedPaths: ReadonlySet<string>;
}

interface Options<File> {
  chatId: string;
  subChatId: string | undefined;
  query: (subChatId: string) => Promise<{ files: readonly File[]; presentedPaths: string[] }>;
  /** Returns whether the identity is still the one for which the polling started. */
  isCurrent: () => boolean;
  onSnapshot: (snapshot: ArtifactSnapshot<File>) => void;
  log: Pick<CategoryLogger, 'warn'>;
  intervalMs?: number;
}

/** Reads a conversation's artifacts again and again until disposed. */
export function pollArtifactSnapshot<File>(options: Options<File>): Dispose {
  const { chatId, subChatId, query, isCurrent, onSnapshot, log } = options;
  let isStopped = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isLive = (): boolean => !isStopped && isCurrent();
  const poll = async (id: string): Promise<void> => {
    if (!isLive()) return;
    try {
      const { files, presentedPaths } = await query(id);
      if (!isLive()) return;
      onSnapshot({ subChatId: id, chatId, files, presentedPaths: new Set(presentedPaths) });
    } catch (error) {
      const data = { subChatId: id, error: String(error) };
      log.warn('Failed to load lower-half artifact snapshot', data);
    }
    if (isLive()) timer = setTimeout(() => void poll(id), options.intervalMs ?? pollIntervalMs);
  };
  if (subChatId) void poll(subChatId);
  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}
