import type {
  LanguageModelV3,
  LanguageModelV3CallOptions,
  LanguageModelV3StreamPart,
} from '@ai-sdk/provider';
import type { PostRequest } from '../event-stream.ts';

interface LibraryCall {
  createModel: (connection: {
    baseURL: string;
    apiKey: string;
    fetch: typeof globalThis.fetch;
  }) => LanguageModelV3;
  options: LanguageModelV3CallOptions;
  post: PostRequest;
  /** Repairs the server's events for the library. Throws if they report an error or end too early. */
  normalize: (events: AsyncIterable<string>) => AsyncGenerator<object, void>;
}

/**
 * Streams one answer through a translating library. The library only writes the request body and reads the events:
 * `post` does the HTTP, so credentials, errors, time-outs and size limits work alike in all formats.
 */
export async function* streamThroughLibrary(
  call: LibraryCall,
): AsyncGenerator<LanguageModelV3StreamPart, void> {
  const failures: unknown[] = [];
  const fetch: typeof globalThis.fetch = async (_url, init) => {
    const encoder = new TextEncoder();
    const events = exchange(call, JSON.parse(init?.body as string) as object, failures);
    const body = new ReadableStream<Uint8Array>({
      async pull(controller) {
        const { done, value } = await events.next();
        if (done) controller.close();
        else controller.enqueue(encoder.encode(`data: ${JSON.stringify(value)}\n\n`));
      },
    });
    return new Response(body, { headers: { 'content-type': 'text/event-stream' } });
  };
  const model = call.createModel({ baseURL: 'http://unused.invalid', apiKey: 'unused', fetch });
  const { stream } = await model.doStream(call.options);
  for await (const part of stream) {
    if (failures.length > 0 && ['error', 'finish', 'tool-call'].includes(part.type)) break;
    yield part;
  }
  if (failures.length > 0) throw failures[0];
}

/** Records a failure instead of throwing it, because a failed stream discards the text that is still queued in it. */
async function* exchange({ post, normalize }: LibraryCall, body: object, failures: unknown[]) {
  try {
    yield* normalize(await post(body));
  } catch (error) {
    failures.push(error);
  }
}
