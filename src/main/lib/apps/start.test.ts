import { expect, onTestFinished, test } from 'vitest';
import { startTestRuntime } from '#main/lib/mcp/test/runtime.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { DisposableStore } from '#shared/async/disposable.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTestEnvironment, createTestUser } from './agents/runtime/test/test-agents.ts';
import { createAppServerName, createAppViewHost, createInstallationRevision } from './constants.ts';
import { createTestApplication } from './runtime/test/test-application.ts';
import { openApplications } from './start.ts';
import { readSamplePackage, writePackage } from './test/packages.ts';
import { getAppViews } from './views/app-views.ts';
import { nkappInstalledDeskComponentCatalog } from './views/app-catalogs.ts';

const obstacle = await findConfinementObstacle();
const appId = 'com.nuvikwork.follow-ups';

test.runIf(obstacle === undefined)(
  'an application that was installed from a file serves agents and views, also after a restart',
  async () => {
    const { environment: agents } = createTestEnvironment(await createTestUser());
    const { runtime, scope } = await startTestRuntime({ openDatabase() {} });
    const { hostOptions } = await createTestApplication('');
    const root = temporaryDirectory();
    const open = async () => {
      const ending = new DisposableStore();
      onTestFinished(() => ending.dispose());
      const options = {
        scope: scope!,
        lease: { scope, root, assertCurrent() {} },
        clients: runtime.pool.applications,
        hostProcessOptions: hostOptions,
        access: { read: () => ({ visible: true, enabled: true }), assertInstalled() {} },
        agents,
      };
      return { ...(await openApplications(options, ending)), ending };
    };
    const call = async (originalToolName: string, input = {}) => {
      const { signal } = new AbortController();
      const route = { upstreamName: createAppServerName(appId), originalToolName };
      const result = await runtime.pool.callTool(scope!, route, input, { signal });
      return result.structuredContent;
    };
    const first = await open();
    const { record } = await first.lifecycle.install(await writePackage(await readSamplePackage()));
    const items = [{ what: 'Send the figures' }];
    expect(await call('save_follow_ups', { items })).toMatchObject({ saved: 1 });
    await first.ending.dispose();
    expect(runtime.pool.getAll(scope!)).toEqual([]);

    const second = await open();
    expect(await call('list_follow_ups')).toMatchObject({ items });
    expect(nkappInstalledDeskComponentCatalog.read()).toMatchObject({
      status: 'ready',
      entries: [{ appId, available: true }],
    });
    const revision = createInstallationRevision(record.operationId);
    const address = `nkapp://${createAppViewHost(record)}/list/index.html?nk_revision=${revision}&nk_routeId=r`;
    const response = await getAppViews().serve(new Request(address));
    expect([response.status, await response.text()]).toEqual([
      200,
      expect.stringContaining('<html'),
    ]);
    await second.lifecycle.uninstall(appId);
    expect(runtime.pool.getAll(scope!)).toEqual([]);
  },
);
