import type { MessagesRequest } from '#shared/model-api/messages.ts';
import { AnswerBuilder } from './model/answer-builder.ts';
import type { ModelClient, StreamOptions } from './model/model-client.ts';
import { ModelFailure, cutAnswerFailure } from './model/model-failure.ts';

const maxContinuations = 3;
const goOn = 'The summary reached its greatest length. Go on exactly where it stopped.';
const noTool = { type: 'none' } as const;

/**
 * Sends a request that asks for a summary and returns the whole summary. Throws if the model writes none, or
 * does not come to its end.
 */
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
    reply = await send({ ...request, tool_choice: noTool });
  }
  if (reply.answer.stop_reason === 'model_context_window_exceeded') throw cutAnswerFailure(true);
  let text = reply.partialText;
  for (let round = 0; round < maxContinuations; round++) {
    if (reply.answer.stop_reason !== 'max_tokens' || text.trim() === '') break;
    const messages: MessagesRequest['messages'] = [
      ...request.messages,
      { role: 'assistant', content: text.trimEnd() },
      { role: 'user', content: goOn },
    ];
    reply = await send({ ...request, messages, ...(request.tools && { tool_choice: noTool }) });
    text += reply.partialText;
  }
  if (reply.answer.stop_reason === 'max_tokens') throw cutAnswerFailure(false);
  text = text.trim();
  if (text === '') throw new ModelFailure('server-error', 'The model wrote no summary');
  return text;
}
