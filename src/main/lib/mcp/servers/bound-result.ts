import type { JSONRPCMessage } from '@modelcontextprotocol/client';
import { isRecord } from '#shared/json.ts';

/** Checking, storing and showing a result takes time for each value, again whenever its task is opened. */
const maxValues = 100_000;

/** Reduces a tool's result with too many values to its text. Any other answer with as many becomes an error. */
export function boundResult(message: JSONRPCMessage): JSONRPCMessage {
  if (!('result' in message) || !hasTooManyValues(message.result)) return message;
  const { jsonrpc, id, result } = message;
  const { content, isError } = result;
  if (!Array.isArray(content)) {
    return { jsonrpc, id, error: { code: -32_603, message: 'The answer has too many values' } };
  }
  const text = content
    .map(textOf)
    .concat('[Only the text is shown, because the result has too many values]')
    .join('\n');
  return { jsonrpc, id, result: { content: [{ type: 'text', text }], isError } };
}

function textOf(block: unknown): string {
  const { type, text } = isRecord(block) ? block : {};
  return typeof text === 'string' ? text : `[${String(type)}]`;
}

function hasTooManyValues(result: object): boolean {
  const open: object[] = [result];
  let count = 0;
  for (let next = open.pop(); next; next = open.pop()) {
    const values: unknown[] = Object.values(next);
    count += values.length;
    if (count > maxValues) return true;
    for (const value of values) if (typeof value === 'object' && value !== null) open.push(value);
  }
  return false;
}
