import { Readable } from 'node:stream';
import { isRecord } from '#shared/json.ts';
import type { TestChat } from './test-chat.ts';

export interface EchoAnswer {
  text: string;
  /** Milliseconds that the answer takes. */
  duration?: number;
  /** Makes the model run this command. */
  command?: string;
  isBackground?: boolean;
}

/** Returns the text that a request's user messages hold, without tool results. */
function readUserTexts(body: string): string[] {
  const { messages } = JSON.parse(body) as { messages: { role: string; content: unknown }[] };
  return messages.flatMap(({ role, content }) => {
    if (role !== 'user') return [];
    if (!Array.isArray(content)) return String(content);
    const blocks: unknown[] = content;
    return blocks.map((block) =>
      isRecord(block) && typeof block.text === 'string' ? block.text : '',
    );
  });
}

/** Replaces the model by a function of what the user has said. */
export function installEchoModel(chat: TestChat, answer: (said: string[]) => EchoAnswer): void {
  const { fetch: original } = chat.network;
  let count = 0;
  chat.network.fetch = async (input, init) => {
    const url = new URL(input instanceof Request ? input.url : input);
    if (url.pathname !== '/v1/messages') return original(input, init);
    const events = describeAnswer(answer(readUserTexts(init?.body as string)), `answer-${count++}`);
    const stream = Readable.toWeb(Readable.from(encode(events, init?.signal)));
    return new Response(stream as ReadableStream, {
      headers: { 'content-type': 'text/event-stream' },
    });
  };
}

type Event = { type: string; pause?: number } & Record<string, unknown>;

async function* encode(events: Event[], signal?: AbortSignal | null): AsyncGenerator<Uint8Array> {
  for (const { pause = 0, ...event } of events) {
    await new Promise((resolve) => setTimeout(resolve, pause));
    signal?.throwIfAborted();
    yield new TextEncoder().encode(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
  }
}

function describeAnswer(
  { text, duration = 0, command, isBackground = false }: EchoAnswer,
  id: string,
): Event[] {
  const input = { command, run_in_background: isBackground };
  const message = { id, type: 'message', role: 'assistant', model: 'echo', content: [] };
  return [
    { type: 'message_start', message: { ...message, stop_reason: null, usage: {} } },
    { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
    ...text.split(/(?<= )/).map((word, _, { length }) => {
      const delta = { type: 'text_delta', text: word };
      return { type: 'content_block_delta', index: 0, delta, pause: duration / length };
    }),
    { type: 'content_block_stop', index: 0 },
    ...(command
      ? [
          {
            type: 'content_block_start',
            index: 1,
            content_block: { type: 'tool_use', id: `call-${id}`, name: 'Bash', input },
          },
          { type: 'content_block_stop', index: 1 },
        ]
      : []),
    { type: 'message_delta', delta: { stop_reason: command ? 'tool_use' : 'end_turn' }, usage: {} },
    { type: 'message_stop' },
  ];
}
