import { useMutation } from '@tanstack/react-query';
import { confirm } from '../design/confirm.tsx';
import type { FailureTexts } from '../design/failure-text.ts';
import { showErrorToast, toast } from '../design/toast.tsx';
import { useRpc } from '../identity/page-context.ts';
import { usePageTracking } from '../identity/use-page-tracking.ts';
import { t } from '../locale/t.ts';
import { mainNavigation } from '../workbench/main-navigation.ts';
import { taskOf } from '../workbench/navigation.ts';
import type {
  SidebarLayout,
  SidebarProject,
  SidebarTask,
} from '#shared/sidebar/sidebar-records.ts';
import type { EntryMove, ProjectMove, TaskMove } from '#shared/sidebar/sidebar-requests.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import { useSidebarStore } from './use-sidebar.ts';

export type Move =
  | ({ type: 'task' } & Omit<TaskMove, 'expectedRevision'>)
  | ({ type: 'project' } & Omit<ProjectMove, 'expectedRevision'>)
  | ({ type: 'entry' } & Omit<EntryMove, 'expectedRevision'>);

export interface Drop {
  move: Move;
  /** The section to switch to manual order, because the drop names a position in it. */
  orderedSection?: keyof SidebarLayout['sort'];
}

const failures: FailureTexts = {
  SIDEBAR_LAYOUT_CHANGED: 'sidebar.layoutChanged',
  SIDEBAR_LAYOUT_NEWER: 'sidebar.layoutNewer',
  PROJECT_CHANGED: 'sidebar.layoutChanged',
  PROJECT_NOT_FOUND: 'sidebar.layoutChanged',
  CHAT_NOT_FOUND: 'sidebar.taskGone',
  MAIN_SESSION_NOT_STOPPED: 'sidebar.notStopped',
};

/** Returns a function that runs an action and shows its failure as a toast. Actions of one scope run one after another. */
function useRunner(scope?: { id: string }) {
  const { mutate } = useMutation({
    scope,
    meta: { showsFailure: true },
    mutationFn: (work: () => Promise<unknown>) => work(),
    onError: (error) => showErrorToast(error, failures),
  });
  return mutate;
}

/** Returns the actions that arrange the sidebar. */
function useLayoutActions() {
  const { chats } = useRpc();
  const store = useSidebarStore();
  // Each change of the layout names the revision that the one before it has made, so they run one after another.
  const arrange = useRunner({ id: 'sidebar-layout' });

  const setSort = async (change: Partial<SidebarLayout['sort']>): Promise<void> => {
    const { sort, revision: expectedRevision } = store.getContent()!.layout;
    const preferences = { ...sort, ...change };
    store.apply({ layout: await chats.setSidebarSort.mutate({ preferences, expectedRevision }) });
  };
  /** A task in a group, such as a scheduled run, moves with its group. */
  const orderIdOf = (taskId: string): string =>
    store.getContent()!.tasks.get(taskId)?.group?.id ?? taskId;
  const move = async (wanted: Move): Promise<void> => {
    const request = { ...wanted, expectedRevision: store.getContent()!.layout.revision };
    const send = (): Promise<SidebarLayout> => {
      if (request.type === 'entry') return chats.moveEntry.mutate(request);
      if (request.type === 'project') return chats.moveProject.mutate(request);
      return chats.moveTask.mutate({ ...request, taskId: orderIdOf(request.taskId) });
    };
    store.apply({ layout: await send() });
  };

  return {
    setSort: (change: Partial<SidebarLayout['sort']>) => arrange(() => setSort(change)),
    move: (wanted: Move) => arrange(() => move(wanted)),
    drop: ({ move: wanted, orderedSection }: Drop) =>
      arrange(async () => {
        const { sort } = store.getContent()!.layout;
        if (orderedSection && sort[orderedSection] !== 'manual') {
          await setSort({ [orderedSection]: 'manual' });
        }
        await move(wanted);
      }),
  };
}

/** Returns the actions that archive a task or put it into the trash, and offer to undo that. */
function usePutAway() {
  const { chats, localModelSessions } = useRpc();
  const run = useRunner();
  /** The model of this computer serves one task at a time, so nobody else can use it while these conversations hold it. */
  const tellOfHeldModel = (subChatIds: readonly string[]): void => {
    const release = () =>
      Promise.all(subChatIds.map((subChatId) => localModelSessions.end.mutate({ subChatId })));
    toast.warning(t('localModel.session.notReleased'), {
      action: { label: t('localModel.session.retry'), onClick: () => run(release) },
    });
  };
  const putAway = async (
    task: SidebarTask,
    text: string,
    {
      go,
      comeBack,
    }: {
      go: (selection: { ids: string[] }) => Promise<{ localModelEndPending: string[] }>;
      comeBack: (selection: { ids: string[] }) => Promise<unknown>;
    },
  ): Promise<void> => {
    const selection = { ids: [task.id] };
    const { localModelEndPending } = await go(selection);
    // The user may have gone elsewhere while the task was being stopped.
    const view = mainNavigation.getCurrent();
    const isShown = taskOf(view) === task.id;
    // An application stays, and gets another conversation.
    const next = view.type === 'nkapp' ? { ...view, chatId: undefined } : undefined;
    if (isShown) mainNavigation.navigate(next ?? { type: 'new-chat' });
    const undo = async (): Promise<void> => {
      await comeBack(selection);
      if (isShown) mainNavigation.navigate(view);
    };
    toast(text, { action: { label: t('sidebar.undo'), onClick: () => run(undo) } });
    if (localModelEndPending.length > 0) tellOfHeldModel(localModelEndPending);
  };

  return {
    archive: (task: SidebarTask) =>
      run(() =>
        putAway(task, t('sidebar.archived', { name: nameOf(task) }), {
          go: chats.archive.mutate,
          comeBack: chats.unarchive.mutate,
        }),
      ),
    moveToTrash: (task: SidebarTask) =>
      run(() =>
        putAway(task, t('sidebar.deleted', { name: nameOf(task) }), {
          go: chats.moveToTrash.mutate,
          comeBack: chats.restoreFromTrash.mutate,
        }),
      ),
  };
}

/** Returns the actions on the sidebar's tasks and projects. Failures are shown as toasts. */
export function useSidebarActions() {
  const { chats, cron, files, localProjects } = useRpc();
  const store = useSidebarStore();
  const track = usePageTracking();
  const run = useRunner();
  return {
    ...useLayoutActions(),
    ...usePutAway(),
    rename: (task: SidebarTask, name: string) =>
      run(async () => {
        // Update optimistically, or the old name would flash. Conversations of chat platforms are in a list of their own.
        const isListed = store.getContent()?.tasks.has(task.id);
        if (isListed) store.apply({ tasks: [{ ...task, name }] });
        try {
          const chat = await chats.get.query({ id: task.id });
          const subChatId = chat?.subChats[0]?.id ?? '';
          await chats.rename.mutate({ subChatId, name });
        } catch (error) {
          // Meanwhile the task may have been deleted, or its state may have changed.
          const now = store.getContent()?.tasks.get(task.id);
          if (now) store.apply({ tasks: [{ ...now, name: task.name }] });
          throw error;
        }
      }),
    export: ({ id }: SidebarTask, extension: 'md' | 'txt') =>
      run(async () => {
        const path = await files.exportChat.mutate({ chatId: id, extension });
        if (path) toast(t('fileActions.saved', { path }));
      }),
    startAgentTask: (appId: string) =>
      run(async () => {
        const request = { appId, requestId: crypto.randomUUID() };
        const { chatId } = await chats.startAgentTask.mutate(request);
        mainNavigation.navigate({ type: 'chat', chatId });
      }),
    unbindImChat: (id: string) =>
      run(async () => {
        await chats.unbindImChat.mutate({ id });
        toast(t('channels.binding.removed'));
      }),
    archiveTasksOf: ({ id, name }: SidebarProject) =>
      run(async () => {
        const { activeTaskCount: count } = await localProjects.getArchiveImpact.query({ id });
        const title = t('projects.archiveTasks.title', { count, name });
        const isAgreed = await confirm({ title, action: t('sidebar.archive') });
        if (isAgreed) await localProjects.archiveTasks.mutate({ id });
      }),
    archiveRunsOf: (taskId: string) =>
      run(async () => {
        track({ event_type: CRON_EVENTS.GROUP_ARCHIVE_ALL, task_id: taskId });
        await cron.archiveExecutions.mutate({ taskId, runningPolicy: 'finished-only' });
      }),
    deleteProject: ({ id, name }: SidebarProject) =>
      run(async () => {
        const isAgreed = await confirm({
          title: t('projects.delete.title', { name }),
          text: t('projects.delete.text'),
          action: t('projects.delete'),
          isDangerous: true,
        });
        if (isAgreed) await localProjects.delete.mutate({ id });
      }),
  };
}

export type SidebarActions = ReturnType<typeof useSidebarActions>;

/** Returns a task's name, or a placeholder until its title is generated. */
export function nameOf({ name }: Pick<SidebarTask, 'name'>): string {
  return name ?? t('sidebar.untitled');
}
