/** Asks for the yes that a tool needs each time, in its own words. */
export type ToolConfirmationHandler = (
  input: Record<string, unknown>,
  call: { subChatId: string; toolUseId: string; signal: AbortSignal },
) => Promise<boolean>;

/** The tools that ask for confirmation themselves, so that nobody else asks for them as well. */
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

  /** Also by the name that the tool has behind its connector. Null when that could be several. */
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
