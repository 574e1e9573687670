import type { Attributes } from '../attributes.ts';

const fields = {
  input: 'gen_ai.usage.input_tokens',
  output: 'gen_ai.usage.output_tokens',
  reasoning: 'gen_ai.usage.reasoning_tokens',
  cache_read: 'gen_ai.usage.cache_read_tokens',
  cache_write: 'gen_ai.usage.cache_write_tokens',
  total: 'gen_ai.usage.total_tokens',
};
/** Every model reports these. The others depend on the model. */
const expected = ['input', 'output'];
const results: Readonly<Record<string, string>> = {
  failed: 'error',
  cancelled: 'cancelled',
  denied: 'denied',
  timed_out: 'timeout',
  unknown: 'unknown',
};

/** Adds up a turn's model calls. */
export class ModelUsageSummary {
  readonly #counts = new Map<string, number>([['call', 0]]);
  readonly #tokens = new Map<string, { sum: number; calls: number }>();
  readonly #cache = { calls: 0, input: 0, read: 0 };

  add(attributes: Readonly<Record<string, unknown>>): void {
    this.#count('call');
    const result = results[String(attributes['nk.execution.result'])];
    if (result) this.#count(result);
    for (const [name, key] of Object.entries(fields)) {
      const value = attributes[key];
      if (typeof value !== 'number') continue;
      const known = this.#tokens.get(name) ?? { sum: 0, calls: 0 };
      this.#tokens.set(name, { sum: known.sum + value, calls: known.calls + 1 });
    }
    const [input, read] = [attributes[fields.input], attributes[fields.cache_read]];
    if (typeof input !== 'number' || typeof read !== 'number') return;
    this.#cache.calls += 1;
    this.#cache.input += input;
    this.#cache.read += read;
  }

  toAttributes(): Attributes {
    const calls = this.#counts.get('call')!;
    const attributes: Attributes = { 'nk.usage.scope': 'turn', 'nk.usage.finalization': 'final' };
    for (const [name, count] of this.#counts) attributes[`nk.llm.${name}_count`] = count;
    for (const [name, { sum, calls: known }] of this.#tokens) {
      attributes[fields[name as keyof typeof fields]] = sum;
      attributes[`nk.usage.${name}.state`] = known === calls ? 'complete' : 'partial';
      attributes[`nk.usage.${name}.known_call_count`] = known;
      attributes[`nk.usage.${name}.coverage`] = known / calls;
    }
    if (this.#cache.calls > 0) {
      attributes['nk.usage.cache_hit.known_call_count'] = this.#cache.calls;
      attributes['nk.usage.cache_hit.coverage'] = this.#cache.calls / calls;
      attributes['nk.usage.cache_hit.input_tokens'] = this.#cache.input;
      attributes['nk.usage.cache_hit.read_tokens'] = this.#cache.read;
    }
    const missing = expected.filter((name) => (this.#tokens.get(name)?.calls ?? 0) < calls);
    if (missing.length > 0) attributes['nk.usage.missing_fields'] = missing;
    const hasSome = this.#tokens.size > 0;
    attributes['nk.usage.state'] =
      calls > 0 && missing.length === 0 ? 'complete' : hasSome ? 'partial' : 'unavailable';
    return attributes;
  }

  #count(name: string): void {
    this.#counts.set(name, (this.#counts.get(name) ?? 0) + 1);
  }
}
