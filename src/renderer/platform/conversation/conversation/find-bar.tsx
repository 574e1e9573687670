import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { ChevronDown, ChevronUp, X } from 'lucide-react';
import { useEffect, useState, type KeyboardEvent, type RefObject } from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useConversationContext, useConversationState } from './use-conversation.ts';
import type { SearchTarget } from './use-search-match.ts';

interface FindBarProps {
  field: RefObject<HTMLInputElement | null>;
  /** Receives the message to show. The target is empty while there is none. */
  onFind: (target: SearchTarget) => void;
  onClose: () => void;
}

/** Finds text in the whole conversation, also in messages that are not loaded yet. Begins with the newest match. */
export function FindBar({ field, onFind, onClose }: FindBarProps) {
  const { source } = useConversationContext();
  const queryClient = useQueryClient();
  const [query, setQuery] = useState('');
  /** The message that is shown, which stays when later ones match too. */
  const [shownId, setShownId] = useState<string>();
  const text = query.trim();
  const { data: found, isPlaceholderData } = useQuery({
    queryKey: ['conversation-matches', source.subChatId, text],
    queryFn: () => source.findMessages(text),
    enabled: text !== '',
    placeholderData: keepPreviousData,
  });
  // A turn stores its messages when it begins and when it ends.
  const progress = useConversationState(({ turn, rows }) => turn?.turnId ?? rows.length);
  const { subChatId } = source;
  useEffect(
    () => void queryClient.invalidateQueries({ queryKey: ['conversation-matches', subChatId] }),
    [queryClient, subChatId, progress],
  );
  const isAnswered = found !== undefined && !isPlaceholderData;
  const matches = text === '' ? [] : (found ?? []);
  const index = matches.includes(shownId!) ? matches.indexOf(shownId!) : matches.length - 1;
  const messageId = matches[index];
  if (isAnswered && messageId !== shownId) setShownId(messageId);
  useEffect(() => {
    if (isAnswered || text === '')
      onFind(messageId === undefined ? {} : { messageId, match: text });
  }, [onFind, isAnswered, messageId, text]);

  const move = (step: number): void => {
    if (matches.length > 0) setShownId(matches.at((index - step) % matches.length));
  };
  const moveOnEnter = (event: KeyboardEvent): void => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    event.preventDefault();
    move(event.shiftKey ? -1 : 1);
  };
  const closeOnEscape = (event: KeyboardEvent): void => {
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
    // Elsewhere, the key stops the agent.
    event.preventDefault();
    onClose();
  };
  return (
    <search
      onKeyDown={closeOnEscape}
      className="flex items-center gap-1 border-b border-line px-3 py-1.5"
    >
      <input
        ref={field}
        autoFocus
        aria-label={t('chat.find')}
        placeholder={t('chat.find')}
        spellCheck={false}
        maxLength={500}
        value={query}
        onChange={({ target }) => {
          setQuery(target.value);
          setShownId(undefined);
        }}
        onKeyDown={moveOnEnter}
        className="h-8 min-w-0 flex-1 bg-transparent px-2 outline-none"
      />
      <output className="px-2 text-small text-muted">
        {text !== '' &&
          isAnswered &&
          (matches.length > 0
            ? t('chat.find.position', { index: index + 1, count: matches.length })
            : t('chat.find.none'))}
      </output>
      <IconButton icon={ChevronUp} label={t('chat.find.older')} onClick={() => move(1)} />
      <IconButton icon={ChevronDown} label={t('chat.find.newer')} onClick={() => move(-1)} />
      <IconButton icon={X} label={t('chat.find.close')} shortcut="escape" onClick={onClose} />
    </search>
  );
}
