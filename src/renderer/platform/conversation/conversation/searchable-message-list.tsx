import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useUncoverConversation } from '#renderer/platform/workbench/panel/uncover-conversation.ts';
import { FindBar } from './find-bar.tsx';
import { MessageList } from './message-list.tsx';
import { useConversationContext } from './use-conversation.ts';
import type { SearchTarget } from './use-search-match.ts';

/** Shows the messages, and the search within them once the user asks for it. */
export function SearchableMessageList({ messageId, match }: SearchTarget) {
  const { composer } = useConversationContext();
  const field = useRef<HTMLInputElement>(null);
  const [isFinding, setIsFinding] = useState(false);
  const [found, setFound] = useState<SearchTarget>();
  const [searched, setSearched] = useState({ messageId, match });
  if (searched.messageId !== messageId || searched.match !== match) {
    // A result of the search over all tasks takes precedence over what was found here before.
    setSearched({ messageId, match });
    setFound(undefined);
  }
  const [visit, setVisit] = useState(0);
  const showAgain = useEffectEvent((): void => {
    if (messageId === undefined) return;
    setFound(undefined);
    setVisit(visit + 1);
  });
  useEffect(() => mainNavigation.onRevisited(() => showAgain()), []);
  const uncover = useUncoverConversation();
  useEffect(() => {
    const find = (): void => {
      uncover();
      setIsFinding(true);
      field.current?.focus();
      field.current?.select();
    };
    const details = { title: 'chat.find', shortcut: 'mod+f' } as const;
    return commandRegistry.register(RENDERER_COMMANDS.CONVERSATION_FIND, find, details);
  }, [uncover]);
  const close = (): void => {
    setIsFinding(false);
    // The list stays where it is.
    setFound({});
    composer.current?.focus();
  };
  return (
    <>
      {isFinding && <FindBar field={field} onFind={setFound} onClose={close} />}
      <MessageList {...(found ?? { messageId, match, visit })} />
    </>
  );
}
