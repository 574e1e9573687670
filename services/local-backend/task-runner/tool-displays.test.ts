import { expect, test } from 'vitest';
import { createTranslator } from '#shared/locale/translate.ts';
import { answerPublishingRequest } from '../pages/background-publishing.ts';
import { answerToolRequest } from '../space-conversations/task-tools.ts';
import { displayConnectorCall } from './tool-displays.ts';

/** No tool is called, so none of them needs anything. */
const nothing = {} as never;

test.each([
  ['tasks', (request: Request) => answerToolRequest(request, nothing)],
  ['pages', (request: Request) => answerPublishingRequest(request, nothing)],
])('every tool of the connector "%s" tells the user what it does', async (connector, answer) => {
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/list', params: {} });
  const headers = {
    'content-type': 'application/json',
    accept: 'application/json, text/event-stream',
  };
  const response = await answer(new Request('http://host/', { method: 'POST', headers, body }));
  const tools = Array.from((await response.text()).matchAll(/"name":"(\w+)"/g), ([, name]) => name);
  expect(tools).not.toEqual([]);
  const t = createTranslator('zh');
  const isDescribed = (tool: string | undefined): boolean =>
    t.has(`chat.step.${displayConnectorCall(`mcp__${connector}__${tool}`, {})?.action}`);
  expect(tools.filter((tool) => !isDescribed(tool))).toEqual([]);
});
