import { createOpenAICompatible } from '@ai-sdk/openai-compatible';
import type { LanguageModelV3Message, SharedV3ProviderMetadata } from '@ai-sdk/provider';
import type { MessageStreamEvent, MessagesRequest } from '#shared/model-api/messages.ts';
import type { ModelSettings } from '../../options.ts';
import type { PostRequest } from '../event-stream.ts';
import { ChatChunks } from './chat-chunks.ts';
import { streamThroughLibrary } from './library-stream.ts';
import { toMessageEvents } from './to-events.ts';
import { toCallOptions } from './to-prompt.ts';

const provider = 'chat';

export function streamChatCompletions(
  request: MessagesRequest,
  post: PostRequest,
  { reasoningEffort }: ModelSettings,
): AsyncIterable<MessageStreamEvent> {
  const chunks = new ChatChunks();
  const options = toCallOptions(request);
  const parts = streamThroughLibrary({
    createModel: (connection) =>
      createOpenAICompatible({ ...connection, name: provider, includeUsage: true }).chatModel(
        request.model,
      ),
    options: {
      ...options,
      prompt: options.prompt.map(withReasoningField),
      providerOptions: { [provider]: { reasoningEffort } },
    },
    post,
    normalize: (events) => chunks.normalize(events),
  });
  return toMessageEvents(parts, {
    format: 'openai',
    request,
    metadataOf: (block, metadata): SharedV3ProviderMetadata | undefined => {
      if (block === 'thinking') return { [provider]: { field: chunks.reasoningField } };
      // The library reports a call's thought signature under our name, but reads it back under this one.
      const signature = metadata?.[provider];
      return signature && { google: signature };
    },
  });
}

/** Sends reasoning back in the field in which it came, and only with tool calls: no server wants it otherwise. */
function withReasoningField(message: LanguageModelV3Message): LanguageModelV3Message {
  if (message.role !== 'assistant') return message;
  const reasoning = message.content.filter((part) => part.type === 'reasoning');
  const content = message.content.filter((part) => part.type !== 'reasoning');
  const field = reasoning[0]?.providerOptions?.[provider]?.field;
  if (typeof field !== 'string' || !content.some((part) => part.type === 'tool-call')) {
    return { ...message, content };
  }
  const text = reasoning.map((part) => part.text).join('');
  return { ...message, content, providerOptions: { openaiCompatible: { [field]: text } } };
}
