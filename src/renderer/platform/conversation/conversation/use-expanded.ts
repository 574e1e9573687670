import { useSyncExternalStore } from 'react';
import { useConversation } from './use-conversation.ts';

/** Returns whether an element is expanded, and its setter. The state survives scrolling out of view. */
export function useExpanded(key: string): [boolean, (isExpanded: boolean) => void] {
  const conversation = useConversation();
  const isExpanded = useSyncExternalStore(conversation.subscribe, () =>
    conversation.isExpanded(key),
  );
  return [isExpanded, (next) => conversation.setExpanded(key, next)];
}
