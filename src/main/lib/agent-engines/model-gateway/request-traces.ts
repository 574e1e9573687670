import { agentTraceService } from '#main/lib/observability/traces/agent-trace-service.ts';
import type {
  ModelRequestResult,
  ModelRequestTrace,
} from '#main/lib/observability/traces/receiver/model-request.ts';
import type { ModelSettings } from '#platform/agent-sdk/options.ts';
import { errorCode } from '#shared/errors.ts';
import { modelApiFormats } from '#shared/model-api/model-api-format.ts';
import { turnTransportContextRegistry } from './turn-transport-context.ts';

type Fetch = typeof globalThis.fetch;

const endpoints = Object.values(modelApiFormats).map(({ path }) => `/${path}`);
const timeoutCode = /TIMEOUT|TIMEDOUT|DEADLINE/;

/** Says how a request ended that has thrown. */
export function resultOfFailure(error: unknown, signal?: AbortSignal | null): ModelRequestResult {
  if (signal?.aborted) return 'cancelled';
  const code = errorCode(error) ?? errorCode((error as Error | undefined)?.cause) ?? '';
  return timeoutCode.test(code) ? 'timed_out' : 'failed';
}

/** Returns a `fetch` that adds the model requests of a conversation to the trace of its running turn. */
export function traceModelFetch(fetch: Fetch, subChatId: string): Fetch {
  return async (input, init) => {
    const trace = openTrace(input, init, subChatId);
    if (!trace) return fetch(input, init);
    try {
      const response = await fetch(input, init);
      trace.respond(response);
      if (response.body) return withTracedBody(response, response.body, trace, init?.signal);
      trace.end();
      return response;
    } catch (error) {
      trace.end(resultOfFailure(error, init?.signal));
      throw error;
    }
  };
}

/** Traces the requests to the user's own server, which has a `fetch` of its own. */
export function withTracedServer(settings: ModelSettings, subChatId: string): ModelSettings {
  const { ownKey } = settings;
  if (!ownKey) return settings;
  return { ...settings, ownKey: { ...ownKey, fetch: traceModelFetch(ownKey.fetch, subChatId) } };
}

function openTrace(
  input: Parameters<Fetch>[0],
  { method, body }: RequestInit = {},
  subChatId: string,
): ModelRequestTrace | undefined {
  const turnId = turnTransportContextRegistry.getSnapshot(subChatId)?.turnId;
  // The agent also fetches web pages this way.
  if (turnId === undefined || method !== 'POST' || typeof body !== 'string') return undefined;
  const { pathname } = new URL(input instanceof Request ? input.url : input);
  if (!endpoints.some((endpoint) => pathname.endsWith(endpoint))) return undefined;
  const turn = { sessionId: subChatId, runtimeScopeId: subChatId, turnId };
  return agentTraceService.modelRequest({ ...turn, body });
}

function withTracedBody(
  { status, statusText, headers }: Response,
  body: ReadableStream<Uint8Array>,
  trace: ModelRequestTrace,
  signal: AbortSignal | null | undefined,
): Response {
  const reader = body.getReader();
  const observed = new ReadableStream<Uint8Array>({
    async pull(controller) {
      try {
        const { done, value } = await reader.read();
        if (done) {
          trace.end();
          controller.close();
          return;
        }
        trace.write(value);
        controller.enqueue(value);
      } catch (error) {
        trace.end(resultOfFailure(error, signal));
        throw error;
      }
    },
    // Readers also stop after the last event, without waiting for the end of the stream.
    cancel(reason) {
      trace.end(signal?.aborted ? 'cancelled' : undefined);
      return reader.cancel(reason);
    },
  });
  return new Response(observed, { status, statusText, headers });
}
