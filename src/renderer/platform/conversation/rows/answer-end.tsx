import { useMutation } from '@tanstack/react-query';
import { GitFork, RotateCw } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { toCopiedText } from '#renderer/platform/design/markdown/copy-markdown.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatTime } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useCopyViews } from '#renderer/platform/workbench/panel/panel-state.ts';
import { Slot } from '#renderer/platform/workbench/slot.tsx';
import { useHiddenEntries } from '#renderer/platform/workbench/window-layout.ts';
import { hasAgentOutput, type MessageMetadata } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { ShownMessage } from '../conversation/shown-message.ts';
import { useConversationContext, useConversationState } from '../conversation/use-conversation.ts';
import { useContinue, useReplay } from '../use-send.ts';
import { RunPlanButton } from './run-plan-button.tsx';
import { SecretToggle } from './secret-toggle.tsx';
import { useFeedbackTarget } from './use-feedback-target.ts';
import { useSecretDisplay } from './use-secret-display.ts';

/** Shows the status and the actions of a finished answer. */
export function AnswerEnd({ message }: { message: ShownMessage }) {
  const { pieces, source } = useConversationContext();
  const replay = useReplay();
  const goOn = useContinue();
  const isLast = useConversationState(({ rows }) => {
    const last = rows.at(-1);
    return last?.kind === 'answer-end' && last.message === message;
  });
  const { id: messageId, parts, createdAt } = message;
  const { taskStatus } = message.metadata;
  const end = describeEnd(message.metadata);
  const canSendAgainHere = taskStatus !== 'failed' || canSendAgain(parts);
  const canContinue =
    isLast &&
    source.send !== undefined &&
    hasAgentOutput(message) &&
    (taskStatus === 'interrupted' || (taskStatus === 'failed' && canSendAgainHere));
  const text = answerText(parts);
  const { target: feedbackTarget, scene } = useFeedbackTarget(message);
  const secrets = useSecretDisplay(message);
  return (
    <>
      {/* Markdown could send a secret away in the address of a picture, so this is plain text. */}
      {secrets.isRevealed && (
        <p className="selectable rounded-lg border border-line p-3 wrap-anywhere whitespace-pre-wrap">
          {listNewLines(text, answerText(secrets.parts)).join('\n')}
        </p>
      )}
      <div className="group flex h-9 items-center gap-0.5 text-small text-muted">
        {isLast && source.send && taskStatus === 'completed' && <RunPlanButton />}
        {end && <span className="mr-1.5">{t(end)}</span>}
        {canContinue && goOn && (
          <Button kind="quiet" size="small" onClick={goOn}>
            {t('chat.continue')}
          </Button>
        )}
        <div
          className={classNames(
            'flex items-center gap-0.5 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100',
            !isLast && 'opacity-0',
          )}
        >
          {taskStatus === 'completed' && <SecretToggle secrets={secrets} />}
          {text && <CopyButton text={() => toCopiedText(answerText(secrets.parts))} />}
          {pieces && <pieces.AnswerActions message={message} />}
          {isLast && source.isLocal && replay && canSendAgainHere && (
            <IconButton
              icon={RotateCw}
              label={t('common.retry')}
              size="small"
              // The second click of a double click would ask for yet another answer.
              onClick={({ detail }) => {
                if (detail <= 1) replay();
              }}
            />
          )}
          {source.isLocal && taskStatus === 'completed' && <ForkButton messageId={messageId} />}
          {feedbackTarget && (
            <Slot name="answer-actions" answer={feedbackTarget} scene={scene} isLast={isLast} />
          )}
          {isLast && taskStatus === 'failed' && <ReportButton />}
          <time className="px-1.5">{formatTime(createdAt)}</time>
        </div>
        {pieces && <pieces.AnswerReactions message={message} />}
      </div>
    </>
  );
}

/** Starts another task with the conversation up to the answer. */
function ForkButton({ messageId }: { messageId: string }) {
  const { chat, subChat } = useConversationContext();
  const { chats } = useRpc();
  const copyViews = useCopyViews();
  const fork = useMutation({
    ...chats.fork.mutationOptions(),
    onSuccess({ id: chatId }) {
      copyViews(chat.id, chatId);
      mainNavigation.navigate({ type: 'chat', chatId });
    },
  });
  return (
    <IconButton
      icon={GitFork}
      label={t('chat.fork')}
      size="small"
      onClick={() => {
        if (fork.isPending) return;
        fork.mutate({ chatId: chat.id, subChatId: subChat.id, messageId });
      }}
    />
  );
}

/** Lets the user show a failed answer to somebody who can help. */
function ReportButton() {
  const { FEEDBACK_OPEN } = RENDERER_COMMANDS;
  const isHidden = useHiddenEntries('global').includes('feedback');
  if (isHidden || !commandRegistry.has(FEEDBACK_OPEN)) return null;
  const report = (): void => {
    const options = { source: 'answer', isProblem: true };
    commandRegistry.execute(FEEDBACK_OPEN, options).catch(showErrorToast);
  };
  return (
    <Button kind="quiet" size="small" onClick={report}>
      {t('feedback.category.problem')}
    </Button>
  );
}

/** Returns the text for an answer that ended early. */
function describeEnd({ taskStatus, inputSubmitted, isWaitingForUser }: MessageMetadata) {
  if (taskStatus !== 'cancelled' && taskStatus !== 'interrupted') return undefined;
  // The agent does not know the message, although it stands in the conversation.
  if (inputSubmitted === false) return 'queue.stopped';
  if (taskStatus === 'cancelled') return 'chat.stopped';
  return isWaitingForUser ? 'chat.interruptedWaiting' : 'chat.interrupted';
}

/** Returns whether a failure leaves it to this row to send the message again, once its cause is gone. */
function canSendAgain(parts: readonly MessagePart[]): boolean {
  return parts.every((part) => {
    if (part.type !== 'api-error') return true;
    const { primaryAction, secondaryAction, conversationDisposition } = part;
    const actions = [primaryAction.type, secondaryAction?.type];
    // The card has the button itself, or trying again is of no use.
    const isSettled = actions.some((type) => type && ['retry', 'relogin', 'none'].includes(type));
    return !isSettled && conversationDisposition !== 'new-chat';
  });
}

function listNewLines(before: string, after: string): string[] {
  const known = new Set(before.split('\n'));
  return after.split('\n').filter((line) => !known.has(line));
}

function answerText(parts: readonly MessagePart[]): string {
  return parts.flatMap((part) => (part.type === 'text' ? [part.text.trim()] : [])).join('\n\n');
}
