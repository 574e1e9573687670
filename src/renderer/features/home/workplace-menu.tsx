import { useMutation } from '@tanstack/react-query';
import { useAtom } from 'jotai';
import { Folder, FolderPlus, FolderX } from 'lucide-react';
import * as z from 'zod';
import { QuietMenu } from '#renderer/features/composer/quiet-menu.tsx';
import { iconOfProject } from '#renderer/features/projects/project-icon.tsx';
import type { MenuEntry } from '#renderer/platform/design/menu.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { storedAtom } from '#renderer/platform/storage/page-storage.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';

/** Where a new task works: in a project, in a folder, or in neither, with a place of its own. */
export interface Workplace {
  localProjectId?: string;
  folder?: string;
}

const maxRecentFolders = 5;

const createRecentFolders = (owner: string) =>
  storedAtom(`recent-folders:${owner}`, z.array(z.string()), []);
const recentFolders = new Map<string, ReturnType<typeof createRecentFolders>>();

function recentFoldersOf(owner: string) {
  const known = recentFolders.get(owner) ?? createRecentFolders(owner);
  recentFolders.set(owner, known);
  return known;
}

interface WorkplaceMenuProps {
  projects: readonly SidebarProject[];
  workplace: Workplace;
  onChange: (workplace: Workplace) => void;
}

export function WorkplaceMenu({ projects, workplace, onChange }: WorkplaceMenuProps) {
  const { scope, rpc } = usePageSession();
  const [recent, setRecent] = useAtom(recentFoldersOf(scope.identityKey));
  const project = projects.find(({ id }) => id === workplace.localProjectId);
  const { folder } = workplace;

  const chooseFolder = (next: string): void => {
    setRecent([next, ...recent.filter((other) => other !== next)].slice(0, maxRecentFolders));
    onChange({ folder: next });
  };
  const pick = useMutation({
    ...rpc.files.selectFilesAndFolders.mutationOptions(),
    onSuccess: ({ paths: [picked] }) => picked && chooseFolder(picked.path),
  });

  const projectEntries = projects.map((each): MenuEntry => {
    const { id, name, rootPaths } = each;
    const folderName = fileNameOf(rootPaths[0] ?? '');
    return {
      icon: iconOfProject(each),
      label: name,
      description: folderName === name ? undefined : folderName,
      isChecked: id === project?.id,
      onSelect: () => onChange({ localProjectId: id }),
    };
  });
  const folderEntries = recent.map((each): MenuEntry => ({
    icon: Folder,
    label: fileNameOf(each),
    description: placeOf(each),
    isChecked: !project && each === folder,
    onSelect: () => chooseFolder(each),
  }));
  const name = project?.name ?? (folder && fileNameOf(folder));
  return (
    <QuietMenu
      side="bottom"
      label={t('home.workplace')}
      value={name ?? t('home.noWorkplace')}
      icon={project ? iconOfProject(project) : name ? Folder : FolderPlus}
      entries={[
        ...(projects.length > 0 ? [{ heading: t('home.projects') }] : []),
        ...projectEntries,
        ...(recent.length > 0 ? [{ heading: t('home.recentFolders') }] : []),
        ...folderEntries,
        ...(projects.length + recent.length > 0 ? (['separator'] as const) : []),
        {
          icon: FolderPlus,
          label: t('home.chooseFolder'),
          onSelect: () =>
            pick.mutate({ type: 'folders', title: t('home.chooseFolder'), multiSelect: false }),
        },
        ...(name
          ? [{ icon: FolderX, label: t('home.withoutFolder'), onSelect: () => onChange({}) }]
          : []),
      ]}
    />
  );
}

/** Enough of the way to a folder to tell it from others with its name. */
function placeOf(folder: string): string {
  return folder.split(/[/\\]/).slice(-3, -1).join('/');
}
