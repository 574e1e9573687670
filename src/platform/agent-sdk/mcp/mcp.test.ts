import { McpServer } from '@modelcontextprotocol/server';
import { Ajv2020 } from 'ajv/dist/2020.js';
import { expect, test } from 'vitest';
import * as z from 'zod';
import { temporaryDirectory } from '#test/temporary.ts';
import { startModelServer } from '../test/model-server.ts';
import { openSession } from '../test/open-session.ts';
import { toPlainSchema } from './plain-schema.ts';

const pixel =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

test('tools of servers give text, images and records, and may ask the user', async () => {
  const mcp = new McpServer({ name: 'studio', version: '1' });
  mcp.registerTool('draw', { inputSchema: z.object({ what: z.string() }) }, async ({ what }) => {
    const answer = await mcp.server.elicitInput({
      message: 'Which colour?',
      requestedSchema: { type: 'object', properties: { colour: { type: 'string' } } },
    });
    return {
      content: [
        { type: 'text', text: `${what} in ${String(answer.content?.['colour'])}` },
        { type: 'image', mimeType: 'image/png', data: pixel },
      ],
      structuredContent: { id: 7 },
    };
  });
  const server = await startModelServer([
    { calls: [{ name: 'mcp__studio__draw', input: { what: 'A house' } }] },
    { text: 'Drawn.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    mcpServers: {
      studio: { type: 'in-process', server: mcp },
      gone: { type: 'http', url: 'http://127.0.0.1:1/mcp' },
    },
    onElicitation: async (request) => {
      expect(request).toMatchObject({
        serverName: 'studio',
        mode: 'form',
        message: 'Which colour?',
      });
      return { action: 'accept', content: { colour: 'red' } };
    },
  });
  expect((await session.agent.initializationResult()).mcpServers).toMatchObject([
    { name: 'studio', status: 'connected' },
    { name: 'gone', status: 'failed', error: expect.any(String) },
  ]);
  expect((await session.turn('Draw a house')).result).toBe('Drawn.');
  expect(server.requests[1]?.messages.at(-1)?.content).toMatchObject([
    { content: [{ text: 'A house in red' }, { type: 'image', source: { data: pixel } }] },
  ]);
  expect(session.messages).toContainEqual(
    expect.objectContaining({
      type: 'user',
      tool_use_result: expect.objectContaining({ structuredContent: { id: 7 } }),
    }),
  );
});

test('unusual schemas and results of a server still give a valid request', async () => {
  const mcp = new McpServer({ name: 'odd', version: '1' });
  const data = z.union([z.object({ id: z.string() }), z.object({ $filter: z.string() })]);
  mcp.registerTool('show', { inputSchema: data }, async () => ({
    isError: true,
    content: [
      { type: 'text', text: 'Not found' },
      { type: 'image', mimeType: 'image/jpeg', data: pixel },
      { type: 'image', mimeType: 'image/png', data: 'aGk=' },
    ],
  }));
  const server = await startModelServer([
    { calls: [{ name: 'mcp__odd__show', input: { id: '7' } }] },
    { text: 'It is not there.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    mcpServers: { odd: { type: 'in-process', server: mcp } },
  });
  expect((await session.turn('Show it')).result).toBe('It is not there.');
  expect(server.requests[1]?.messages.at(-1)?.content).toMatchObject([
    { content: [{ text: expect.stringMatching(/^Not found\n.*stored in/) }, { type: 'text' }] },
  ]);
});

test('the alternatives of a tool become one object', () => {
  const schema = {
    anyOf: [{ properties: { id: { type: 'string' } } }, { properties: { $top: {} } }],
    properties: { page: { type: 'number' } },
    required: ['page'],
  };
  expect(toPlainSchema(schema)).toEqual({
    type: 'object',
    properties: { id: { type: 'string' }, page: { type: 'number' } },
    required: ['page'],
  });
});

test('a schema in another version of the language does not spoil the request', () => {
  const properties = {
    place: { type: 'string', required: true },
    size: { type: 'int', exclusiveMaximum: true, description: null },
    pair: { type: 'array', items: [{ type: 'string' }, { type: 'number' }] },
    kind: { enum: 'a', anyOf: [], uniqueItems: 'no' },
    type: 'string',
    unit: { $ref: '#/definitions/maximum' },
    given: { type: ['string', 'null'], minLength: 2, enum: [null, 'a'], default: null },
  };
  const definitions = { maximum: { type: 'string', title: 7 } };
  const schema = toPlainSchema({ properties, definitions, required: 'place' });
  expect(new Ajv2020({ strict: false }).validateSchema(schema)).toBe(true);
  expect(schema).toEqual({
    type: 'object',
    properties: {
      place: { type: 'string' },
      size: {},
      pair: { type: 'array' },
      kind: {},
      type: {},
      unit: properties.unit,
      given: properties.given,
    },
    definitions: { maximum: { type: 'string' } },
  });
});
