import type { WritableAtom } from 'jotai';
import { createContext, use, useSyncExternalStore } from 'react';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { ConversationMessage } from '../watch/conversation-messages.ts';
import type { CollaborationWatchClient } from '../watch/collaboration-watch-client.ts';
import type { ShownSpace, SpaceMessages, SpaceMessagesView } from './space-messages.ts';

interface SpaceContextValue {
  space: ShownSpace;
  scope: SpaceScope;
  client: CollaborationWatchClient;
  messages: SpaceMessages;
  /** Sends a message again that could not be delivered, or finds out what has become of it. */
  retry: (commandId: string) => Promise<unknown>;
  /** Sends the content of a message to the assistant once more. */
  repeat: (message: ConversationMessage) => Promise<unknown>;
  /** The message that the next one answers. */
  replyToAtom: WritableAtom<string | null, [string | null], void>;
  /** False while the user's messages are for the other members only. */
  isForAssistantAtom: WritableAtom<boolean, [boolean], void>;
  openFile: (file: ConversationMessage['files'][number]) => void;
}

/** Provides the space to the parts of its conversation. */
export const SpaceContext = createContext<SpaceContextValue | undefined>(undefined);

export function useSpaceContext(): SpaceContextValue {
  const value = use(SpaceContext);
  if (!value)
    throw new Error('This component must be rendered inside of the conversation of a space');
  return value;
}

/** Selects a value from the messages, and renders again when its identity changes. */
export function useSpaceMessages<Value>(select: (view: SpaceMessagesView) => Value): Value {
  const { messages } = useSpaceContext();
  return useSyncExternalStore(messages.subscribe, () => select(messages.getView()));
}

/** Returns a message that the space has received, unless it has been removed or is not loaded. */
export function useSpaceMessage(id: string | null): ConversationMessage | undefined {
  return useSpaceMessages(({ state }) =>
    id === null
      ? undefined
      : state?.messages.find(
          ({ messageId, visibility }) => messageId === id && visibility === 'active',
        ),
  );
}
