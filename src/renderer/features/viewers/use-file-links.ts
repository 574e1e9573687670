import { useMemo } from 'react';
import type { FileLinks } from '#renderer/platform/design/markdown/file-links.tsx';
import { resolveFrom } from '#shared/files/file-name.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';

/** Returns what the links and pictures of a document lead to, which is relative to its folder. */
export function useFileLinks(
  { subChatId, path }: ConversationFile,
  show: (path: string) => void,
): FileLinks {
  return useMemo(() => {
    const resolve = (link: string): string => resolveFrom(`${path}/..`, link);
    return {
      shortPath: () => undefined,
      show: (link: string) => show(resolve(link)),
      pictureOf: (link: string) => ({ subChatId, path: resolve(link) }),
    };
  }, [subChatId, path, show]);
}
