import { TextQuote } from 'lucide-react';
import { useEffect, useState } from 'react';
import { sourceOfAnswer } from '#renderer/platform/annotations/answer-source.ts';
import { maxQuoteLength } from '#renderer/platform/annotations/reference.ts';
import { useDraftReferences } from '#renderer/platform/composer/use-draft-references.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useConversationContext } from './use-conversation.ts';

/** The button stays below the header when the beginning of a long selection is out of sight. */
const minTop = 52;

interface AnswerSelection {
  messageId: string;
  quote: string;
  position: { top: number; left: number };
}

/** Offers to annotate the text that the user has selected in an answer. */
export function QuoteButton() {
  const { subChat, draftName, composer } = useConversationContext();
  const references = useDraftReferences();
  const selection = useAnswerSelection();
  if (!selection) return null;
  const { messageId, quote, position } = selection;
  const annotate = async (): Promise<void> => {
    await references.setReferences(draftName, [
      ...references.read(draftName),
      {
        id: crypto.randomUUID(),
        source: sourceOfAnswer({ subChatId: subChat.id, messageId }),
        target: { kind: 'text', referenceSpace: 'rendered-text', quote },
        comment: '',
      },
    ]);
    getSelection()?.removeAllRanges();
    composer.current?.focus();
  };
  return (
    <div
      style={position}
      className="fixed z-20 animate-appear rounded-control bg-raised shadow-floating"
    >
      <Button
        kind="quiet"
        size="small"
        icon={TextQuote}
        // Pressing the button would otherwise clear the selection.
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => void annotate().catch(showErrorToast)}
      >
        {t('annotation.quote')}
      </Button>
    </div>
  );
}

function useAnswerSelection(): AnswerSelection | undefined {
  const [selection, setSelection] = useState<AnswerSelection>();
  useEffect(() => {
    const listening = new AbortController();
    const options = { signal: listening.signal, capture: true, passive: true };
    // The button stays away while the user drags, because it would catch the pointer.
    let isDragging = false;
    const update = (): void => setSelection((now) => (isDragging && !now ? now : readSelection()));
    const setDragging = (value: boolean) => (): void => {
      isDragging = value;
      update();
    };
    document.addEventListener('pointerdown', setDragging(true), options);
    document.addEventListener('pointerup', setDragging(false), options);
    document.addEventListener('selectionchange', update, options);
    document.addEventListener('scroll', update, options);
    return () => listening.abort();
  }, []);
  return selection;
}

function readSelection(): AnswerSelection | undefined {
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return undefined;
  const range = selection.getRangeAt(0);
  const { startContainer: start } = range;
  const element = start instanceof Element ? start : start.parentElement;
  const messageId = element?.closest<HTMLElement>('[data-answer]')?.dataset.answer;
  const quote = selection.toString().trim().slice(0, maxQuoteLength);
  if (!messageId || !quote) return undefined;
  const { top, bottom, left } = range.getBoundingClientRect();
  const isScrolledAway = bottom < minTop;
  return {
    messageId,
    quote,
    position: {
      top: isScrolledAway ? top : Math.max(minTop, top - 36),
      // Around several paragraphs, the range is as wide as the list.
      left: Math.max(left, element?.getBoundingClientRect().left ?? 0),
    },
  };
}
