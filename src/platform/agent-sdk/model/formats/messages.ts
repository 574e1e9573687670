import { parseJson } from '#shared/json.ts';
import {
  type MessageStreamEvent,
  type MessagesRequest,
  messageStreamEventSchema,
} from '#shared/model-api/messages.ts';
import { type PostRequest, cutStreamFailure } from '../event-stream.ts';
import { failureOfStreamError } from '../model-failure.ts';

export async function* streamMessages(
  request: MessagesRequest,
  post: PostRequest,
): AsyncGenerator<MessageStreamEvent, void> {
  for await (const data of await post({ ...request, stream: true })) {
    // Newer servers may send events that we do not know.
    const event = messageStreamEventSchema.safeParse(parseJson(data)).data;
    if (!event) continue;
    if (event.type === 'error') throw failureOfStreamError(event.error);
    yield event;
    if (event.type === 'message_stop') return;
  }
  throw cutStreamFailure();
}
