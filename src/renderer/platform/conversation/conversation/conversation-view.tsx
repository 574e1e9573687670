import { disposeAll } from '#shared/async/disposable.ts';
import { useMutation } from '@tanstack/react-query';
import { useCallback, useEffect, useMemo, useRef, type KeyboardEvent, type ReactNode } from 'react';
import { DraftAnnotations } from '#renderer/platform/composer/draft-annotations.tsx';
import { useOpenAnnotation } from '#renderer/platform/conversation/use-open-annotation.ts';
import { Composer } from '#renderer/platform/composer/composer.tsx';
import { draftInTask } from '#renderer/platform/composer/draft.ts';
import { PermissionMenu } from '#renderer/platform/composer/permission-menu.tsx';
import { useWindowLayout } from '#renderer/platform/workbench/window-layout.ts';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { FileLinksContext } from '#renderer/platform/design/markdown/file-links.tsx';
import type { VirtualListHandle } from '#renderer/platform/design/virtual-list.tsx';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { ComposerConversationContext } from '#renderer/platform/skills/use-skill-items.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import { useUncoverConversation } from '#renderer/platform/workbench/panel/uncover-conversation.ts';
import { Slot } from '#renderer/platform/workbench/slot.tsx';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { resolveFrom } from '#shared/files/file-name.ts';
import { pathInTask } from '../files/task-paths.ts';
import { InteractionPanel } from '../interactions/interaction-panel.tsx';
import { QueueList } from '../queue/queue-list.tsx';
import { StoppedFirstTurn } from '../queue/stopped-first-turn.tsx';
import { FollowUpMenu } from '../queue/follow-up-menu.tsx';
import { useSeenResults } from './use-seen-results.ts';
import { useReplyOrSend } from '../interactions/typed-reply.ts';
import { useFolderEntry } from './use-folder-entry.ts';
import { Announcer } from './announcer.tsx';
import { ChatModelMenu } from './chat-model-menu.tsx';
import { ContextMeter } from './context-meter.tsx';
import { PinnedPlan } from './pinned-plan.tsx';
import { LocalSuggestion, SourceSuggestion } from './prompt-suggestion.tsx';
import { QuoteButton } from './quote-button.tsx';
import { SearchableMessageList } from './searchable-message-list.tsx';
import type { ConversationSource } from './conversation-source.ts';
import { useLocalSource } from './local-source.ts';
import type { SearchTarget } from './use-search-match.ts';
import { useShortcut } from './use-shortcut.ts';
import {
  ConversationContext,
  type ConversationPieces,
  type ShownChat,
  type ShownSubChat,
  type TypedReply,
  useConversationContext,
  useConversationState,
  useOpenConversation,
} from './use-conversation.ts';

interface ConversationViewProps extends SearchTarget {
  /** Must stay the same object while the same conversation is shown. */
  source: ConversationSource;
  chat: ShownChat;
  subChat: ShownSubChat;
  /** Must stay the same object, too. */
  pieces?: ConversationPieces;
  /** False while the user writes to other people, which answers no question of the agent. */
  isForAgent?: boolean;
  /** Selects the model between two turns. A local conversation has a menu of its own. */
  modelMenu?: ReactNode;
}

/** Shows one conversation: its messages, the open interaction, the queue and the composer. */
export function ConversationView(props: ConversationViewProps) {
  const { source, chat, subChat, pieces, isForAgent = true, modelMenu, messageId, match } = props;
  const conversation = useOpenConversation(source);
  const messages = useRef<VirtualListHandle>(null);
  const composer = useRef<HTMLTextAreaElement>(null);
  const typedReply = useRef<TypedReply>(null);
  const panel = useTaskPanel(chat.id);
  const showFile = useCallback(
    (path: string, name?: string) =>
      panel.openFile(chat.worktreePath ? resolveFrom(chat.worktreePath, path) : path, { name }),
    [panel, chat.worktreePath],
  );
  const place = useMemo(
    () => ({
      pieces,
      isForAgent,
      chat,
      subChat,
      source,
      conversation,
      draftName: draftInTask(chat.id, subChat.id, source.isLocal ?? false),
      messages,
      composer,
      typedReply,
      showFile,
    }),
    [pieces, isForAgent, chat, subChat, source, conversation, showFile],
  );
  const ownPlace = useMemo(
    () => ({ chatId: chat.id, subChatId: subChat.id }),
    [chat.id, subChat.id],
  );
  const fileLinks = useMemo(
    () => ({
      shortPath: (path: string) => pathInTask(path, chat),
      show: (path: string) => showFile(path),
      pictureOf: (path: string) => ({
        subChatId: subChat.id,
        path: resolveFrom(chat.worktreePath ?? '', path),
      }),
    }),
    [chat, subChat.id, showFile],
  );
  return (
    <ConversationContext value={place}>
      <FileLinksContext value={source.isLocal ? fileLinks : undefined}>
        {source.isLocal && <SeenResults />}
        <SearchableMessageList messageId={messageId} match={match} />
        {(source.isLocal || source.hasAnnotations) && <QuoteButton />}
        <Announcer />
        {/* The card follows the last step directly, even when the conversation is short. */}
        <Column className="flex min-h-0 flex-col">
          {source.interactions && <InteractionPanel />}
        </Column>
        <Column className="mt-auto shrink-0 pt-1 pb-4 max-sm:pb-3">
          <PinnedPlan />
          {source.isLocal && <StoppedFirstTurn />}
          {source.queue && <QueueList />}
          {source.isLocal && <Slot name="above-composer" subChatId={subChat.id} />}
          {source.isLocal ? <LocalSuggestion /> : source.suggestion && <SourceSuggestion />}
          {source.send && (
            <ComposerConversationContext value={source.isLocal ? ownPlace : undefined}>
              <ConversationComposer modelMenu={modelMenu} />
            </ComposerConversationContext>
          )}
        </Column>
      </FileLinksContext>
    </ConversationContext>
  );
}

/** Shows a conversation that the main process runs. */
export function LocalConversationView(props: Omit<ConversationViewProps, 'source'>) {
  const source = useLocalSource({ chatId: props.chat.id, subChatId: props.subChat.id });
  return <ConversationView {...props} source={source} />;
}

function SeenResults() {
  const { chat, conversation } = useConversationContext();
  useSeenResults(chat.id, conversation);
  return null;
}

/** Aligns its children with the messages and keeps their errors from breaking the conversation. */
function Column({ className, children }: { className: string; children: ReactNode }) {
  return (
    <div className={classNames('mx-auto w-full max-w-[49rem] px-6 max-sm:px-4.5', className)}>
      <ErrorBoundary>{children}</ErrorBoundary>
    </div>
  );
}

type WaitingFor = PendingInteraction['kind'] | undefined;

function isApproval(kind: WaitingFor): boolean {
  return kind !== undefined && kind !== 'question' && kind !== 'budget';
}

function placeholderFor(
  { channel }: ShownChat,
  waitingFor: WaitingFor,
  isWorking: boolean,
  busyPlaceholder = t('composer.followUp'),
): string {
  if (waitingFor === 'question') return t('composer.asked');
  if (isApproval(waitingFor)) return t('composer.askedForApproval');
  if (isWorking) return busyPlaceholder;
  return channel
    ? t('channels.chat.reply', { channel: channelNameOf(channel.channelId) })
    : t('composer.reply');
}

function ConversationComposer({ modelMenu }: Pick<ConversationViewProps, 'modelMenu'>) {
  const { pieces, isForAgent, chat, subChat, source, draftName, composer, messages } =
    useConversationContext();
  const turn = useConversationState(({ turn }) => turn);
  const waitingFor = useConversationState(({ interactions }) => interactions[0]?.kind);
  const layout = useWindowLayout();
  const busyPlaceholder = source.busyPlaceholder ?? layout?.busyPlaceholder;
  const send = useReplyOrSend();
  const stop = useMutation({ mutationFn: async (turnId: string) => source.stop?.(turnId) });
  const openAnnotation = useOpenAnnotation(chat.id);
  const folderEntry = useFolderEntry(chat);
  const uncover = useUncoverConversation();
  useEffect(() => {
    const commands = [
      commandRegistry.register(RENDERER_COMMANDS.COMPOSER_SHOW, uncover),
      commandRegistry.register(RENDERER_COMMANDS.COMPOSER_FOCUS, () => {
        uncover();
        composer.current?.focus();
      }),
    ];
    return () => disposeAll(commands);
  }, [composer, uncover]);
  const stopTurn = turn && source.stop && (() => stop.mutate(turn.turnId));
  const stopUnlessWriting = (): void => {
    const box = composer.current;
    if (box !== document.activeElement || !box?.value) stopTurn?.();
  };
  // Under an approval, Esc denies instead.
  useShortcut('escape', isApproval(waitingFor) ? undefined : stopTurn && stopUnlessWriting);
  const scrollWithPageKeys = (event: KeyboardEvent): void => {
    const direction = ({ PageUp: -1, PageDown: 1 } as const)[event.key];
    // A multi-line draft needs Page Up and Page Down for its own cursor.
    if (!direction || composer.current?.value.includes('\n')) return;
    event.preventDefault();
    messages.current?.scrollByPage(direction);
  };
  return (
    <Composer
      onKeyDown={scrollWithPageKeys}
      ref={composer}
      conversation={draftName}
      defaultMode={subChat.mode}
      placeholder={
        isForAgent
          ? placeholderFor(chat, waitingFor, turn !== undefined, busyPlaceholder)
          : t('composer.reply')
      }
      directory={chat.worktreePath ?? undefined}
      onSend={send}
      onUpload={source.saveUpload}
      folderEntry={source.isLocal ? folderEntry : undefined}
      onStop={stopTurn}
      hasOneMode={source.hasOneMode}
      header={
        <>
          {pieces && <pieces.ComposerHeader />}
          <DraftAnnotations draftName={draftName} onOpen={openAnnotation} />
        </>
      }
      startMenus={
        <>
          {pieces && <pieces.ComposerMenus />}
          {source.isLocal && <PermissionMenu />}
          {source.isLocal && !chat.appId && <Slot name="task-menus" chatId={chat.id} />}
        </>
      }
      endMenus={
        <>
          {source.isLocal && <ContextMeter />}
          {turn
            ? !waitingFor && <FollowUpMenu />
            : (modelMenu ?? (source.isLocal && <ChatModelMenu />))}
        </>
      }
    />
  );
}
