import { Pencil } from 'lucide-react';
import { Fragment, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { AttachmentChip } from '#renderer/platform/composer/attachment-chip.tsx';
import type { Attachment, Mention } from '#renderer/platform/composer/draft.ts';
import { draftOfMessage } from '#renderer/platform/composer/message-parts.ts';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { MarkdownLink } from '#renderer/platform/design/markdown/link.tsx';
import { splitText } from '#renderer/platform/design/split-text.ts';
import { usePageTracking } from '#renderer/platform/identity/use-page-tracking.ts';
import { useSkillTitle } from '#renderer/platform/skills/use-skill-title.ts';
import { formatTime } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { getEditableUserMessageParts } from '#shared/messages/agent-content.ts';
import type { InlinePart } from '#shared/messages/inline-parts.ts';
import { labelOfToken, mapMentionTokens } from '#shared/messages/mention-tokens.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { CHAT_EVENTS } from '#shared/tracking-events/chat.ts';
import type { ShownMessage } from '../conversation/shown-message.ts';
import { useConversationContext } from '../conversation/use-conversation.ts';
import { useExpanded } from '../conversation/use-expanded.ts';
import { useEditMessage } from '../use-send.ts';
import { MessageOriginLine, readMessageOrigin } from './message-origin.tsx';
import { SecretToggle } from './secret-toggle.tsx';
import { labelSecrets, useSecretDisplay } from './use-secret-display.ts';
import { SentAnnotations } from './sent-annotations.tsx';

/** Shows a user's message with its attachments. One from a chat platform can only be changed there. */
export function Question({ message }: { message: ShownMessage }) {
  const edit = useEditMessage();
  const secrets = useSecretDisplay(message);
  const { source } = useConversationContext();
  const { text, mentions, attachments, annotations } = draftOfMessage(message.parts);
  const origin = readMessageOrigin(message.metadata);
  const track = usePageTracking();
  const copy = (): string => {
    track({ event_type: CHAT_EVENTS.USER_MESSAGE_COPIED });
    return copyOf(secrets.parts);
  };
  return (
    <article
      aria-label={origin?.senderName || t('chat.you')}
      className="group flex flex-col items-end pt-4"
    >
      {origin && <MessageOriginLine {...origin} />}
      {attachments.length > 0 && (
        <ul className="mb-2 flex flex-wrap justify-end gap-2">
          {attachments.map((attachment) => (
            <li key={attachment.id}>
              <SentAttachment attachment={attachment} />
            </li>
          ))}
        </ul>
      )}
      <SentAnnotations message={message} annotations={annotations} />
      {text && (
        <Folded messageId={message.id}>
          <p className="selectable text-reading wrap-anywhere whitespace-pre-wrap">
            {getEditableUserMessageParts(secrets.parts).map((part, index) => (
              <Fragment key={index}>{drawWords(part, mentions)}</Fragment>
            ))}
          </p>
        </Folded>
      )}
      <div className="flex h-7 items-center gap-0.5 text-small text-muted opacity-0 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100">
        <time className="px-1.5">{formatTime(message.createdAt)}</time>
        <SecretToggle secrets={secrets} />
        {copyOf(message.parts) && <CopyButton text={copy} />}
        {!origin && source.send && (
          <IconButton
            icon={Pencil}
            label={t('chat.edit')}
            size="small"
            // The second click of a double click would ask whether to replace what the first has put there.
            onClick={({ detail }) => void (detail > 1 || edit(message))}
          />
        )}
      </div>
    </article>
  );
}

/** Returns all that the user has written, including the texts that were pasted as attachments. */
function copyOf(parts: readonly MessagePart[]): string {
  const { text, attachments } = draftOfMessage(parts);
  const texts = [text, ...attachments.map((pasted) => pasted.text)];
  return labelSecrets(texts.filter(Boolean).join('\n\n'));
}

function SentAttachment({ attachment }: { attachment: Attachment }) {
  const { showFile, subChat, source } = useConversationContext();
  const { name, path } = attachment;
  return (
    <AttachmentChip
      attachment={attachment}
      subChatId={subChat.id}
      onOpen={path && source.isLocal ? () => showFile(path, name) : undefined}
    />
  );
}

/** Draws a part of the text. `mentions` has the labels, which tell files of the same name apart. */
export function drawWords(part: InlinePart, mentions: readonly Mention[] = []): ReactNode {
  if (part.type === 'link') return <Link href={part.href}>{part.text}</Link>;
  if (part.literal) return drawLinks(part.text);
  return mapMentionTokens(part.text, drawLinks, (token, source) => (
    <span key={token.start} className="font-medium text-accent">
      {token.kind === 'skill' ? (
        <SkillTitle label={labelOfToken(token)} />
      ) : (
        (mentions.find((mention) => mention.token === source)?.label ?? labelOfToken(token))
      )}
    </span>
  ));
}

/** Names a mentioned skill. Its label is the name that the agent uses. */
function SkillTitle({ label }: { label: string }) {
  return <>{`@${useSkillTitle(label.slice(1))}`}</>;
}

function drawLinks(text: string): ReactNode {
  return text.split(/(https?:\/\/[^\s<>"'）」』，。；]+)/).map((piece, index) =>
    index % 2 === 1 ? (
      <Link key={index} href={piece}>
        {splitText(piece)}
      </Link>
    ) : (
      splitText(piece)
    ),
  );
}

function Link({ href, children }: { href: string; children: ReactNode }) {
  return (
    <span className="underline decoration-line-strong underline-offset-3">
      <MarkdownLink href={href}>{children}</MarkdownLink>
    </span>
  );
}

/** In pixels; equals `max-h-72` below. */
const foldedHeight = 288;

/** Collapses a long message behind "Show more". */
export function Folded({ messageId, children }: { messageId: string; children: ReactNode }) {
  const content = useRef<HTMLDivElement>(null);
  const [isLong, setIsLong] = useState(false);
  const [isOpen, setIsOpen] = useExpanded(`message:${messageId}`);
  const track = usePageTracking();
  useLayoutEffect(() => {
    const element = content.current;
    if (!element) return undefined;
    const measure = (): void => setIsLong(element.scrollHeight > foldedHeight + 4);
    measure();
    // The text wraps differently when the window is resized.
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return (
    <div className="max-w-[85%] rounded-card bg-hover px-4 py-2.5">
      <div
        ref={content}
        className={classNames(
          !isOpen && 'max-h-72 overflow-hidden',
          isLong && !isOpen && 'mask-b-from-80%',
        )}
      >
        {children}
      </div>
      {isLong && (
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => {
            track({ event_type: CHAT_EVENTS.USER_MESSAGE_EXPANSION_TOGGLED, enabled: !isOpen });
            setIsOpen(!isOpen);
          }}
          className="mt-1 text-muted hover:text-ink"
        >
          {t(isOpen ? 'chat.showLess' : 'chat.showMore')}
        </button>
      )}
    </div>
  );
}
