import { isRecord, parseJson } from '#shared/json.ts';
import {
  type MessageStreamEvent,
  type MessagesRequest,
  messageStreamEventSchema,
} from '#shared/model-api/messages.ts';
import { type PostRequest, cutStreamFailure } from '../event-stream.ts';
import {
  failureOfStreamError,
  missingCallFailure,
  unreadableAnswerFailure,
} from '../model-failure.ts';

export async function* streamMessages(
  request: MessagesRequest,
  post: PostRequest,
): AsyncGenerator<MessageStreamEvent, void> {
  let hasCalls = false;
  for await (const data of await post({ ...request, stream: true })) {
    const event = readEvent(data);
    if (!event) continue;
    if (event.type === 'content_block_start') hasCalls ||= event.content_block.type === 'tool_use';
    if (event.type === 'message_delta' && event.delta.stop_reason === 'tool_use' && !hasCalls) {
      throw missingCallFailure();
    }
    yield event;
    if (event.type === 'message_stop') return;
  }
  throw cutStreamFailure();
}

/** Returns undefined for what newer servers may add. Throws if content that we know cannot be read. */
function readEvent(data: string): MessageStreamEvent | undefined {
  const value = parseJson(data);
  if (!isRecord(value)) return undefined;
  // Small servers leave out the error's type.
  if (value.type === 'error') throw failureOfStreamError(value.error ?? value);
  const { data: event, error } = messageStreamEventSchema.safeParse(value);
  const isUnknown = error?.issues.every(({ code }) => code === 'invalid_union');
  if (event || isUnknown || !String(value.type).startsWith('content_block_')) return event;
  throw unreadableAnswerFailure(data);
}
