import type { MessageStreamEvent, MessagesRequest } from '#shared/model-api/messages.ts';
import type { ModelApiFormat } from '#shared/model-api/model-api-format.ts';
import type { ModelSettings } from '../../options.ts';
import type { PostRequest } from '../event-stream.ts';
import { streamMessages } from './messages.ts';

/** Sends a Messages request in one wire format and yields Messages events. Throws if the answer is incomplete. */
type StreamAnswer = (
  request: MessagesRequest,
  post: PostRequest,
  model: ModelSettings,
) => AsyncIterable<MessageStreamEvent>;

/** Returns the implementation of a format. The translating libraries load at first use. */
export async function loadFormat(format: ModelApiFormat): Promise<StreamAnswer> {
  switch (format) {
    case 'anthropic':
      return streamMessages;
    case 'openai':
      return (await import('./chat-completions.ts')).streamChatCompletions;
    case 'openai_responses':
      return (await import('./responses.ts')).streamResponses;
  }
}
