import type { ReactNode } from 'react';
import * as z from 'zod/mini';
import type { ShownMessage } from '#renderer/platform/conversation/conversation/shown-message.ts';
import { QueuedTextField } from '#renderer/platform/conversation/queue/queued-text-field.tsx';
import { drawWords, Folded } from '#renderer/platform/conversation/rows/question.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { formatTime } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useKeptText } from '#renderer/platform/storage/use-kept-text.ts';
import type { OutgoingSpaceMessage } from '#shared/spaces/watch.ts';
import { SpaceAttachment } from '../files/space-attachment.tsx';
import type { ConversationMessage } from '../watch/conversation-messages.ts';
import { DeliveryState } from './delivery-state.tsx';
import { MessageActions } from './message-actions.tsx';
import { Quoted } from './quoted.tsx';
import { Reactions } from './reactions.tsx';
import { useSpaceContext, useSpaceMessage, useSpaceMessages } from './space-context.ts';
import { useChangeMessage } from './use-message-commands.ts';

const editSchema = z.string();

/** Shows what a member has written. The user's own messages stand on the right, like in every conversation. */
export function MemberMessage({ message: { id } }: { message: ShownMessage }) {
  const { scope } = useSpaceContext();
  const message = useSpaceMessage(id);
  const outgoing = useSpaceMessages((view) =>
    view.outgoing.find(({ commandId }) => commandId === id),
  );
  if (message)
    return <ReceivedMessage message={message} isOwn={message.sender.id === scope.userId} />;
  if (!outgoing) return null;
  return (
    <Article isOwn name={t('chat.you')}>
      <Content message={outgoing} />
      <DeliveryState message={outgoing} />
    </Article>
  );
}

function ReceivedMessage({ message, isOwn }: { message: ConversationMessage; isOwn: boolean }) {
  const { space } = useSpaceContext();
  const { messageId, sender, text, createdAt, editedAt } = message;
  const [edit, setEdit] = useKeptText({ name: `edit:${messageId}`, schema: editSchema });
  const change = useChangeMessage(message);
  const isWaiting = useSpaceMessages(({ state }) =>
    Boolean(state?.assistant.queuedMessageIds.includes(messageId)),
  );
  const save = (): void => {
    if (!edit?.trim()) return;
    change.mutate({ kind: 'edit', text: edit.trim() }, { onSuccess: () => setEdit(undefined) });
  };
  return (
    <Article isOwn={isOwn} name={isOwn ? t('chat.you') : sender.name}>
      {!isOwn && <p className="mb-1 text-small font-medium text-muted">{sender.name}</p>}
      {edit === undefined ? (
        <Content message={message} />
      ) : (
        <div className="w-full max-w-[85%]">
          <QueuedTextField
            text={edit}
            isSaving={change.isPending}
            onChange={setEdit}
            onSave={save}
            onCancel={() => setEdit(undefined)}
          />
        </div>
      )}
      <Reactions message={message} />
      <div className="flex h-7 items-center gap-0.5 text-small text-muted">
        {isWaiting && <span className="px-1.5">{t('spaceChat.waiting')}</span>}
        <MessageActions
          message={message}
          canRemove={isOwn}
          // The assistant does not look again at what it has read.
          onEdit={isOwn && (isWaiting || space.kind === 'team') ? () => setEdit(text) : undefined}
        >
          <time className="px-1.5">
            {formatTime(new Date(createdAt))}
            {editedAt !== undefined && ` · ${t('spaceChat.edited')}`}
          </time>
        </MessageActions>
      </div>
    </Article>
  );
}

interface ArticleProps {
  name: string;
  isOwn: boolean;
  children: ReactNode;
}

function Article({ name, isOwn, children }: ArticleProps) {
  return (
    <article
      aria-label={name}
      className={classNames('group flex flex-col pt-4', isOwn ? 'items-end' : 'items-start')}
    >
      {children}
    </article>
  );
}

function Content({ message }: { message: ConversationMessage | OutgoingSpaceMessage }) {
  const { space, scope, openFile } = useSpaceContext();
  const place = { scope, spaceId: space.id };
  const { text, files, replyTo } = message;
  const id = 'commandId' in message ? message.commandId : message.messageId;
  return (
    <>
      {replyTo !== null && <Quoted messageId={replyTo} />}
      {files.length > 0 && (
        <ul className="mb-2 flex flex-wrap justify-end gap-2">
          {files.map((file) => (
            <li key={file.entryId}>
              <SpaceAttachment file={file} place={place} onOpen={() => openFile(file)} />
            </li>
          ))}
        </ul>
      )}
      {text && (
        <Folded messageId={id}>
          <p className="selectable text-reading wrap-anywhere whitespace-pre-wrap">
            {drawWords({ type: 'text', text })}
          </p>
        </Folded>
      )}
    </>
  );
}
