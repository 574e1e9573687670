import { Emitter } from '#shared/async/emitter.ts';
import type { SpaceMessage } from '#shared/spaces/conversation.ts';
import type { OutgoingSpaceMessage } from '#shared/spaces/watch.ts';
import type { ConversationMessage, ConversationState } from '../watch/conversation-messages.ts';
import { type ShownSpace, SpaceMessages } from './space-messages.ts';

export const testSpace: ShownSpace = { id: 'space', conversation_id: 'talk', kind: 'team' };

export const ann = { kind: 'member', id: 'ann', name: 'Ann' } as const;
export const bo = { kind: 'member', id: 'bo', name: 'Bo' } as const;
export const assistant = { kind: 'assistant', id: 'robin', name: 'Robin' } as const;

let count = 0;

export function testMessage(change: Partial<ConversationMessage>): ConversationMessage {
  count += 1;
  const base: SpaceMessage = {
    messageId: `m${count}`,
    conversationId: testSpace.conversation_id,
    spaceId: testSpace.id,
    replyTo: null,
    threadId: null,
    sequence: count,
    revision: count,
    sender: ann,
    contentType: 'text/plain',
    text: '',
    files: [],
    visibility: 'active',
    reactions: [],
    createdAt: new Date().toISOString(),
  };
  return { ...base, ...change };
}

/** Returns an answer of the assistant with this text. */
export function testAnswer(
  text: string,
  change: Partial<ConversationMessage> = {},
): ConversationMessage {
  const parts = [{ type: 'text' as const, partId: 'p', text }];
  return testMessage({
    sender: assistant,
    contentType: 'text/agent',
    messageStatus: 'final',
    outcome: 'completed',
    answer: { parts },
    ...change,
  });
}

interface WatchOptions {
  onUpdate: (state: ConversationState) => void;
  onError: (error: unknown) => void;
}

/** Stands in for the main process and the client that follows it. */
export function openTestMessages() {
  const states = new Emitter<ConversationState>();
  const errors = new Emitter<unknown>();
  const outbox = new Emitter<OutgoingSpaceMessage[]>();
  const sent: object[] = [];
  let deliver = (_outcome: object): void => {};
  const client = {
    watchMessageWindow({ onUpdate, onError }: WatchOptions) {
      const stops = [states.on(onUpdate), errors.on(onError)];
      return { dispose: () => stops.forEach((stop) => stop()), loadOlder: () => Promise.resolve() };
    },
    notifyResume() {},
  };
  const rpc = {
    onOutboxChanged: {
      subscribe: (
        _input: object,
        { onData }: { onData: (all: OutgoingSpaceMessage[]) => void },
      ) => ({
        unsubscribe: outbox.on(onData),
      }),
    },
    sendMessage: {
      mutate(message: object) {
        sent.push(message);
        return new Promise((resolve) => (deliver = resolve));
      },
    },
  };
  const messages = new SpaceMessages({ client, rpc, space: testSpace } as never);
  return {
    messages,
    outbox,
    sent,
    deliver: (outcome: object) => deliver(outcome),
    /** Interrupts the connection until the next call of `show`. */
    interrupt: () => errors.emit(new Error('Interrupted')),
    show: (
      all: ConversationMessage[],
      running: Partial<ConversationState['assistant']> = {},
    ): void => {
      states.emit({
        contextId: 'context',
        conversationId: testSpace.conversation_id,
        revision: count,
        messages: all,
        hasMoreBefore: false,
        assistant: { state: 'idle', messageId: null, queuedMessageIds: [], ...running },
      });
    },
  };
}
