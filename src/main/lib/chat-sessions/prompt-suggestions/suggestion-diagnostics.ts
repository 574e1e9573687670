import { buildPromptSuggestionDiagnosticFields } from '#main/lib/agent-engines/diagnostics/suggestion-fields.ts';
import type { SuggestionToken } from '#shared/chat-session/prompt-suggestions.ts';
import { errorCode, errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

type Context = Partial<SuggestionToken>;
type Fields = Record<string, unknown>;

const readOperations = ['get-active', 'get-state', 'is-current'];

/** Logs an event with its identifiers and counters. It never logs a text. */
export function logPromptSuggestionDiagnostic(
  log: CategoryLogger,
  event: string,
  context: Context,
  fields: Fields = {},
): void {
  const base = { ...context, turnId: context.canonicalSourceTurnId };
  log.info(event, buildPromptSuggestionDiagnosticFields(base, fields));
}

/** Logs the service's events, leaving out the repetitions that frequent reads would cause. */
export class SuggestionDiagnostics {
  readonly #log: CategoryLogger;
  readonly #mainEpoch: string;
  readonly #lastReadFailures = new Map<string, string>();

  constructor({ log, mainEpoch }: { log: CategoryLogger; mainEpoch: string }) {
    this.#log = log;
    this.#mainEpoch = mainEpoch;
  }

  log(event: string, context: Context, fields: Fields): void {
    logPromptSuggestionDiagnostic(
      this.#log,
      event,
      { mainEpoch: this.#mainEpoch, ...context },
      fields,
    );
  }

  failed(operation: string, error: unknown, context: Context = {}): void {
    const fields = { reason: operation, errorType: errorName(error), errorCode: errorCode(error) };
    if (context.jobId && readOperations.includes(operation)) {
      const key = failureKey(operation, context);
      const failure = JSON.stringify([fields, context.jobId, context.inputRevision]);
      if (this.#lastReadFailures.get(key) === failure) return;
      this.#lastReadFailures.set(key, failure);
    }
    this.log('service.error', context, fields);
  }

  /** Logs the outcome of a successful read, if it differs from the state's last one. */
  displayDiagnostic(
    state: { lastDisplayDiagnostic?: string },
    event: string,
    context: Context,
    fields: { reason?: string; suggestionId?: string },
  ): void {
    this.#lastReadFailures.delete(failureKey('get-active', context));
    const { inputRevision, jobId } = context;
    const outcome = JSON.stringify([
      event,
      fields.reason,
      inputRevision,
      jobId,
      fields.suggestionId,
    ]);
    if (state.lastDisplayDiagnostic === outcome) return;
    state.lastDisplayDiagnostic = outcome;
    this.log(event, context, fields);
  }
}

function failureKey(operation: string, { chatId, subChatId }: Context): string {
  return JSON.stringify([operation, chatId, subChatId]);
}
