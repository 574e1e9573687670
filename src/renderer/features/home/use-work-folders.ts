import { useMutation } from '@tanstack/react-query';
import { useAtom } from 'jotai';
import * as z from 'zod/mini';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { ownStoredAtom } from '#renderer/platform/storage/page-storage.ts';

const maxRecentFolders = 5;

const recentFoldersOf = ownStoredAtom('recent-folders', z.array(z.string()), []);

export interface WorkFolders {
  /** The recently used folders, most recent first. */
  recent: readonly string[];
  choose: (folder: string) => void;
  /** Opens the folder picker. */
  browse: () => void;
}

/** Returns the recent working folders and a way to pick another. */
export function useWorkFolders(onChosen: (folder: string) => void): WorkFolders {
  const { scope, rpc } = usePageSession();
  const [recent, setRecent] = useAtom(recentFoldersOf(scope.identityKey));
  const choose = (next: string): void => {
    setRecent([next, ...recent.filter((other) => other !== next)].slice(0, maxRecentFolders));
    onChosen(next);
  };
  const pick = useMutation({
    ...rpc.files.selectFilesAndFolders.mutationOptions(),
    onSuccess: ({ paths: [picked] }) => picked && choose(picked.path),
  });
  const browse = (): void =>
    pick.mutate({ type: 'folders', title: t('home.chooseFolder'), multiSelect: false });
  return { recent, choose, browse };
}
