import { Folder, FolderPlus, FolderX } from 'lucide-react';
import type { Workplace } from '#renderer/platform/composer/draft.ts';
import { QuietMenu } from '#renderer/platform/composer/quiet-menu.tsx';
import { iconOfProject } from '#renderer/platform/projects/project-icon.tsx';
import type { MenuEntry } from '#renderer/platform/design/menu.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';
import type { WorkFolders } from './use-work-folders.ts';

interface WorkplaceMenuProps {
  projects: readonly SidebarProject[];
  folders: WorkFolders;
  workplace: Workplace;
  onChange: (workplace: Workplace) => void;
}

export function WorkplaceMenu({ projects, folders, workplace, onChange }: WorkplaceMenuProps) {
  const project = projects.find(({ id }) => id === workplace.localProjectId);
  const { folder } = workplace;
  const { recent } = folders;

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
    onSelect: () => folders.choose(each),
  }));
  const name = project?.name ?? (folder && fileNameOf(folder));
  return (
    <QuietMenu
      label={t('home.workplace')}
      value={name ?? t('home.noWorkplace')}
      icon={project ? iconOfProject(project) : name ? Folder : FolderPlus}
      entries={[
        ...(projects.length > 0 ? [{ heading: t('home.projects') }] : []),
        ...projectEntries,
        ...(recent.length > 0 ? [{ heading: t('home.recentFolders') }] : []),
        ...folderEntries,
        ...(projects.length + recent.length > 0 ? (['separator'] as const) : []),
        { icon: FolderPlus, label: t('home.chooseFolder'), onSelect: folders.browse },
        ...(name
          ? [{ icon: FolderX, label: t('home.withoutFolder'), onSelect: () => onChange({}) }]
          : []),
      ]}
    />
  );
}

/** Selects the project to which a task in the background belongs. It does not see the project's folder. */
export function ProjectMenu({
  projects,
  workplace,
  onChange,
}: Omit<WorkplaceMenuProps, 'folders'>) {
  const project = projects.find(({ id }) => id === workplace.localProjectId);
  if (projects.length === 0) return null;
  const choose = (localProjectId?: string): void =>
    onChange({ isInBackground: true, ...(localProjectId && { localProjectId }) });
  return (
    <QuietMenu
      label={t('home.project')}
      value={project?.name ?? t('sidebar.noProject')}
      icon={project ? iconOfProject(project) : FolderX}
      entries={[
        ...projects.map((each): MenuEntry => ({
          icon: iconOfProject(each),
          label: each.name,
          isChecked: each === project,
          onSelect: () => choose(each.id),
        })),
        'separator',
        { icon: FolderX, label: t('sidebar.noProject'), onSelect: () => choose() },
      ]}
    />
  );
}

/** Returns enough of a folder's path to distinguish it from others with the same name. */
function placeOf(folder: string): string {
  return folder.split(/[/\\]/).slice(-3, -1).join('/');
}
