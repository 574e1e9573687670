import { useMutation } from '@tanstack/react-query';
import { ChevronDown, MessageSquare, PanelRight, PanelRightClose, SquarePen } from 'lucide-react';
import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react';
import { attachToOpenComposer } from '#renderer/platform/composer/incoming-files.ts';
import { useFileDrop } from '#renderer/platform/composer/use-file-drop.ts';
import { LocalConversationView } from '#renderer/platform/conversation/conversation/conversation-view.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { SplitHandle } from '#renderer/platform/design/split.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useAppName } from '#renderer/platform/locale/use-app-name.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { HiddenQuestion, PanelCompanions } from '#renderer/platform/tasks/panel-layout.tsx';
import { useAppTasks } from '#renderer/platform/tasks/use-app-tasks.ts';
import { nameOf } from '#renderer/platform/tasks/use-sidebar-actions.ts';
import { useTask } from '#renderer/platform/tasks/use-task.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { Panel } from '#renderer/platform/workbench/panel/panel.tsx';
import { usePanelLayout, useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { AppCatalogSnapshot, InstalledAppEntry } from '#shared/apps/views.ts';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';
import { AppView } from './app-view.tsx';
import {
  createHost,
  defaultShare,
  minPaneWidth,
  paneShortcut,
  usePane,
} from './conversation-pane.ts';
import { ViewPreparation, ViewProblem } from './view-problem.tsx';

type AppPageView = MainView<'nkapp'>;

/** Shows an application with a conversation with its agent. */
export default function AppPage({ view }: { view: AppPageView }) {
  const { appId } = view;
  const [catalog, setCatalog] = useState<AppCatalogSnapshot<InstalledAppEntry>>();
  useSubscription(useRpc().nkapp.installedDeskComponents, undefined, { onData: setCatalog });
  const appName = useAppName();
  const app = catalog?.entries.find((entry) => entry.appId === appId);
  const viewId = view.viewId ?? app?.sidebarViewIds[0] ?? app?.views[0]?.viewId;
  const isPending = !catalog || catalog.status === 'pending';
  if (isPending || !app?.enabled || !app.available || viewId === undefined) {
    return (
      <>
        <MainHeader title={app && appName(app)} />
        <div className="relative flex-1">
          {isPending ? (
            <ViewPreparation />
          ) : (
            <ViewProblem appId={appId} hasStopped={false} failure={undefined} onRetry={undefined} />
          )}
        </div>
      </>
    );
  }
  return <OpenApp key={`${appId}/${viewId}`} view={view} viewId={viewId} name={appName(app)} />;
}

/** Returns a conversation with the application's agent. One is started if the view names none. */
function useAgentTask(view: AppPageView) {
  const { appId, chatId } = view;
  const { chats } = useRpc();
  const task = useTask(chatId);
  const { data } = task;
  const chat = data?.appId === appId && !data.deletedAt ? data : undefined;
  const start = useMutation({
    meta: { showsFailure: true },
    mutationFn: (_from: AppPageView) =>
      chats.startAgentTask.mutate({ appId, requestId: crypto.randomUUID() }),
    onSuccess(started, from) {
      // The user may have gone elsewhere, or chosen another conversation.
      const isCurrent = (): boolean => mainNavigation.getCurrent() === from;
      mainNavigation.navigate({ ...from, chatId: started.chatId }, { replace: true, isCurrent });
    },
  });
  const isMissing = chatId === undefined || (task.isSuccess && !chat);
  const startInEffect = useEffectEvent(() => {
    if (!start.isPending) start.mutate(view);
  });
  useEffect(() => {
    if (isMissing) startInEffect();
  }, [isMissing]);
  return {
    chat,
    isLoading: task.isPlaceholderData,
    error: start.error ?? (chat ? null : task.error),
    isStarting: start.isPending,
    start: () => start.mutate(view),
  };
}

interface OpenAppProps {
  view: AppPageView;
  viewId: string;
  name: string;
}

function OpenApp({ view, viewId, name }: OpenAppProps) {
  const { appId } = view;
  const pane = usePane(appId);
  const { isOpen, isCovered, width, setOpen } = pane;
  const agentTask = useAgentTask(view);
  const { chat, error } = agentTask;
  const [subChat] = chat?.subChats ?? [];
  const tasks = useAppTasks().find((group) => group.appId === appId)?.tasks ?? [];
  const task = tasks.find(({ id }) => id === chat?.id);
  const mark = isOpen || !task ? undefined : markOf(task);
  /** What the user has opened from the conversation takes the application's place. */
  const isReplaced = usePanelLayout(chat?.id ?? '').isOpen;
  return (
    <>
      <MainHeader title={name}>
        <PaneToggle isOpen={isOpen} mark={mark} onToggle={() => setOpen(!isOpen)} />
      </MainHeader>
      <div ref={pane.area} className="relative flex min-h-0 flex-1 border-t border-line">
        <div inert={isCovered} className="relative flex min-w-0 flex-1 flex-col">
          {mark === 'waiting' && <HiddenQuestion onShow={() => setOpen(true)} />}
          {/* The view begins beside its conversation, because it would have to load again for it. */}
          {(subChat ?? error) && (
            <AppView
              place={`page:${appId}/${viewId}`}
              opening={{ appId, viewId }}
              title={name}
              conversation={chat && subChat && { chatId: chat.id, subChatId: subChat.id }}
              isActive={!isCovered && !isReplaced}
              isConversationVisible={isOpen}
              host={createHost({ appId, viewId }, pane)}
            />
          )}
          {chat && subChat && (
            <TaskPanel key={chat.id} chat={chat} subChatId={subChat.id} isOpen={isReplaced} />
          )}
        </div>
        {!isOpen && (
          <FileDrop onDrop={(files) => pane.withPane(() => attachToOpenComposer(files))} />
        )}
        {isOpen && !isCovered && (
          <SplitHandle
            label={t('nkapps.agentDock')}
            side="right"
            size={width}
            min={minPaneWidth}
            max={pane.maxWidth}
            defaultSize={defaultShare * pane.total}
            onResize={(size) => pane.setShare(size / pane.total)}
          />
        )}
        {isOpen && (
          <ConversationPane
            view={view}
            task={agentTask}
            tasks={tasks}
            width={isCovered ? undefined : width}
          />
        )}
      </div>
    </>
  );
}

interface PaneToggleProps {
  isOpen: boolean;
  mark: keyof typeof markColors | undefined;
  onToggle: () => void;
}

function PaneToggle({ isOpen, mark, onToggle }: PaneToggleProps) {
  return (
    <IconButton
      icon={isOpen ? PanelRightClose : PanelRight}
      label={t(isOpen ? 'nkapps.agentDock.hideConversation' : 'nkapps.agentDock.viewConversation')}
      aria-expanded={isOpen}
      aria-description={mark && t(`sidebar.${mark}`)}
      shortcut={paneShortcut}
      className={classNames(
        mark && 'relative after:absolute after:top-1 after:right-1 after:size-2 after:rounded-full',
        mark && markColors[mark],
      )}
      onClick={onToggle}
    />
  );
}

interface ConversationPaneProps {
  view: AppPageView;
  task: ReturnType<typeof useAgentTask>;
  tasks: readonly SidebarTask[];
  /** Undefined if the pane covers the application. */
  width: number | undefined;
}

/** Shows the conversation with the application's agent. */
function ConversationPane({ view, task, tasks, width }: ConversationPaneProps) {
  const { chat, isLoading, error, isStarting, start } = task;
  const [subChat] = chat?.subChats ?? [];
  const isCovering = width === undefined;
  return (
    <section
      aria-label={t('nkapps.agentDock')}
      inert={isLoading}
      className={`@container/task isolate flex flex-col bg-canvas ${isCovering ? 'absolute inset-0' : 'shrink-0'}`}
      style={isCovering ? undefined : { width }}
    >
      <ConversationMenu {...{ view, tasks, chat, isStarting }} onStart={start} />
      <ErrorBoundary subject={chat}>
        {chat && subChat ? (
          <LocalConversationView key={subChat.id} chat={chat} subChat={subChat} />
        ) : (
          <div className="flex flex-1 animate-late items-center justify-center">
            {error ? <ErrorState error={error} onRetry={start} /> : <Spinner />}
          </div>
        )}
      </ErrorBoundary>
    </section>
  );
}

/** Takes files that are dropped while the message box is hidden. */
function FileDrop({ onDrop }: { onDrop: (files: File[]) => void }) {
  const isHovering = useFileDrop(onDrop);
  if (!isHovering) return null;
  return (
    <div className="pointer-events-none absolute inset-0 z-10 border-2 border-accent bg-accent-soft/40" />
  );
}

const markColors = {
  working: 'after:bg-faint',
  waiting: 'after:bg-warning',
  failed: 'after:bg-danger',
  unread: 'after:bg-accent',
};

/** Returns what the user should know of a conversation that they do not see. */
function markOf({ state, isUnread }: SidebarTask): keyof typeof markColors | undefined {
  if (state !== 'idle') return state;
  return isUnread ? 'unread' : undefined;
}

interface ConversationMenuProps {
  view: AppPageView;
  tasks: readonly SidebarTask[];
  chat: ChatRecord | undefined;
  isStarting: boolean;
  onStart: () => void;
}

/** Names the conversation, and lets the user choose another one or begin a new one. */
function ConversationMenu({ view, tasks, chat, isStarting, onStart }: ConversationMenuProps) {
  return (
    <div className="flex h-11 shrink-0 items-center gap-1 px-3">
      <Menu
        entries={tasks.map((task) => ({
          label: nameOf(task),
          isChecked: task.id === chat?.id,
          onSelect: () => mainNavigation.navigate({ ...view, chatId: task.id }),
        }))}
      >
        <Button kind="quiet" icon={MessageSquare} className="min-w-0 shrink! px-2">
          <span className="truncate">{nameOf({ name: chat?.name ?? null })}</span>
          <ChevronDown size={14} className="shrink-0 text-muted" aria-hidden />
        </Button>
      </Menu>
      <div className="flex-1" />
      <IconButton
        icon={SquarePen}
        label={t('nkapps.agentDock.new')}
        disabled={isStarting}
        onClick={onStart}
      />
    </div>
  );
}

interface TaskPanelProps {
  chat: ChatRecord;
  subChatId: string;
  isOpen: boolean;
}

/** Shows what the user opens from the conversation, such as a file, in place of the application. */
function TaskPanel({ chat, subChatId, isOpen }: TaskPanelProps) {
  const { uncover } = useTaskPanel(chat.id);
  // Whoever comes to this page wants to see the application.
  useLayoutEffect(() => uncover(false), [uncover]);
  return (
    <>
      {isOpen && (
        <div className="absolute inset-0 flex flex-col bg-canvas">
          <Panel chat={chat} subChatId={subChatId} canMaximize={false} />
        </div>
      )}
      <PanelCompanions chat={chat} subChatId={subChatId} />
    </>
  );
}
