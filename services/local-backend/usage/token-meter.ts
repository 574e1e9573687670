import type { ServerResponse } from 'node:http';
import { StringDecoder } from 'node:string_decoder';
import * as z from 'zod';
import { isRecord, parseJson } from '#shared/json.ts';

export interface TokenCounts {
  inputTokens: number;
  outputTokens: number;
}

const count = z.number().nonnegative().catch(0);

const usageSchema = z.object({
  input_tokens: count,
  cache_creation_input_tokens: count,
  cache_read_input_tokens: count,
  output_tokens: count,
});

/** Reads the token counts that a model reports in its response, whether that is streamed or not. */
class TokenMeter {
  readonly #decoder = new StringDecoder();
  #unread = '';
  #isStream: boolean | undefined;
  #counts: TokenCounts | undefined;

  add(chunk: unknown): void {
    if (typeof chunk === 'string') this.#unread += chunk;
    else if (chunk instanceof Uint8Array) this.#unread += this.#decoder.write(Buffer.from(chunk));
    if (this.#unread.trim()) this.#isStream ??= !this.#unread.trimStart().startsWith('{');
    if (!this.#isStream) return;
    const lines = this.#unread.split('\n');
    this.#unread = lines.pop() ?? '';
    for (const line of lines) this.#read(line.replace(/^data:/, ''));
  }

  /** Returns undefined if the response reported no usage, as an error does not. */
  finish(): TokenCounts | undefined {
    this.#read(this.#unread);
    return this.#counts;
  }

  /** The counts in a stream are cumulative, and a later event may leave some out. */
  #read(text: string): void {
    const event = text.includes('"usage"') ? parseJson(text) : undefined;
    if (!isRecord(event)) return;
    const holder = [event.message, event.response].find(isRecord) ?? event;
    const usage = usageSchema.safeParse(holder.usage).data;
    if (!usage) return;
    const cached = usage.cache_creation_input_tokens + usage.cache_read_input_tokens;
    this.#counts = {
      inputTokens: Math.max(this.#counts?.inputTokens ?? 0, usage.input_tokens + cached),
      outputTokens: Math.max(this.#counts?.outputTokens ?? 0, usage.output_tokens),
    };
  }
}

/**
 * Watches what is written to the response, so that forwarded and local answers are counted alike. Reports the
 * counts once, when the response ends or breaks off.
 */
export function meterResponse(response: ServerResponse, report: (counts: TokenCounts) => void) {
  const meter = new TokenMeter();
  for (const method of ['write', 'end'] as const) {
    const send = response[method].bind(response) as (...args: unknown[]) => never;
    response[method] = (...args: unknown[]) => {
      meter.add(args[0]);
      return send(...args);
    };
  }
  response.once('close', () => {
    const counts = meter.finish();
    if (counts) report(counts);
  });
}
