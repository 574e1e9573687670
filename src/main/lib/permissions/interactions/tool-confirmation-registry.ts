import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';

/** Describes how a confirmation is shown. The texts are in the language of the interface. */
export interface ConfirmationPresentation {
  surfaceDetails: ApprovalDescription;
  payload?: Record<string, unknown>;
}

/** Decides whether a call of a confirmation-gated tool may run, usually by passing its own wording to `ask`. */
export type ToolConfirmationHandler = (
  input: Record<string, unknown>,
  call: {
    subChatId: string;
    toolUseId: string;
    signal: AbortSignal;
    ask: (presentation: ConfirmationPresentation) => Promise<boolean>;
  },
) => Promise<boolean>;

/** Holds the confirmation-gated tools, whose own confirmation replaces the ordinary approval. */
export class ToolConfirmationRegistry {
  readonly #handlers = new Map<string, ToolConfirmationHandler>();

  get size(): number {
    return this.#handlers.size;
  }

  register(key: string, handler: ToolConfirmationHandler): void {
    this.#handlers.set(key, handler);
  }

  unregister(key: string): void {
    this.#handlers.delete(key);
  }

  clear(): void {
    this.#handlers.clear();
  }

  has(toolName: string): boolean {
    return this.resolveWithKey(toolName) !== null;
  }

  resolve(toolName: string): ToolConfirmationHandler | null {
    return this.resolveWithKey(toolName)?.handler ?? null;
  }

  /**
   * Finds a handler by exact key or by the end of a connector tool's name. Returns null if none or several
   * match.
   */
  resolveWithKey(toolName: string): { key: string; handler: ToolConfirmationHandler } | null {
    const exact = this.#handlers.get(toolName);
    if (exact) return { key: toolName, handler: exact };
    const [found, ...others] = Array.from(this.#handlers).filter(([key]) =>
      toolName.endsWith(`__${key}`),
    );
    return found && others.length === 0 ? { key: found[0], handler: found[1] } : null;
  }
}

export const toolConfirmationRegistry = new ToolConfirmationRegistry();
