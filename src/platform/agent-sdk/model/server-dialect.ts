import { isRecord } from '#shared/json.ts';
import { concede, isGeneral } from '#shared/model-api/concessions.ts';
import type { MessagesRequest } from '#shared/model-api/messages.ts';
import type { ModelApiFormat } from '#shared/model-api/model-api-format.ts';
import type { ModelFailure } from './model-failure.ts';
import { digestOf } from './formats/tool-names.ts';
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
      pattern:
        /missing.{0,300}reasoning_content|reasoning_content.{0,300}(?:missing|passed back|required)/i,
      apply: inToolCalls((message) => ({ reasoning_content: '', ...message })),
    },
    {
      pattern: /^(?!.*(?:missing|passed back|required)).*\breasoning(?:_content)?\b(?!.effort)/is,
      apply: inToolCalls(without('reasoning', 'reasoning_content')),
    },
    { pattern: /unexpected role .?user.? after role .?tool/i, apply: answerToolResults },
    { pattern: /tool call id .{0,300}length of 9/i, apply: shortenCallIds },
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
    { pattern: /encrypted.content.{0,300}not supported|'include'/i, apply: without('include') },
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
  /** The encrypted reasoning of the latest request. */
  #sentReasoning: unknown[] = [];
  /** Encrypted reasoning that the server could not read, because another account's model wrote it. */
  readonly #foreignReasoning = new Set<unknown>();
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

  adaptBody(body: Body): Body {
    const own = this.#format === 'openai_responses' ? this.#withOwnReasoning(body) : body;
    return [...this.#workarounds].reduce((adapted, { apply }) => apply(adapted), own);
  }

  #withOwnReasoning(body: Body): Body {
    if (!Array.isArray(body.input)) return body;
    const input = (body.input as Body[]).filter(
      ({ encrypted_content: content }) => !this.#foreignReasoning.has(content),
    );
    this.#sentReasoning = input.map((item) => item.encrypted_content).filter(Boolean);
    return { ...body, input };
  }

  #forgetForeignReasoning(reason: string): boolean {
    const isForeign = /encrypted.content.{0,300}(?:verified|decrypted|match)/i.test(reason);
    if (!isForeign || this.#sentReasoning.length === 0) return false;
    for (const content of this.#sentReasoning.splice(0)) this.#foreignReasoning.add(content);
    return true;
  }

  /** Returns true if the rejection has taught `adaptBody` something new. */
  learnWorkaround({ kind, reason }: ModelFailure): boolean {
    if (kind !== 'invalid-request') return false;
    if (this.#forgetForeignReasoning(reason)) return true;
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

/** Puts an answer between tool results and a user message that follows them, which Mistral's servers require. */
function answerToolResults(body: Body): Body {
  const messages = (body.messages as Body[]).flatMap((message, index, all) =>
    message.role === 'user' && all[index - 1]?.role === 'tool'
      ? [{ role: 'assistant', content: 'I have read the results.' }, message]
      : message,
  );
  return { ...body, messages };
}

/** Gives each tool call an id of nine letters and digits. */
function shortenCallIds(body: Body): Body {
  const shortIdOf = (id: unknown): string =>
    /^[a-z\d]{9}$/i.test(String(id)) ? String(id) : digestOf(String(id), 9);
  const messages = (body.messages as Body[]).map((message) => ({
    ...message,
    ...(message.role === 'tool' && { tool_call_id: shortIdOf(message.tool_call_id) }),
    ...(Array.isArray(message.tool_calls) && {
      tool_calls: (message.tool_calls as Body[]).map((call) => ({
        ...call,
        id: shortIdOf(call.id),
      })),
    }),
  }));
  return { ...body, messages };
}
