import { isRecord } from '#shared/json.ts';
import { concede, isGeneral } from '#shared/model-api/concessions.ts';
import type { MessagesRequest } from '#shared/model-api/messages.ts';
import type { ModelApiFormat } from '#shared/model-api/model-api-format.ts';
import type { ModelFailure } from './model-failure.ts';
import type { ModelServer } from './model-server.ts';

type Body = Record<string, unknown>;

/** Changes a request body after the server has rejected it with a matching message. */
interface Workaround {
  pattern: RegExp;
  apply: (body: Body) => Body;
}

const workarounds: Record<ModelApiFormat, Workaround[]> = {
  anthropic: [],
  openai: [
    {
      pattern: /use .?max_completion_tokens|max_tokens.? is not supported/i,
      apply: ({ max_tokens, ...body }) => ({ ...body, max_completion_tokens: max_tokens }),
    },
    { pattern: /stream_options|include_usage/, apply: without('stream_options') },
    { pattern: /reasoning.?effort|not support thinking/i, apply: without('reasoning_effort') },
    {
      // These servers want the field even for a step in which the model did not reason.
      pattern: /missing.*reasoning_content|reasoning_content.*(?:missing|passed back|required)/i,
      apply: inToolCalls((message) => ({ reasoning_content: '', ...message })),
    },
    {
      pattern: /^(?!.*(?:missing|passed back|required)).*\breasoning(?:_content)?\b(?!.effort)/is,
      apply: inToolCalls(without('reasoning', 'reasoning_content')),
    },
  ],
  openai_responses: [
    {
      pattern: /reasoning.summar/i,
      apply: (body) =>
        isRecord(body.reasoning)
          ? { ...body, reasoning: without('summary')(body.reasoning) }
          : body,
    },
    { pattern: /reasoning.effort|'reasoning'/i, apply: without('reasoning') },
    { pattern: /encrypted.content.*not supported|'include'/i, apply: without('include') },
  ],
};

/**
 * Remembers how one server wants to be asked. Servers do not announce which optional fields they accept or how long
 * an answer may be; they reject the request and name the reason.
 */
export class ServerDialect {
  readonly #format: ModelApiFormat;
  readonly #isDirect: boolean;
  readonly #workarounds = new Set<Workaround>();
  readonly #refusals = new Set<string>();
  #usesBearer: boolean;

  constructor({ format, apiKey }: Pick<ModelServer, 'format' | 'apiKey'>) {
    this.#format = format;
    this.#isDirect = apiKey !== undefined;
    this.#usesBearer = format !== 'anthropic';
  }

  keyHeaders(apiKey: string): Record<string, string> {
    if (apiKey === '') return {};
    return this.#usesBearer ? { authorization: `Bearer ${apiKey}` } : { 'x-api-key': apiKey };
  }

  /** Switches the header that carries the key. Returns false if the format has only one. */
  switchKeyHeader(): boolean {
    if (this.#format !== 'anthropic') return false;
    this.#usesBearer = !this.#usesBearer;
    return true;
  }

  adaptRequest(request: MessagesRequest): MessagesRequest {
    return [...this.#refusals].reduce(concede, request);
  }

  adaptBody(body: object): object {
    return [...this.#workarounds].reduce((adapted, { apply }) => apply(adapted), body as Body);
  }

  /** Returns true if the rejection has taught `adaptBody` something new. */
  learnWorkaround({ kind, reason }: ModelFailure): boolean {
    if (kind !== 'invalid-request') return false;
    const workaround = workarounds[this.#format].find(
      (known) => !this.#workarounds.has(known) && known.pattern.test(reason),
    );
    if (workaround) this.#workarounds.add(workaround);
    return workaround !== undefined;
  }

  /** Learns from a rejection. Returns the request to send next, or undefined if no workaround is left. */
  learn(request: MessagesRequest, failure: ModelFailure): MessagesRequest | undefined {
    const { kind, reason } = failure;
    if (kind !== 'invalid-request') return undefined;
    if (this.learnWorkaround(failure)) return request;
    // The gateway makes these concessions itself.
    if (!this.#isDirect) return undefined;
    const next = concede(request, reason);
    const isShorter = next.max_tokens < request.max_tokens;
    if (next === request || (this.#format !== 'anthropic' && !isShorter)) return undefined;
    if (isGeneral(reason)) this.#refusals.add(reason);
    return next;
  }
}

function without(...fields: string[]): (record: Body) => Body {
  return (record) =>
    Object.fromEntries(Object.entries(record).filter(([name]) => !fields.includes(name)));
}

/** Applies `change` to each assistant message of a Chat Completions body that calls tools. */
function inToolCalls(change: (message: Body) => Body): (body: Body) => Body {
  return (body) => ({
    ...body,
    messages: (body.messages as Body[]).map((message) =>
      message.tool_calls ? change(message) : message,
    ),
  });
}
