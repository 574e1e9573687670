import { useQuery } from '@tanstack/react-query';
import { FolderX } from 'lucide-react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';

const fiveMinutes = 5 * 60_000;

/** Warns that one of the project's folders no longer exists. */
export function MissingFolderMark({ project: { id, rootPaths } }: { project: SidebarProject }) {
  const { localProjects } = useRpc();
  const folders = useQuery({
    ...localProjects.getFolders.queryOptions({ id }),
    enabled: rootPaths.length > 0,
    staleTime: fiveMinutes,
  });
  // The user may have replaced the folder since it was looked for.
  const missing = folders.data?.find(
    ({ path, isMissing }) => isMissing && rootPaths.includes(path),
  );
  if (!missing) return null;
  const text = t('projects.folderMissing', { name: fileNameOf(missing.path) });
  return (
    <span title={text} className="ml-auto shrink-0">
      <FolderX size={14} className="text-danger" aria-hidden />
      <span className="sr-only">{text}</span>
    </span>
  );
}
