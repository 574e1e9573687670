import path from 'node:path';
import { build } from 'rolldown';
import { describe, expect, test } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { eventually } from '#test/eventually.ts';
import { createInstalledOwnerId } from '../constants.ts';
import { AppServiceMcpTransport } from './app-service-transport.ts';
import { sampleAppId, startTestHost, unpackSample } from './test/installed-sample.ts';

const obstacle = await findConfinementObstacle();
const name = `nkapp.${sampleAppId}/service`;

describe.runIf(obstacle === undefined)('a service with an MCP server of its own', () => {
  const withoutTools = JSON.stringify({ tools: [] });

  async function install(service: string) {
    const started = await startTestHost();
    const changes = { 'tool-catalog.json': withoutTools, 'dist/service.mjs': service };
    await started.host.discoverInstalled(await unpackSample('operation-1', changes));
    const getClient = () => started.runtime.pool.get(started.scope!, name);
    return { ...started, getClient };
  }

  test('is a connector until the application ends, also after its worker was killed', async () => {
    const input = path.join(import.meta.dirname, 'test/greeting-service.js');
    const { output } = await build({ input, platform: 'browser', write: false });
    const { host, connectors, callTool, getClient, openSession } = await install(output[0].code);
    await connectors.preparePublicConnectors();
    const greet = async () => (await callTool(name, 'greet')).content;
    expect(await greet()).toEqual([{ type: 'text', text: 'Good morning' }]);
    expect(await openSession().request('tools/list')).toContain('Follow-ups__greet');

    const connected = getClient();
    const snapshot = host.getOrCreateController().getSnapshot(createInstalledOwnerId(sampleAppId));
    for (const pid of snapshot!.workerPids) process.kill(pid, 'SIGKILL');
    await eventually(() => getClient() !== connected && getClient()?.status).toBe('connected');
    expect(await greet()).toHaveLength(1);

    await host.stopInstalled(sampleAppId, 'test');
    expect(getClient()).toBeUndefined();
  });

  test('is shown as failed if it registers no server', async () => {
    const { connectors, getClient } = await install('export const tools = {};');
    await connectors.preparePublicConnectors();
    expect(getClient()).toMatchObject({
      status: 'failed',
      tools: [],
      diagnosticFailure: { message: 'App Service did not register the MCP Server' },
    });
  });
});

test('closing a transport is repeated until the service has ended', async () => {
  const outcomes = [Promise.reject(new Error('Busy')), Promise.resolve()];
  const transport = new AppServiceMcpTransport({
    dispatch: async () => undefined,
    shutdown: () => outcomes.shift()!,
  });
  let closed = 0;
  transport.onclose = () => closed++;
  await expect(transport.close()).rejects.toThrow('Busy');
  await transport.close();
  await transport.close();
  expect([closed, outcomes]).toEqual([1, []]);
  await expect(transport.send({ jsonrpc: '2.0', method: 'x' })).rejects.toThrow('closed');
});
