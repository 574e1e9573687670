import type { Dispose } from '#shared/async/disposable.ts';
import { parsePromptSuggestionResult } from './prompt-suggestion-output.ts';

type Subscribe = (listener: () => void) => Dispose;
type InactiveReason = 'aborted' | 'disabled';

export interface PromptSuggestionInput {
  promptText: string;
  abortSignal: AbortSignal;
  sessionId: string;
  turnId: string;
  onInvalidated?: Subscribe;
}

export interface PromptSuggestionDeps {
  isEnabled: () => boolean;
  onDisabled: Subscribe;
  logDiagnostic?: (event: string, fields: Record<string, unknown>) => void;
}

/** Produces the model's raw output for the exchange that has just ended. */
type Generate = (
  exchange: { userText: string; assistantText: string },
  signal: AbortSignal,
) => Promise<string>;

const maxUserCharacters = 4000;

/** Collects one turn's exchange and suggests the user's next message, unless it is disposed first. */
export class HostPromptSuggestionTurn {
  readonly #diagnosticContext: Pick<PromptSuggestionInput, 'sessionId' | 'turnId'>;
  readonly #deps: PromptSuggestionDeps;
  readonly #controller = new AbortController();
  #inactiveReason: InactiveReason | undefined;
  #userText: string;
  #assistantText = '';
  #request: { generator: string; startedAt: number } | undefined;
  #subscriptions: (Dispose | undefined)[] = [];

  constructor(input: PromptSuggestionInput, deps: PromptSuggestionDeps) {
    const { promptText, abortSignal, sessionId, turnId } = input;
    this.#deps = deps;
    this.#diagnosticContext = { sessionId, turnId };
    this.#userText = promptText.slice(0, maxUserCharacters);
    if (abortSignal.aborted || !deps.isEnabled()) {
      this.#end(abortSignal.aborted ? 'aborted' : 'disabled');
      return;
    }
    const abort = (): void => this.#end('aborted');
    this.#subscriptions = [
      deps.onDisabled(() => this.#end('disabled')),
      input.onInvalidated?.(abort),
    ];
    abortSignal.addEventListener('abort', abort, { once: true, signal: this.#controller.signal });
  }

  replaceAssistantText(text: string): void {
    if (!this.#inactiveReason) this.#assistantText = text;
  }

  /** Returns the suggestion, or null if there is none or the turn has ended. Throws if the generation fails. */
  async generate(generator: string, run: Generate): Promise<string | null> {
    if (this.#inactiveReason) return null;
    const { signal } = this.#controller;
    this.#request = { generator, startedAt: Date.now() };
    try {
      const output = await run(
        { userText: this.#userText, assistantText: this.#assistantText },
        signal,
      );
      return signal.aborted ? null : parsePromptSuggestionResult(output);
    } catch (error) {
      if (signal.aborted) return null;
      throw error;
    } finally {
      this.#request = undefined;
    }
  }

  dispose(): void {
    this.#inactiveReason ??= 'aborted';
    if (this.#request && !this.#controller.signal.aborted) {
      const { generator, startedAt } = this.#request;
      const fields = { generator, reason: this.#inactiveReason, elapsedMs: Date.now() - startedAt };
      this.#deps.logDiagnostic?.('generation_cancel_requested', {
        ...this.#diagnosticContext,
        ...fields,
      });
    }
    this.#controller.abort();
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe?.();
    this.#userText = '';
    this.#assistantText = '';
  }

  #end(reason: InactiveReason): void {
    this.#inactiveReason ??= reason;
    this.dispose();
  }
}
