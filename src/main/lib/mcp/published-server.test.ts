import { pathToFileURL } from 'node:url';
import { Client, type Progress, StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
import { expect, onTestFinished, test } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { requireTestProgram } from '#test/programs.ts';
import { startTestRuntime } from './test/runtime.ts';

test('a published server works through the gateway: tools, progress, resources and roots', async (context) => {
  const program = requireTestProgram(
    '@modelcontextprotocol/server-everything/dist/index.js',
    context,
  );
  const { service, scope, waitFor, openSession } = await startTestRuntime();
  await service.createCustomMcpServer(scope!, 'demo', {
    command: process.execPath,
    args: [program, 'stdio'],
  });
  await waitFor('demo', 'connected');
  const session = openSession();
  const { url, headers } = await session.tools.getServerEntry();
  const client = new Client({ name: 'engine', version: '1' });
  await client.connect(
    new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }),
  );
  onTestFinished(() => client.close());

  const sum = await client.callTool({ name: 'demo__get-sum', arguments: { a: 2, b: 40 } });
  expect(sum.content).toMatchObject([{ text: expect.stringContaining('42') }]);
  const image = await client.callTool({ name: 'demo__get-tiny-image' });
  expect(image.content).toContainEqual(expect.objectContaining({ type: 'image' }));

  const progress: Progress[] = [];
  await client.callTool(
    { name: 'demo__trigger-long-running-operation', arguments: { duration: 0.3, steps: 3 } },
    { onprogress: (step) => progress.push(step) },
  );
  expect(progress[0]).toMatchObject({ progress: 1, total: 3 });

  const { resources } = await client.listResources();
  const { contents } = await client.readResource({ uri: resources[0]!.uri });
  expect(contents).toMatchObject([{ uri: resources[0]!.uri }]);

  // The server adds this tool only after it has learned that we offer roots.
  const name = 'demo__get-roots-list';
  await eventually(() => service.getServers(scope!)[0]?.tools).toContainEqual(
    expect.objectContaining({ name: 'get-roots-list' }),
  );
  expect(await session.request('tools/call', { name })).toContain(pathToFileURL(session.cwd).href);
  const other = openSession({ subChatId: 'other' });
  const roots = await other.request('tools/call', { name });
  expect(roots).toContain(pathToFileURL(other.cwd).href);
  expect(roots).not.toContain(pathToFileURL(session.cwd).href);
}, 30_000);
