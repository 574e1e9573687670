import * as z from 'zod';
import { openEventStream } from '#platform/agent-sdk/model/event-stream.ts';
import { ChatChunks } from '#platform/agent-sdk/model/formats/chat-chunks.ts';
import { toWireName } from '#platform/agent-sdk/model/formats/tool-names.ts';
import { toModelFailure } from '#platform/agent-sdk/model/model-failure.ts';
import { ServerDialect } from '#platform/agent-sdk/model/server-dialect.ts';
import { parseJson } from '#shared/json.ts';
import { type OwnUpstream, sendToOwnServer, toEventStream, withOutputLimit } from './own-server.ts';

const namedFunction = z.looseObject({ function: z.looseObject({ name: z.string() }) });

const messageSchema = z.looseObject({
  tool_calls: z.array(namedFunction.extend({ id: z.string() })).optional(),
});

const streamRequestSchema = z.looseObject({
  stream: z.literal(true),
  messages: z.array(messageSchema),
  tools: z.array(namedFunction).optional(),
  max_tokens: z.number().optional().catch(undefined),
});

type StreamRequest = z.infer<typeof streamRequestSchema>;

/**
 * Stands between an engine and the user's own Chat Completions server, and applies the repairs of our own agent
 * loop. Engines expect the format to be followed to the letter, which few servers do.
 */
export class OwnChatServer {
  /** The key stays with `Upstream`. Stating one makes the dialect learn the server's output limit as well. */
  readonly #dialect = new ServerDialect({ format: 'openai', apiKey: '' });
  #reasoningField: ChatChunks['reasoningField'] = 'reasoning_content';

  /** Sends the request, and again without what the server rejects. Other requests pass unchanged. */
  async exchange(body: Buffer<ArrayBuffer>, upstream: OwnUpstream): Promise<Response> {
    const request = streamRequestSchema.safeParse(parseJson(body.toString())).data;
    if (!request) return upstream.post(body);
    const adapted = {
      ...request,
      messages: request.messages.map((message) => this.#adaptMessage(message)),
      tools: request.tools?.map(withWireName),
    };
    const { max_tokens = 0 } = request;
    const response = await sendToOwnServer(
      {
        dialect: this.#dialect,
        request: withOutputLimit(max_tokens),
        write: (limits) => ({
          ...adapted,
          ...(max_tokens > 0 && { max_tokens: limits.max_tokens }),
        }),
      },
      upstream,
    );
    return response.ok ? toEventStream(this.#repairAnswer(response, request, upstream)) : response;
  }

  #adaptMessage(message: StreamRequest['messages'][number]): object {
    const { reasoning_content: reasoning, ...rest } = message;
    // No server wants reasoning back, except with tool calls.
    if (!message.tool_calls) return rest;
    return {
      ...rest,
      content: message.content || null,
      tool_calls: message.tool_calls.map(withWireName),
      ...(reasoning !== undefined && { [this.#reasoningField]: reasoning }),
    };
  }

  async *#repairAnswer(
    response: Response,
    { messages, tools = [] }: StreamRequest,
    upstream: OwnUpstream,
  ): AsyncGenerator<string, void> {
    const { signal } = upstream;
    const chunks = new ChatChunks({
      usedCallIds: messages.flatMap(({ tool_calls: calls = [] }) => calls.map(({ id }) => id)),
      toolNames: tools.map((tool) => tool.function.name),
    });
    try {
      const events = await openEventStream(response, signal, () => {});
      for await (const chunk of chunks.normalize(events)) {
        if (chunks.reasoningField === 'reasoning') this.#reasoningField = 'reasoning';
        yield JSON.stringify(chunk);
      }
      yield '[DONE]';
    } catch (error) {
      // An engine takes an answer that merely stops for a whole one, or asks again without end.
      if (!signal.aborted) yield upstream.reportBrokenAnswer(toModelFailure(error).reason);
    }
  }
}

function withWireName<Named extends z.infer<typeof namedFunction>>(named: Named): Named {
  return { ...named, function: { ...named.function, name: toWireName(named.function.name) } };
}
