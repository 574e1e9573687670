import { expect, test } from 'vitest';
import { createInstallationRevision } from '../constants.ts';
import { AppAgentAccess } from './app-agent-access.ts';
import type { InstalledApp } from './installed-app.ts';
import { sampleAppId as appId, startTestHost, unpackSample } from './test/installed-sample.ts';
import { AppFileViewers } from './view-file-viewers.ts';

async function installWithHooks() {
  const { host } = await startTestHost();
  const catalog = JSON.stringify({
    tools: [],
    agentHooks: [
      { owner: { kind: 'service', serviceId: 'service' }, event: 'before' },
      { owner: { kind: 'main' }, event: 'after' },
    ],
  });
  const sample = await unpackSample('operation-1', { 'tool-catalog.json': catalog });
  const app = { ...sample, manifest: { ...sample.manifest, permissions: ['agent.hooks'] } };
  await host.discoverInstalled(app);
  return { host, app };
}

test('a withdrawn grant ends every check that was made under it', async () => {
  const { host, app } = await installWithHooks();
  const access = new AppAgentAccess({ host, authorize: async () => () => {} });
  const assertGranted = await access.authorizeInstalled(app, undefined, () => {});
  assertGranted();
  await host.revokeInstallationAuthorization(appId, app.installationId, 'other');
  assertGranted();
  await host.revokeInstallationAuthorization(appId, app.installationId, app.operationId);
  expect(assertGranted).toThrow('Authorization installation changed');
});

test('without agents, an application says that they are unavailable', async () => {
  const { host, app } = await installWithHooks();
  const access = new AppAgentAccess({ host });
  const installationRevision = createInstallationRevision(app.operationId);
  const unavailable = { code: 'CAPABILITY_UNAVAILABLE' };
  await expect(access.getMainAgent({ appId, installationRevision })).rejects.toMatchObject(
    unavailable,
  );
  expect(await access.getMainAgent({ appId, installationRevision: 'old' })).toBeUndefined();
  await expect(access.authorizeInstalled(app, undefined, () => {})).rejects.toMatchObject(
    unavailable,
  );
});

test('a file that was open in a view opens in the updated application again', async () => {
  const sample = await unpackSample();
  const [view] = sample.manifest.capabilities.views ?? [];
  const withFiles = (operationId: string, extensions: string[]): InstalledApp => {
    const entrypoints = extensions.length > 0 ? [{ type: 'file' as const, extensions }] : [];
    const capabilities = { views: [{ ...view!, entrypoints }] };
    return { ...sample, operationId, manifest: { ...sample.manifest, capabilities } };
  };
  let installed = withFiles('one', ['.csv', '.tsv']);
  const create = (identityGeneration: number) =>
    new AppFileViewers({
      listInstalled: () => [installed],
      findComponent: () => undefined,
      identityGeneration,
    });
  const viewers = create(1);
  const [open] = viewers.getCatalog().candidates;
  expect(open).toMatchObject({ id: `app-view:${appId}:list`, extensions: ['.csv', '.tsv'] });
  const restored = viewers.projectViewFileViewer(installed, 'list')!;
  expect(viewers.requireViewFileViewer(restored)).toEqual(restored);

  const baseline = installed;
  installed = withFiles('two', ['.csv']);
  const gone = expect.objectContaining({ code: 'NKAPP_FILE_VIEWER_UNAVAILABLE' });
  expect(() => viewers.resolveRestoredViewFileViewer(restored)).toThrow(gone);
  viewers.recordStartupUpdate(baseline, installed);
  expect(viewers.resolveRestoredViewFileViewer(restored)).toMatchObject({ packageRevision: 'two' });
  expect(() => viewers.requireViewFileViewer(restored)).toThrow(gone);
  expect(() => create(2).resolveRestoredViewFileViewer(restored)).toThrow(gone);
  expect(() => viewers.recordStartupUpdate(installed, installed)).toThrow('lineage');

  installed = withFiles('three', []);
  expect(viewers.getCatalog().candidates).toEqual([]);
});
