import type {
  ContentBlock,
  MessagesResponse,
  MessageStreamEvent,
} from '#shared/model-api/messages.ts';
import type { AnswerFormat, WireEvent } from './answer-writer.ts';
import { listFunctions, type ResponsesRequest } from './responses-request.ts';

type Delta = Extract<MessageStreamEvent, { type: 'content_block_delta' }>['delta'];
type OutputItem = { id: string; [field: string]: unknown };

/** Returns the format that writes an answer as the Responses API does. */
export function responsesFormat(request: ResponsesRequest): AnswerFormat {
  const itemOf = (block: ContentBlock, message: MessagesResponse, index: number): OutputItem =>
    toItem(block, `${message.id}_${index}`, request);

  const toBody = (message: MessagesResponse) => {
    const { input_tokens, output_tokens } = message.usage;
    const isCutShort = message.stop_reason === 'max_tokens';
    return {
      id: `resp_${message.id}`,
      object: 'response',
      created_at: Math.floor(Date.now() / 1000),
      model: message.model,
      status: isCutShort ? 'incomplete' : 'completed',
      incomplete_details: isCutShort ? { reason: 'max_output_tokens' } : null,
      output: message.content.map((block, index) => itemOf(block, message, index)),
      usage: {
        input_tokens,
        output_tokens,
        total_tokens: (input_tokens ?? 0) + (output_tokens ?? 0),
      },
    };
  };

  const toEvents = (event: MessageStreamEvent, message: MessagesResponse): WireEvent[] => {
    if (event.type === 'content_block_delta') {
      const item_id = `${message.id}_${event.index}`;
      return [{ ...toDeltaEvent(event.delta), output_index: event.index, item_id }];
    }
    const response = toBody(message);
    switch (event.type) {
      case 'message_start': {
        const started = { ...response, status: 'in_progress', output: [], usage: null };
        return [{ type: 'response.created', response: started }];
      }
      case 'content_block_start': {
        const item = itemOf(event.content_block, message, event.index);
        const opened = { ...item, ...('arguments' in item && { arguments: '' }) };
        return [{ type: 'response.output_item.added', output_index: event.index, item: opened }];
      }
      case 'content_block_stop': {
        const item = response.output[event.index];
        return [{ type: 'response.output_item.done', output_index: event.index, item }];
      }
      case 'message_stop':
        return [{ type: `response.${response.status}`, response }];
      case 'error': {
        const error = { code: 'server_error', message: event.error.message };
        return [{ type: 'response.failed', response: { ...response, status: 'failed', error } }];
      }
      case 'message_delta':
      case 'ping':
        return [];
    }
  };
  return { toBody, toEvents };
}

function toItem(block: ContentBlock, id: string, request: ResponsesRequest): OutputItem {
  if (block.type === 'thinking') {
    const summary = block.thinking ? [{ type: 'summary_text', text: block.thinking }] : [];
    return { id, type: 'reasoning', summary };
  }
  if (block.type === 'tool_use') {
    const known = listFunctions(request).find(({ flatName }) => flatName === block.name);
    const { name = block.name, namespace } = known ?? {};
    const call = { call_id: block.id, name, namespace, arguments: JSON.stringify(block.input) };
    return { id, type: 'function_call', status: 'completed', ...call };
  }
  const text = block.type === 'text' ? block.text : '';
  const content = text ? [{ type: 'output_text', text, annotations: [] }] : [];
  return { id, type: 'message', role: 'assistant', status: 'completed', content };
}

function toDeltaEvent(delta: Delta): WireEvent {
  if (delta.type === 'thinking_delta') {
    return {
      type: 'response.reasoning_summary_text.delta',
      summary_index: 0,
      delta: delta.thinking,
    };
  }
  if (delta.type === 'input_json_delta') {
    return { type: 'response.function_call_arguments.delta', delta: delta.partial_json };
  }
  const text = delta.type === 'text_delta' ? delta.text : '';
  return { type: 'response.output_text.delta', content_index: 0, delta: text };
}
