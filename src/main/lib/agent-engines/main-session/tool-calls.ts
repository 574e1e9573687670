import type { SdkMessage } from '#shared/model-api/sdk-messages.ts';

/** Tells for which of the conversation's turns the agent's tool calls run. */
export class RuntimeToolCallIdentity {
  #hostTurnId: string | undefined;

  startTurn(hostTurnId: string): void {
    this.#hostTurnId = hostTurnId;
  }

  /** Call this only when the agent's run is over: after an interrupt it may go on for a while. */
  endTurn(): void {
    this.#hostTurnId = undefined;
  }

  /** Returns false while the agent still works on another turn. A background run belongs to whichever turn runs. */
  isActingFor(hostTurnId: string): boolean {
    return (this.#hostTurnId ?? hostTurnId) === hostTurnId;
  }
}

/** Records the tool calls of one turn. An interrupt or a rewind replaces it. */
export class RuntimeToolCallContext {
  readonly #running = new Map<string, string>();

  observe(message: SdkMessage): void {
    if (message.type !== 'assistant' && message.type !== 'user') return;
    const { content } = message.message;
    if (typeof content === 'string') return;
    for (const block of content) {
      if (block.type === 'tool_use') this.#running.set(block.id, block.name);
      else if (block.type === 'tool_result') this.#running.delete(block.tool_use_id);
    }
  }

  /** Returns the names of the tools whose results are still missing. */
  get runningTools(): string[] {
    return [...this.#running.values()];
  }
}
