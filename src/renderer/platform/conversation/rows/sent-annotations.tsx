import { AnnotationQuote } from '#renderer/platform/annotations/annotation-quote.tsx';
import { useOpenAnnotation } from '#renderer/platform/conversation/use-open-annotation.ts';
import type { Draft } from '#renderer/platform/composer/draft.ts';
import { collectAnnotationDisplayEntries } from '#shared/messages/annotations/display.ts';
import type { ShownMessage } from '../conversation/shown-message.ts';
import { useConversationContext } from '../conversation/use-conversation.ts';

interface SentAnnotationsProps {
  message: ShownMessage;
  /** The message's annotations that were made in a viewer. Others cannot be opened and are shown as text. */
  annotations: Draft['annotations'];
}

export function SentAnnotations({ message, annotations }: SentAnnotationsProps) {
  const { chat, source } = useConversationContext();
  const open = useOpenAnnotation(chat.id);
  return collectAnnotationDisplayEntries(message.parts).map(({ annotationId, label, text }) => {
    const record = annotations?.find((each) => each.annotationId === annotationId);
    const reference = source.isLocal || source.hasAnnotations ? record?.annotation : undefined;
    return (
      <blockquote
        key={annotationId}
        className="selectable mb-2 max-w-[85%] rounded-card border border-line px-3 py-2.5 wrap-anywhere whitespace-pre-wrap"
      >
        {reference ? (
          <>
            <AnnotationQuote reference={reference} onOpen={open} />
            {reference.comment && <p className="mt-1.5">{reference.comment}</p>}
          </>
        ) : (
          <>
            <p className="text-muted">{label}</p>
            {text}
          </>
        )}
      </blockquote>
    );
  });
}
