import { errorMessage } from '#shared/errors.ts';
import type { SdkResultMessage } from '#shared/model-api/sdk-messages.ts';
import type { AgentOutcome } from './agent-loop.ts';
import { ModelFailure } from './model/model-failure.ts';

export type TurnEnd = Omit<SdkResultMessage, 'type' | 'duration_ms' | 'session_id' | 'uuid'>;

export function endOf({ end, text, steps, usage, stopReason }: AgentOutcome): TurnEnd {
  const facts = { num_turns: steps, usage, stop_reason: stopReason };
  if (end === 'completed') return { subtype: 'success', is_error: false, result: text, ...facts };
  if (end === 'max-turns') {
    const errors = [`The agent stopped after ${steps} steps`];
    return { subtype: 'error_max_turns', is_error: true, errors, ...facts };
  }
  // Somebody refused a call and wanted the turn to end with it.
  return {
    subtype: 'error',
    is_error: true,
    errors: text ? [text] : [],
    terminal_reason: 'interrupted',
    ...facts,
  };
}

export function endOfFailure(error: unknown, signal: AbortSignal): TurnEnd {
  const facts = { subtype: 'error', is_error: true, num_turns: 0 };
  if (signal.aborted) return { ...facts, errors: [], terminal_reason: 'interrupted' };
  if (!(error instanceof ModelFailure)) return { ...facts, errors: [errorMessage(error)] };
  return {
    ...facts,
    errors: [error.reason],
    terminal_reason: error.kind,
    error_source: error.source,
  };
}

/** The answer to a wish for compaction when there is nothing to make shorter. */
export const nothingToCompact: TurnEnd = {
  subtype: 'error',
  is_error: true,
  num_turns: 0,
  errors: ['Compaction returned no result (status=7).'],
};
