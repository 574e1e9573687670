import { Client, InMemoryTransport } from '@modelcontextprotocol/client';
import { createServer } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { browserExtensionId } from '#shared/app-connectors/browser-relay.ts';
import { errorCode } from '#shared/errors.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { listen } from '#test/http-servers.ts';
import { FakeExtension, relayKey } from '../test/fake-extension.ts';
import { BrowserRelayRuntime } from './browser-relay-runtime.ts';
import {
  BROWSER_RELAY_CONTROL_METHODS as methods,
  BrowserRelayTabsResultSchema,
} from './control-protocol.ts';
import { describeToolResultIssue, markPageContent, readToolResult } from './tool-result.ts';

async function startRuntime() {
  const runtime = new BrowserRelayRuntime({ log: silentLogger });
  const server = runtime.createBrowserRelayControlServer({ readKey: async () => relayKey });
  const client = new Client({ name: 'host', version: '1' });
  const sent: string[] = [];
  client.fallbackNotificationHandler = async ({ method }) =>
    void sent.push(method.replace('browser-relay/', ''));
  const [own, other] = InMemoryTransport.createLinkedPair();
  await Promise.all([server.connect(other), client.connect(own)]);
  onTestFinished(async () => {
    await runtime.dispose();
    await client.close();
  });
  return { runtime, client, sent };
}

it('takes any port if another program has the preferred one, and reports each change in order', async () => {
  const taken = createServer();
  const port = await listen(taken as never);
  const { runtime, client, sent } = await startRuntime();
  const status = await runtime.performRelayStart(port, [browserExtensionId]);
  expect(status.port).not.toBe(port);
  expect(() => runtime.createBrowserRelayControlServer()).toThrow('RUNTIME_NOT_RELEASED');
  runtime.setEnabled(true);
  await eventually(() => sent).toEqual(['runtime-started', 'status-changed']);
  sent.length = 0;

  const extension = await FakeExtension.connect(status.port);
  const connected = ['status-changed', 'tools-changed', 'extension-connected'];
  // The first change is the connection itself, before the extension has described itself.
  await eventually(() => sent).toEqual(['status-changed', ...connected]);
  extension.answers['tools/invoke'] = () => ({ content: [{ type: 'text', text: 7 }] });
  const broken = await client.callTool({ name: 'find', arguments: {} });
  expect(broken).toMatchObject({
    isError: true,
    content: [{ text: expect.stringContaining('content.0.text is of type number') as string }],
  });
  runtime.setEnabled(false);
  const off = await client.callTool({ name: 'find', arguments: {} });
  expect(JSON.stringify(off)).toContain('switched the browser connector off');
  await eventually(() => sent.at(-1)).toBe('tools-changed');
  sent.length = 0;
  extension.close();
  await eventually(() => sent).toEqual(['status-changed', 'extension-disconnected']);
  const request = { method: methods.LIST_TABS, params: {} };
  await expect(client.request(request, BrowserRelayTabsResultSchema)).rejects.toMatchObject({
    data: { code: 'CLIENT_NOT_ACTIVE' },
  });
});

it('stops a relay that was still starting', async () => {
  const { runtime } = await startRuntime();
  const starting = runtime.performRelayStart(0, [browserExtensionId]);
  const [refusal] = await Promise.all([
    starting.catch((error: unknown) => errorCode(error)),
    runtime.dispose(),
  ]);
  expect(refusal).toBe('BROWSER_RELAY_SHUTTING_DOWN');
  expect(runtime.createStatus().running).toBe(false);
  expect(runtime.createBrowserRelayControlServer()).toBeDefined();
});

it.each([
  [{ content: [{ type: 'image', data: 5, mimeType: 'image/png' }] }, 'content.0.data', 'number'],
  [{ content: [{ type: 'nothing' }] }, 'content.0', 'object'],
  [{ content: null }, 'content', 'null'],
  ['text', '(result)', 'string'],
])('says what is wrong with the result %j', (result, path, actualType) => {
  expect(() => readToolResult(result)).toThrow(`${path} is of type ${actualType}`);
});

it('prefers the branch of a union that the type leaves', () => {
  const issue = { path: ['content', 0], errors: [[{ path: ['type'] }], [{ path: ['text'] }]] };
  const result = { content: [{ text: [] }] };
  expect(describeToolResultIssue(issue, result)).toEqual({
    path: 'content.0.text',
    actualType: 'array',
  });
});

it('marks what comes from pages in a way that no page can end', () => {
  const read = (text: string): string =>
    JSON.stringify(markPageContent({ content: [{ type: 'text', text }] }, true).content);
  const [first, second] = [read('a'), read('a')].map(
    (text) => /<(web-content-\w+)>/.exec(text)?.[1],
  );
  expect(first).toBeDefined();
  expect(first).not.toBe(second);
});
