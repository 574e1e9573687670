import { useMutation, useQueryClient } from '@tanstack/react-query';
import { Archive, FolderInput, Pencil, Pin, PinOff, Trash2 } from 'lucide-react';
import { sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudSidebarAction } from '#shared/cloud-tasks/directory.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';
import { confirm } from '../design/confirm.tsx';
import type { MenuEntry } from '../design/menu.tsx';
import { toast } from '../design/toast.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { nameOf } from '../tasks/use-sidebar-actions.ts';
import { useSidebarStore } from '../tasks/use-sidebar.ts';
import { mainNavigation } from '../workbench/main-navigation.ts';
import type { BackgroundTask } from './background-task.ts';
import { useComputerTaskStore } from './computer-tasks.ts';
import type { RemoteProject } from './remote-project.ts';
import { useCloudTaskStore } from './use-cloud-tasks.ts';

type WithoutScope<Action> = Action extends unknown ? Omit<Action, 'scope'> : never;

type Runner = (work: () => Promise<void>) => void;
type Action = WithoutScope<CloudSidebarAction>;

/** Returns a function that changes a task through the service, and reads the list again. */
function useExecute() {
  const { cloudTasks } = useRpc();
  const queryClient = useQueryClient();
  const store = useCloudTaskStore();
  return async (action: Action): Promise<void> => {
    const { ready, scope } = store.getCapabilities() ?? {};
    if (!ready || !scope) throw new Error('IDENTITY_NOT_READY');
    const { delivery } = await cloudTasks.sidebarAction.mutate({ ...action, scope });
    // The user has signed out meanwhile.
    if (!sameCloudScope(store.getCapabilities()?.scope, scope)) return;
    if (delivery === 'rejected') throw new Error(delivery);
    // A task that is not in the list was read on its own.
    await Promise.all([
      store.refresh(),
      queryClient.invalidateQueries(cloudTasks.task.queryFilter()),
    ]);
    // The list shows whether it has worked, but nothing that depends on it may follow.
    if (delivery === 'unknown') throw new Error('NETWORK_UNAVAILABLE');
  };
}

/** Returns the actions that delete tasks, after the user has agreed. */
function useDeletion(run: Runner, execute: (action: Action) => Promise<void>) {
  const store = useCloudTaskStore();
  const remove = async (
    question: { title: string },
    tasks: readonly string[],
    action: Action,
  ): Promise<void> => {
    const isAgreed = await confirm({
      ...question,
      text: t('backgroundTasks.delete.text'),
      action: t('backgroundTasks.delete'),
      isDangerous: true,
    });
    if (!isAgreed) return;
    await execute(action);
    leave(tasks);
  };
  return {
    delete: (task: BackgroundTask) =>
      run(() => {
        const { id: taskId } = task.item.ref;
        const title = t('backgroundTasks.delete.title', { name: nameOf(task) });
        return remove({ title }, [taskId], { kind: 'delete-session', taskId });
      }),
    /** Deletes all runs of the schedule that has started the task. */
    deleteGroup: (task: BackgroundTask) =>
      run(async () => {
        const { schedulerTaskId } = task.item;
        if (!schedulerTaskId) return;
        const runs = store.getList()?.tasks ?? [];
        const ids = runs.filter((each) => each.schedulerTaskId === schedulerTaskId);
        const title = t('backgroundTasks.deleteGroup.title', { name: nameOf(task) });
        const action = { kind: 'delete-group' as const, schedulerTaskId };
        await remove(
          { title },
          ids.map(({ ref }) => ref.id),
          action,
        );
      }),
  };
}

/** Returns the actions on the projects of the user's other computers. */
function useRemoteProjectActions(run: Runner) {
  const computerTasks = useComputerTaskStore();
  return {
    renameProject: (project: RemoteProject, name: string) =>
      run(() => computerTasks.change(project, { kind: 'update-project', name })),
    archiveTasksOf: (project: RemoteProject) =>
      run(async () => {
        const title = t('projects.archiveTasks');
        const action = t('sidebar.archive');
        if (await confirm({ title, text: project.name, action }))
          await computerTasks.change(project, { kind: 'archive-project-sessions' });
      }),
    deleteProject: (project: RemoteProject) =>
      run(async () => {
        const isAgreed = await confirm({
          title: t('projects.delete.title', project),
          text: t('projects.delete.text'),
          action: t('projects.delete'),
          isDangerous: true,
        });
        if (isAgreed) await computerTasks.change(project, { kind: 'delete-project' });
      }),
  };
}

/** Returns the actions on tasks in the background. Failures are shown as toasts. */
export function useCloudSidebarActions() {
  const execute = useExecute();
  const computerTasks = useComputerTaskStore();
  const sidebar = useSidebarStore();
  const { mutate: run } = useMutation({
    meta: { showsFailure: true },
    mutationFn: (work: () => Promise<void>) => work(),
    onError: async (error) => {
      const { showCloudError } = await import('./cloud-errors.ts');
      showCloudError(error);
    },
  });

  const changeRemote = (
    { ref, computer }: CloudTaskItem,
    change: Parameters<typeof computerTasks.change>[1],
  ): Promise<void> => computerTasks.change({ id: ref.id, computer: computer! }, change);

  return {
    setPinned: ({ item }: BackgroundTask, isPinned: boolean) =>
      run(() =>
        item.computer
          ? changeRemote(item, { kind: 'pin-session', pinned: isPinned })
          : execute({ kind: 'pin', taskId: item.ref.id, isPinned }),
      ),
    rename: ({ item }: BackgroundTask, title: string) =>
      run(() =>
        item.computer
          ? changeRemote(item, { kind: 'rename-session', name: title })
          : execute({ kind: 'rename', taskId: item.ref.id, title }),
      ),
    chooseModel: (taskId: string, modeId: string) =>
      run(() => execute({ kind: 'choose-model', taskId, modeId })),
    /** Archives a task on another computer, which can bring it back. */
    archive: (task: BackgroundTask) =>
      run(async () => {
        await changeRemote(task.item, { kind: 'archive-session' });
        toast(t('sidebar.archived', { name: nameOf(task) }));
        leave([task.item.ref.id]);
      }),
    /** Returns the projects to which the task can be moved: those of its computer. */
    listProjectsBeside: ({ item }: BackgroundTask): readonly SidebarProject[] =>
      item.computer
        ? computerTasks
            .get()
            .projects.filter(({ computer }) => computer.deviceId === item.computer?.deviceId)
        : (sidebar.getContent()?.projects ?? []),
    moveToProject: ({ item }: BackgroundTask, projectId: string | null) =>
      run(async () => {
        const { projectId: expectedProjectId } = item;
        if (projectId === (expectedProjectId ?? null)) return;
        if (!item.computer) return execute({ kind: 'move', taskId: item.ref.id, projectId });
        const from = projectId === null ? { expectedProjectId } : {};
        await changeRemote(item, { kind: 'move-session', projectId, ...from });
      }),
    ...useRemoteProjectActions(run),
    ...useDeletion(run, execute),
  };
}

/** Opens a new task if one of these is shown. */
function leave(tasks: readonly string[]): void {
  const view = mainNavigation.getCurrent();
  const isShown = view.type === 'background-task' && tasks.includes(view.taskId);
  if (isShown) mainNavigation.navigate({ type: 'new-chat' });
}

export type CloudSidebarActions = ReturnType<typeof useCloudSidebarActions>;

/** Returns the menu of a task in the background. */
export function backgroundTaskMenu(
  task: BackgroundTask,
  actions: CloudSidebarActions,
  rename: () => void,
): MenuEntry[] {
  const { isPinned, computer } = task.item;
  const entries: MenuEntry[] = [
    { icon: Pencil, label: t('sidebar.rename'), shortcut: 'F2', onSelect: rename },
    {
      icon: isPinned ? PinOff : Pin,
      label: t(isPinned ? 'sidebar.unpin' : 'sidebar.pin'),
      onSelect: () => actions.setPinned(task, !isPinned),
    },
  ];
  const projects = actions.listProjectsBeside(task);
  const toEntry = (id: string | null, label: string): MenuEntry => ({
    label,
    isChecked: id === task.localProjectId,
    onSelect: () => actions.moveToProject(task, id),
  });
  if (projects.length > 0) {
    entries.push({
      icon: FolderInput,
      label: t('sidebar.moveTo'),
      entries: [
        ...projects.map(({ id, name }) => toEntry(id, name)),
        'separator',
        toEntry(null, t('sidebar.noProject')),
      ],
    });
  }
  if (computer) {
    // A task is deleted where it is.
    const archive = () => actions.archive(task);
    return [...entries, { icon: Archive, label: t('sidebar.archive'), onSelect: archive }];
  }
  return [
    ...entries,
    {
      icon: Trash2,
      label: t('backgroundTasks.delete'),
      shortcut: 'delete',
      onSelect: () => actions.delete(task),
    },
  ];
}
