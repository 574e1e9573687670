import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import { parseJson } from '#shared/json.ts';
import type { Attributes } from '../attributes.ts';
import { upstreamCorrelationAttributes } from '../outcomes.ts';

export type ModelRequestResult = 'succeeded' | 'failed' | 'timed_out' | 'cancelled';

/** Follows one request to a model. Nothing of what is said is kept. */
export interface ModelRequestTrace {
  respond: (response: Pick<Response, 'status' | 'headers'>) => void;
  /** Reads the token counts out of the response as it passes. */
  write: (chunk: Uint8Array) => void;
  /** Finishes the span. Later calls do nothing. */
  end: (result?: ModelRequestResult) => void;
}

interface RequestOptions {
  /** The beginning of the request's body, which names the model. */
  body?: Uint8Array | string;
  /** Says that the request belongs to a side task, such as a title. */
  isAuxiliary?: boolean;
  now: () => number;
  onEnd: (span: {
    startMs: number;
    endMs: number;
    attributes: Attributes;
    status: ReadableSpan['status'];
  }) => void;
}

const usageRecord = /"usage(?:Metadata)?":\s*(\{(?:[^{}]|\{[^{}]*\})*\})/g;
const modelName = /"model":\s*"([\w.:/@-]{1,200})"/;
const longestRecord = 4096;
/** Matches the last event of a stream, after which readers hang up. */
const streamEnd = /"message_stop"|"response\.completed"|\ndata: ?\[DONE\]/;
/** The names of the counts in the formats of model servers. */
const tokenNames: Readonly<Record<string, readonly string[]>> = {
  input_tokens: ['input_tokens', 'prompt_tokens', 'promptTokenCount'],
  output_tokens: ['output_tokens', 'completion_tokens', 'candidatesTokenCount'],
  total_tokens: ['total_tokens', 'totalTokenCount'],
  cache_read_tokens: ['cache_read_input_tokens', 'cached_tokens', 'cachedContentTokenCount'],
  cache_write_tokens: ['cache_creation_input_tokens'],
  reasoning_tokens: ['reasoning_tokens', 'thoughtsTokenCount'],
};

export function createModelRequestTrace(options: RequestOptions): ModelRequestTrace {
  const { now, onEnd, body = '', isAuxiliary = false } = options;
  const startMs = now();
  const start = Buffer.from(body.slice(0, longestRecord)).toString('latin1');
  const model = modelName.exec(start)?.[1];
  const attributes: Attributes = {
    'nk.llm.purpose': isAuxiliary ? 'utility' : 'agent',
    'nk.execution.result_source': 'model_proxy',
    ...(model && { 'gen_ai.request.model': model }),
  };
  let status = 0;
  let tail = '';
  let isComplete = false;
  let hasEnded = false;
  return {
    respond(response) {
      status = response.status;
      Object.assign(
        attributes,
        upstreamCorrelationAttributes(Object.fromEntries(response.headers)),
      );
      if (status >= 400) attributes['nk.error.http_status'] = status;
    },
    write(chunk) {
      const text = tail + Buffer.from(chunk).toString('latin1');
      for (const [, record = ''] of text.matchAll(usageRecord)) readUsage(record, attributes);
      isComplete ||= streamEnd.test(text);
      tail = text.slice(-longestRecord);
    },
    end(reported) {
      if (hasEnded) return;
      hasEnded = true;
      const result =
        (isComplete ? undefined : reported) ?? (status >= 400 ? 'failed' : 'succeeded');
      attributes['nk.execution.result'] = result;
      if (result === 'timed_out') {
        attributes['nk.error.kind'] = 'timeout';
        attributes['nk.error.code'] = 'UPSTREAM_TIMEOUT';
      }
      const isFailure = result === 'failed' || result === 'timed_out';
      const code = isFailure ? 2 : result === 'succeeded' ? 1 : 0;
      onEnd({ startMs, endMs: now(), attributes, status: { code } });
    },
  };
}

function readUsage(record: string, attributes: Attributes): void {
  const counts = new Map<string, unknown>();
  // The counts of details stand one level deeper.
  const collect = (value: unknown): void => {
    for (const [name, count] of Object.entries(value ?? {})) {
      if (typeof count === 'object') collect(count);
      else counts.set(name, count);
    }
  };
  collect(parseJson(record));
  for (const [target, names] of Object.entries(tokenNames)) {
    const count = names.map((name) => counts.get(name)).find((value) => Number.isInteger(value));
    if (typeof count === 'number') attributes[`gen_ai.usage.${target}`] = count;
  }
}
