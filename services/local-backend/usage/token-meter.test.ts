import { IncomingMessage, ServerResponse } from 'node:http';
import { Socket } from 'node:net';
import { expect, it } from 'vitest';
import { meterResponse, type TokenCounts } from './token-meter.ts';

const sse = (...events: object[]): string =>
  events.map((event) => `event: any\ndata: ${JSON.stringify(event)}\n\n`).join('');

const usage = { input_tokens: 10, output_tokens: 5 };
const start = { message: { usage: { input_tokens: 4, cache_read_input_tokens: 6 } } };
const counted = [{ inputTokens: 10, outputTokens: 5 }];

it.each([
  ['a Messages stream', sse(start, { usage: { output_tokens: 5 } }), counted],
  ['a Responses stream', sse({ response: { usage: null } }, { response: { usage } }), counted],
  ['an indented body', JSON.stringify({ text: '你好', usage }, null, 2), counted],
  ['an error', JSON.stringify({ error: 'The "usage" is unknown' }), []],
])('counts %s that arrives byte by byte', (_name, body, expected) => {
  const response = new ServerResponse(new IncomingMessage(new Socket()));
  const reports: TokenCounts[] = [];
  meterResponse(response, (counts) => reports.push(counts));
  for (const byte of Buffer.from(body)) response.write(Buffer.of(byte));
  response.emit('close');
  expect(reports).toEqual(expected);
});
