import { useMutation } from '@tanstack/react-query';
import { atom, useAtom, useStore } from 'jotai';
import { ChevronDown, MessageSquare, PanelRight, PanelRightClose, SquarePen } from 'lucide-react';
import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react';
import * as z from 'zod/mini';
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
import { usePageSession, useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useAppName } from '#renderer/platform/locale/use-app-name.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { ownStoredAtom } from '#renderer/platform/storage/page-storage.ts';
import {
  HiddenQuestion,
  PanelCompanions,
  useWidth,
} from '#renderer/platform/tasks/panel-layout.tsx';
import { useAppTasks } from '#renderer/platform/tasks/use-app-tasks.ts';
import { nameOf } from '#renderer/platform/tasks/use-sidebar-actions.ts';
import { useTask } from '#renderer/platform/tasks/use-task.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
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
import { ViewPreparation, ViewProblem } from './view-problem.tsx';

const minAppWidth = 380;
const minPaneWidth = 340;
const defaultShare = 0.4;
const shortcut = 'mod+j';

/** Says for each identity and application whether its conversation is shown, and how wide. */
const paneAtom = ownStoredAtom(
  'app-pane',
  z.object({ isOpen: z.boolean(), share: z.number().check(z.minimum(0), z.maximum(1)) }),
  { isOpen: true, share: defaultShare },
);

/** True while the conversation covers the application in a narrow window, which begins with the application. */
const isCoveringAtom = atom(false);
/** What to do once the conversation is there. A view outlives the page, and so has to leave it here. */
const afterOpeningAtom = atom<{ readonly run: (availableWidth: number) => void }>();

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
  const { identityKey } = usePageSession().scope;
  const store = useStore();
  const stored = paneAtom(`${identityKey}:${appId}`);
  const [pane, setPane] = useAtom(stored);
  const { chat, isLoading, error, isStarting, start } = useAgentTask(view);
  const [subChat] = chat?.subChats ?? [];
  const [area, total] = useWidth();
  const [isCovering, setCovering] = useAtom(isCoveringAtom);
  const [afterOpening, setAfterOpening] = useAtom(afterOpeningAtom);
  useEffect(() => () => setCovering(false), [setCovering]);
  const fitsBeside = total >= minAppWidth + minPaneWidth;
  const isOpen = fitsBeside ? pane.isOpen : isCovering;
  const setOpen = (next: boolean): void => {
    store.set(stored, { ...store.get(stored), isOpen: next });
    setCovering(next);
  };
  const withPane = (run: (availableWidth: number) => void): void => {
    setAfterOpening({ run });
    setOpen(true);
  };
  useEffect(() => {
    if (!isOpen || !afterOpening) return;
    setAfterOpening(undefined);
    afterOpening.run(total);
  }, [isOpen, afterOpening, setAfterOpening, total]);
  const toggle = useEffectEvent(() => setOpen(!isOpen));
  useEffect(
    () =>
      commandRegistry.register(RENDERER_COMMANDS.PANEL_TOGGLE, () => toggle(), {
        title: 'panel.toggle',
        shortcut,
      }),
    [],
  );
  const isCovered = isOpen && !fitsBeside;
  const tasks = useAppTasks().find((group) => group.appId === appId)?.tasks ?? [];
  const task = tasks.find(({ id }) => id === chat?.id);
  const mark = isOpen || !task ? undefined : markOf(task);
  /** What the user has opened from the conversation takes the application's place. */
  const isReplaced = usePanelLayout(chat?.id ?? '').isOpen;
  const maxWidth = total - minAppWidth;
  const width = Math.round(Math.max(minPaneWidth, Math.min(maxWidth, pane.share * total)));
  return (
    <>
      <MainHeader title={name}>
        <IconButton
          icon={isOpen ? PanelRightClose : PanelRight}
          label={t(
            isOpen ? 'nkapps.agentDock.hideConversation' : 'nkapps.agentDock.viewConversation',
          )}
          aria-expanded={isOpen}
          aria-description={mark && t(`sidebar.${mark}`)}
          shortcut={shortcut}
          className={classNames(
            mark &&
              'relative after:absolute after:top-1 after:right-1 after:size-2 after:rounded-full',
            mark && markColors[mark],
          )}
          onClick={() => setOpen(!isOpen)}
        />
      </MainHeader>
      <div ref={area} className="relative flex min-h-0 flex-1 border-t border-line">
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
              host={{
                bindTitle: () => ({ publish() {}, dispose() {} }),
                reveal() {
                  const shown = mainNavigation.getCurrent();
                  if (shown.type === 'nkapp' && shown.appId === appId) return;
                  mainNavigation.navigate({ type: 'nkapp', appId, viewId });
                },
                showComposer() {
                  withPane(() => {
                    commandRegistry.execute(RENDERER_COMMANDS.COMPOSER_SHOW).catch(() => {});
                  });
                },
                openTask({ chatId, kind }) {
                  // The user's own agent answers there, and its place is not beside the application.
                  if (kind === 'desk') {
                    mainNavigation.navigate({ type: 'chat', chatId });
                    return;
                  }
                  setOpen(true);
                  mainNavigation.navigate({ type: 'nkapp', appId, viewId, chatId });
                },
                startConversation() {
                  setOpen(true);
                  mainNavigation.navigate({ type: 'nkapp', appId, viewId });
                },
                resizeConversation(size) {
                  withPane((available) => {
                    store.set(stored, {
                      ...store.get(stored),
                      share: Math.min(1, size / available),
                    });
                  });
                },
              }}
            />
          )}
          {chat && subChat && (
            <TaskPanel key={chat.id} chat={chat} subChatId={subChat.id} isOpen={isReplaced} />
          )}
        </div>
        {!isOpen && <FileDrop onDrop={(files) => withPane(() => attachToOpenComposer(files))} />}
        {isOpen && fitsBeside && (
          <SplitHandle
            label={t('nkapps.agentDock')}
            side="right"
            size={width}
            min={minPaneWidth}
            max={maxWidth}
            defaultSize={defaultShare * total}
            onResize={(size) => setPane({ ...pane, share: size / total })}
          />
        )}
        {isOpen && (
          <section
            aria-label={t('nkapps.agentDock')}
            inert={isLoading}
            className={`@container/task isolate flex flex-col bg-canvas ${isCovered ? 'absolute inset-0' : 'shrink-0'}`}
            style={isCovered ? undefined : { width }}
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
        )}
      </div>
    </>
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
        <Button kind="quiet" icon={MessageSquare} className="min-w-0 px-2">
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
