import type { ForkExecution } from '#shared/chats/fork-checkpoint.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import type {
  AgentTurnEvent,
  TerminalAgentTurnEvent,
  TurnError,
} from '#shared/chat-session/agent-turn-events.ts';
import type { StreamStartUserMessage } from '#shared/chat-session/window-events.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { Contributions } from '../contributions.ts';
import { projectAgentTurnMetadata, toA2uiOutboundSummary } from './event-readers.ts';
import { ChatSessionToAgentTurnEventAdapter } from './turn-event-adapter.ts';

type Listener = (subChatId: string, event: AgentTurnEvent) => void;
type Adapter = ChatSessionToAgentTurnEventAdapter;

/** Publishes the turns of all conversations. Each turn has one "turn.started" and exactly one terminal event. */
export class AgentTurnEventStream {
  readonly #log: CategoryLogger;
  readonly #subscribers = new Contributions<{ listener: Listener; userMessages: boolean }>();
  readonly #adapters = new Map<string, Adapter>();
  readonly #undelivered: { subChatId: string; event: AgentTurnEvent }[] = [];

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  /** Delivers every event in order. A listener that throws does not affect the turn or other listeners. */
  subscribe(listener: Listener, { userMessages = true } = {}): Dispose {
    return this.#subscribers.register({ listener, userMessages });
  }

  hasUserMessageSubscribers(): boolean {
    return this.#subscribers.all.some(({ userMessages }) => userMessages);
  }

  currentTurnId(subChatId: string): string | undefined {
    return this.#adapters.get(subChatId)?.turnId;
  }

  begin(subChatId: string, turnId: string, execution?: ForkExecution): void {
    this.#adapters.set(subChatId, new ChatSessionToAgentTurnEventAdapter(turnId, execution));
    this.#publish(subChatId, [{ type: 'turn.started', turnId }]);
  }

  observeAssistantMessage(subChatId: string, assistantMessageId: string): void {
    const adapter = this.#adapters.get(subChatId);
    if (adapter) adapter.assistantMessageId = assistantMessageId;
  }

  observeUserMessage(subChatId: string, userMessage: StreamStartUserMessage): void {
    this.#publish(subChatId, this.#adapters.get(subChatId)?.userMessage(userMessage));
  }

  observeSessionEvent(subChatId: string, event: SessionEvent): void {
    this.#publish(subChatId, this.#adapters.get(subChatId)?.consume(event));
  }

  /** Announces the form with which an application has answered a tool call. A turn that has ended stays as it is. */
  observeForm(subChatId: string, presentation: unknown): void {
    const turnId = this.currentTurnId(subChatId);
    const form = toA2uiOutboundSummary(presentation);
    if (turnId !== undefined && form) {
      this.#publish(subChatId, [{ type: 'form.available', turnId, form }]);
    }
  }

  /** Ends the current turn and returns its terminal event, or undefined if the turn has already ended. */
  complete(subChatId: string, sdkSessionId?: string): TerminalAgentTurnEvent | undefined {
    return this.#end(subChatId, (adapter) => {
      adapter.sdkSessionId = sdkSessionId;
      return adapter.complete();
    });
  }

  fail(subChatId: string, error: TurnError): TerminalAgentTurnEvent | undefined {
    return this.#end(subChatId, (adapter) => adapter.fail(error));
  }

  cancel(subChatId: string): TerminalAgentTurnEvent | undefined {
    return this.#end(subChatId, (adapter) => adapter.cancel());
  }

  #end(
    subChatId: string,
    terminate: (adapter: Adapter) => AgentTurnEvent[],
  ): TerminalAgentTurnEvent | undefined {
    const adapter = this.#adapters.get(subChatId);
    if (!adapter) return undefined;
    this.#adapters.delete(subChatId);
    const events = terminate(adapter);
    this.#publish(subChatId, events);
    return events.at(-1) as TerminalAgentTurnEvent;
  }

  /** Events that a listener causes wait for the current one, so that all listeners see the same order. */
  #publish(subChatId: string, events: readonly AgentTurnEvent[] = []): void {
    const isDelivering = this.#undelivered.length > 0;
    this.#undelivered.push(...events.map((event) => ({ subChatId, event })));
    if (isDelivering) return;
    for (let next = this.#undelivered[0]; next; next = this.#undelivered[0]) {
      this.#deliver(next.subChatId, next.event);
      this.#undelivered.shift();
    }
  }

  #deliver(subChatId: string, event: AgentTurnEvent): void {
    for (const { listener, userMessages } of this.#subscribers.all) {
      try {
        if (userMessages || event.type !== 'user.message') listener(subChatId, event);
      } catch (error) {
        conversationLogger(this.#log, subChatId).warn('Failed to deliver an agent turn event', {
          ...projectAgentTurnMetadata(event),
          error: errorMessage(error),
        });
      }
    }
  }
}

export const agentTurnEventStream = new AgentTurnEventStream({
  log: createCategoryLogger('AgentTurnEvents'),
});
