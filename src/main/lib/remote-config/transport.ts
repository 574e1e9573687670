import { createParser } from 'eventsource-parser';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';

/** A configuration is a few kilobytes, so a larger answer is a fault of the server. */
const maxAnswerBytes = 4 * 1024 * 1024;

/** The server sends a comment every 20 seconds, so a longer silence means that the connection is lost. */
const streamIdleTimeoutMs = 60_000;

/** Returns whether tokens and policies may travel to or from the URL. */
export function isSecureUrl({ protocol, hostname }: URL): boolean {
  return protocol === 'https:' || (protocol === 'http:' && isLoopbackHost(hostname));
}

/** Throws an `ApiHttpError` unless the status is a success. */
export async function assertOk(response: Response): Promise<void> {
  if (response.ok) return;
  await response.body?.cancel();
  throw new ApiHttpError({ status: response.status, headers: response.headers, data: undefined });
}

/** Parses a JSON body. Throws if it is malformed or too large. */
export async function readJsonAnswer(response: Response): Promise<unknown> {
  return JSON.parse(new TextDecoder().decode(await readBoundedBody(response, maxAnswerBytes)));
}

/**
 * Yields the `data` of the server-sent events that arrive together. Throws if an event is too large or the server
 * falls silent. Request the stream without an idle time-out: the HTTP library would check it twice a second for as
 * long as it is open.
 */
export async function* readServerEventBatches(response: Response): AsyncGenerator<string[], void> {
  const received: string[] = [];
  const parser = createParser({
    onEvent: ({ data }) => received.push(data),
    onError: (error) => {
      if (error.type === 'max-buffer-size-exceeded') throw error;
    },
    maxBufferSize: maxAnswerBytes,
  });
  const decoder = new TextDecoder();
  const reader = response.body?.getReader();
  if (!reader) return;
  try {
    for (;;) {
      const what = 'The next sign of life from the server';
      const chunk = await withDeadline(streamIdleTimeoutMs, () => reader.read(), { what });
      if (chunk.done) return;
      parser.feed(decoder.decode(chunk.value, { stream: true }));
      if (received.length > 0) yield received.splice(0);
    }
  } finally {
    await reader.cancel();
  }
}

/** Yields the `data` of each server-sent event, as `readServerEventBatches` does. */
export async function* readServerEvents(response: Response): AsyncGenerator<string, void> {
  for await (const events of readServerEventBatches(response)) yield* events;
}

/** Returns the delay after `failures` consecutive failures. The last delay repeats. */
export function retryDelay(delaysMs: readonly number[], failures: number): number | undefined {
  return delaysMs[Math.min(failures, delaysMs.length) - 1];
}
