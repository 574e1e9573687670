import type { MessagesRequest } from '#shared/model-api/messages.ts';
import { AnswerBuilder } from './model/answer-builder.ts';
import type { ModelClient, StreamOptions } from './model/model-client.ts';
import { ModelFailure, cutAnswerFailure } from './model/model-failure.ts';

/** Sends a request that asks for a summary and returns the summary. Throws if the model writes none. */
export async function requestSummary(
  client: ModelClient,
  request: MessagesRequest,
  options: StreamOptions,
): Promise<string> {
  const send = async (sent: MessagesRequest): Promise<AnswerBuilder> => {
    const builder = new AnswerBuilder();
    for await (const event of client.stream(sent, options)) builder.add(event);
    return builder;
  };
  let reply = await send(request);
  // Setting `tool_choice` invalidates the server's prompt cache, so it is only the fallback.
  if (request.tools && reply.answer.content.some(({ type }) => type === 'tool_use')) {
    reply = await send({ ...request, tool_choice: { type: 'none' } });
  }
  if (reply.answer.stop_reason === 'model_context_window_exceeded') throw cutAnswerFailure(true);
  const text = reply.partialText.trim();
  if (text === '') throw new ModelFailure('server-error', 'The model wrote no summary');
  return text;
}
