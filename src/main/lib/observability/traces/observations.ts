import { types } from 'node:util';
import type { Attributes } from './attributes.ts';

export const CONTEXT_BUDGET = 'agent.context.budget';
export const TOOL_RESULT_SIZE = 'agent.tool.result.size';
const toolSpans = new Set(['agent.tool', TOOL_RESULT_SIZE]);
const contextPrefix = 'nk.context.';

const countKeys = [
  'nk.context.window_tokens',
  'nk.context.input_budget_tokens',
  'nk.context.used_tokens',
  'nk.context.reserved_tokens',
  'nk.tool.result.original_bytes',
  'nk.tool.result.returned_bytes',
];
const choices: Readonly<Record<string, readonly string[]>> = {
  'nk.context.state': ['normal', 'warning', 'compacted', 'exceeded'],
  'nk.context.scope': ['last_observed_context', 'current_context'],
  'nk.context.measurement_state': ['measured', 'estimated'],
  'nk.context.native_auto_compact': ['enabled', 'disabled'],
  'nk.tool.result.disposition': ['complete', 'truncated', 'stored'],
};
const patterns: Readonly<Record<string, RegExp>> = {
  'nk.observation.id': /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/,
  'nk.tool.call.id': /^[\w.:-]{1,256}$/,
  'nk.tool.key': /^[a-z][\w.-]{0,159}$/i,
};

/** Returns the valid attributes of a span about the context budget or a tool. */
export function observationAttributes(
  spanName: string,
  attributes: Readonly<Record<string, unknown>>,
): Attributes {
  if (spanName !== CONTEXT_BUDGET && !toolSpans.has(spanName)) return {};
  // A proxy's traps would run foreign code.
  if (types.isProxy(attributes)) return {};
  const result: Attributes = {};
  for (const key of [...Object.keys(patterns), ...Object.keys(choices), ...countKeys]) {
    const isOfContext = key.startsWith(contextPrefix);
    const isForSpan = key === 'nk.observation.id' || isOfContext === (spanName === CONTEXT_BUDGET);
    // Read the descriptor, because a getter could run foreign code or change its result.
    const value: unknown = Object.getOwnPropertyDescriptor(attributes, key)?.value;
    if (isForSpan && isValid(key, value)) result[key] = value;
  }
  return result;
}

function isValid(key: string, value: unknown): value is string | number {
  if (typeof value === 'number') {
    const isCount = Number.isInteger(value) && value >= 0 && value < Number.MAX_SAFE_INTEGER;
    return isCount && countKeys.includes(key);
  }
  if (typeof value !== 'string') return false;
  return patterns[key]?.test(value) ?? choices[key]?.includes(value) ?? false;
}
