import { createOpenAI } from '@ai-sdk/openai';
import type { MessageStreamEvent, MessagesRequest } from '#shared/model-api/messages.ts';
import type { ModelSettings } from '../../options.ts';
import type { PostRequest } from '../event-stream.ts';
import { streamThroughLibrary } from './library-stream.ts';
import { normalizeResponseEvents } from './response-events.ts';
import { toMessageEvents } from './to-events.ts';
import { toCallOptions } from './to-prompt.ts';

export function streamResponses(
  request: MessagesRequest,
  post: PostRequest,
  { reasoningEffort }: ModelSettings,
): AsyncIterable<MessageStreamEvent> {
  const options = toCallOptions(request);
  const reasoning = reasoningEffort && {
    reasoningEffort,
    reasoningSummary: 'auto',
    // The library recognises reasoning models only by the names of one vendor.
    forceReasoning: true,
  };
  const parts = streamThroughLibrary({
    createModel: (connection) => createOpenAI(connection).responses(request.model),
    options: {
      ...options,
      // In strict mode, the default of this format, the model must fill in every optional parameter.
      tools: options.tools?.map((tool) => ({ ...tool, strict: false })),
      // The server stores nothing, so every request carries the whole conversation with its encrypted reasoning.
      providerOptions: { openai: { store: false, ...reasoning } },
    },
    post,
    normalize,
  });
  return toMessageEvents(parts, {
    format: 'openai_responses',
    request,
    metadataOf: (block, metadata) => (block === 'thinking' ? metadata : undefined),
  });
}

/** Servers of open models send the reasoning itself, but the library reads only summaries. */
async function* normalize(events: AsyncIterable<string>): AsyncGenerator<object, void> {
  for await (const event of normalizeResponseEvents(events)) {
    yield event.type === 'response.reasoning_text.delta'
      ? { ...event, type: 'response.reasoning_summary_text.delta', summary_index: 0 }
      : event;
  }
}
