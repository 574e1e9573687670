import { lookupTable } from '#shared/lookup-table.ts';

/** The reason for an answer that has filled the context window, in Chat Completions as in Messages. */
export const fullWindowReason = 'model_context_window_exceeded';

/** Maps the reasons with which real servers end a whole answer to those of the Chat Completions format. */
const finishReasons = lookupTable<string>({
  stop: 'stop',
  stop_sequence: 'stop',
  end_turn: 'stop',
  complete: 'stop',
  eos: 'stop',
  eos_token: 'stop',
  length: 'length',
  max_tokens: 'length',
  max_length: 'length',
  tool_calls: 'tool_calls',
  tool_call: 'tool_calls',
  tool_use: 'tool_calls',
  function_call: 'tool_calls',
  content_filter: 'content_filter',
  refusal: 'content_filter',
  safety: 'content_filter',
  sensitive: 'content_filter',
  model_length: fullWindowReason,
  [fullWindowReason]: fullWindowReason,
});

/** Returns undefined for any other reason, such as "network_error", with which a server breaks off its answer. */
export function readFinishReason(reason: string): string | undefined {
  return finishReasons[reason.toLowerCase()];
}
