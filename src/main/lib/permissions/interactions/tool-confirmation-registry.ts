import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';

/** Describes how a confirmation is shown. The texts are in the language of the interface. */
export interface ConfirmationPresentation {
  surfaceDetails: ApprovalDescription;
  /** The key of the calls that an approval for the task covers, which `surfaceDetails.taskCoverage` describes. */
  coverage?: string;
  payload?: Record<string, unknown>;
  /** Replaces what the tool was registered with, if only some of its calls change the application. */
  isAnswerableInChat?: boolean;
}

/**
 * Decides whether a call of a confirmation-gated tool may run, usually by passing its own wording to `ask`. Returns
 * "ordinary" to leave a call to the ordinary approval.
 */
export type ToolConfirmationHandler = (
  input: Record<string, unknown>,
  call: {
    subChatId: string;
    toolUseId: string;
    signal: AbortSignal;
    ask: (presentation: ConfirmationPresentation) => Promise<boolean>;
    /** Sets what the ordinary approval says about the call, if that asks. It is read only then. */
    describe?: (read: () => Promise<Partial<ApprovalDescription>>) => void;
    /** Makes the call run with this input, such as one with the real paths that are checked and shown. */
    replaceInput: (input: Record<string, unknown>) => void;
  },
) => Promise<boolean | 'ordinary'>;

interface ConfirmationOptions {
  /** A conversation makes one call of a tool at a time, unless this is set. */
  allowsParallelCalls?: boolean;
  /**
   * Lets the owner answer in the chat app from which they write. Leave it out for whatever changes the application or
   * who may use it: those confirmations are only asked in the window, and not on the user's phone either.
   */
  isAnswerableInChat?: boolean;
}

export interface ResolvedConfirmation extends Required<ConfirmationOptions> {
  key: string;
  handler: ToolConfirmationHandler;
}

/** Holds the confirmation-gated tools, whose own confirmation replaces the ordinary approval. */
export class ToolConfirmationRegistry {
  readonly #handlers = new Map<string, Omit<ResolvedConfirmation, 'key'>>();

  get size(): number {
    return this.#handlers.size;
  }

  register(
    key: string,
    handler: ToolConfirmationHandler,
    { allowsParallelCalls = false, isAnswerableInChat = false }: ConfirmationOptions = {},
  ): void {
    this.#handlers.set(key, { handler, allowsParallelCalls, isAnswerableInChat });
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
   * match. A key that is a full name matches only exactly, so that no other connector's tool can take it on.
   */
  resolveWithKey(toolName: string): ResolvedConfirmation | null {
    const exact = this.#handlers.get(toolName);
    if (exact) return { key: toolName, ...exact };
    const [found, ...others] = Array.from(this.#handlers).filter(
      ([key]) => !key.startsWith(builtinToolPrefix) && toolName.endsWith(`__${key}`),
    );
    return found && others.length === 0 ? { key: found[0], ...found[1] } : null;
  }
}

export const toolConfirmationRegistry = new ToolConfirmationRegistry();
