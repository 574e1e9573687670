import { useMutation, useQuery } from '@tanstack/react-query';
import { FolderPlus, X } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import type { NewProject } from '#shared/sidebar/project-records.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';
import type { ProjectColor, ProjectIconName } from '#renderer/platform/projects/project-icon.tsx';
import { ProjectLook } from './project-look.tsx';

interface ProjectDialogProps {
  /** The project to edit. It is absent when creating one. */
  project?: SidebarProject;
  onCreated?: (projectId: string) => void;
  onClose: () => void;
}

const failures = {
  PROJECT_CHANGED: 'projects.changed',
  PROJECT_NOT_FOUND: 'projects.changed',
  ROOT_PATH_LIMIT_EXCEEDED: 'projects.tooManyFolders',
} as const;

export default function ProjectDialog({ project, onCreated, onClose }: ProjectDialogProps) {
  const [form, setForm] = useState<NewProject>(() => ({
    name: project?.name ?? '',
    icon: (project?.icon ?? 'folder') as ProjectIconName,
    iconColor: (project?.iconColor ?? 'gray') as ProjectColor,
    rootPaths: project?.rootPaths ?? [],
  }));
  const [isChecked, setIsChecked] = useState(false);
  const save = useSaveProject(project);
  const { name, rootPaths } = form;
  const change = (change: Partial<NewProject>): void => setForm({ ...form, ...change });
  const submit = (): void => {
    setIsChecked(true);
    if (!name.trim()) return;
    save.mutate(form, {
      onSuccess: ({ id }) => {
        onClose();
        if (onCreated) onCreated(id);
        else if (!project) mainNavigation.navigate({ type: 'new-chat', localProjectId: id });
      },
    });
  };
  return (
    <FormDialog
      title={t(project ? 'projects.change' : 'projects.new')}
      description={project ? undefined : t('projects.text')}
      action={t(project ? 'projects.save' : 'projects.create')}
      error={save.isError ? failureText(save.error, failures) : undefined}
      isBusy={save.isPending}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField
        label={t('projects.name')}
        maxLength={100}
        value={name}
        error={isChecked && !name.trim() ? t('projects.nameMissing') : undefined}
        onChange={({ target }) => change({ name: target.value })}
      />
      <ProjectFolders
        project={project}
        rootPaths={rootPaths}
        onChange={(next) =>
          // The name defaults to that of the first folder.
          change({ rootPaths: next, name: name || (next[0] ? fileNameOf(next[0]) : '') })
        }
      />
      <ProjectLook icon={form.icon} iconColor={form.iconColor} onChange={change} />
    </FormDialog>
  );
}

interface ProjectFoldersProps {
  project: SidebarProject | undefined;
  rootPaths: readonly string[];
  onChange: (rootPaths: string[]) => void;
}

function ProjectFolders({ project, rootPaths, onChange }: ProjectFoldersProps) {
  const { files, localProjects } = useRpc();
  const folders = useQuery({
    ...localProjects.getFolders.queryOptions({ id: project?.id ?? '' }),
    enabled: project !== undefined,
  });
  const missing = folders.data?.filter(({ isMissing }) => isMissing).map(({ path }) => path);
  const branches = new Map(folders.data?.map(({ path, branch }) => [path, branch]));
  const pick = useMutation({
    ...files.selectFilesAndFolders.mutationOptions(),
    onSuccess: ({ paths }) =>
      onChange([...new Set([...rootPaths, ...paths.map(({ path }) => path)])]),
  });
  const isFirst = rootPaths.length === 0;
  return (
    <fieldset className="flex flex-col items-start gap-2">
      <legend className="mb-1.5 font-medium">{t('projects.folder')}</legend>
      {project && folders.data?.some(({ branch }) => branch) && (
        <BranchWatch projectId={project.id} onChange={() => void folders.refetch()} />
      )}
      {rootPaths.map((path) => (
        <div key={path} className="w-full rounded-control bg-sunken py-1 pr-1 pl-2.5">
          <div className="flex items-center gap-2">
            <span className="min-w-0 flex-1 text-small break-all">{path}</span>
            <IconButton
              icon={X}
              size="small"
              label={t('projects.folder.remove', { name: fileNameOf(path) })}
              onClick={() => onChange(rootPaths.filter((other) => other !== path))}
            />
          </div>
          {branches.get(path) && (
            <p className="pb-1 text-small text-muted">
              {t('projects.folder.branch', { name: branches.get(path) ?? '' })}
            </p>
          )}
          {missing?.includes(path) && (
            <p className="pb-1 text-small text-danger">{t('projects.folder.missing')}</p>
          )}
        </div>
      ))}
      <Button
        icon={FolderPlus}
        isBusy={pick.isPending}
        onClick={() =>
          pick.mutate({ type: 'folders', title: t('projects.folder.choose'), multiSelect: true })
        }
      >
        {t(isFirst ? 'projects.folder.choose' : 'projects.folder.add')}
      </Button>
      {rootPaths.length !== 1 && (
        <p className="text-small text-muted">
          {t(isFirst ? 'projects.folder.none' : 'projects.folder.others')}
        </p>
      )}
    </fieldset>
  );
}

/** Calls `onChange` when another branch is checked out in one of the project's folders. */
function BranchWatch({ projectId, onChange }: { projectId: string; onChange: () => void }) {
  useSubscription(useRpc().localProjects.watchBranches, { id: projectId }, { onData: onChange });
  return null;
}

function useSaveProject(project: SidebarProject | undefined) {
  const { localProjects } = useRpc();
  return useMutation({
    meta: { showsFailure: true },
    mutationFn: async (form: NewProject) => {
      if (!project) return (await localProjects.create.mutate(form)).project;
      const { id, updatedAt: expectedUpdatedAt } = project;
      return localProjects.update.mutate({ ...form, id, expectedUpdatedAt });
    },
  });
}
