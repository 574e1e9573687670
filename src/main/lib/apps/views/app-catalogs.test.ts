import { expect, test } from 'vitest';
import type { InstalledAppEntry } from '#shared/apps/views.ts';
import { errorCode } from '#shared/errors.ts';
import { AppCatalog, readStateViewGrant } from './app-catalogs.ts';

test('an unsupported catalog stays so, and a failing listener disturbs nobody', () => {
  const [catalog, unsupported] = [new AppCatalog<string>(), new AppCatalog<string>()];
  unsupported.markUnsupported();
  const heard: string[] = [];
  for (const each of [catalog, unsupported]) {
    each.subscribe(() => {
      throw new Error('Broken');
    });
    each.subscribe(({ status }) => heard.push(status));
    each.publish(['one']);
  }
  expect(heard).toEqual(['ready']);
  expect(unsupported.read()).toEqual({ status: 'unsupported', entries: [] });
});

const entry: InstalledAppEntry = {
  appId: 'one',
  installationId: 'i',
  installationRevision: 'r',
  name: 'One',
  version: '1.0.0',
  enabled: true,
  available: true,
  sidebarViewIds: ['state'],
  views: [{ viewId: 'state', title: 'State', mainSession: 'none', runtimeRevision: '1' }],
};

test.each<[Partial<InstalledAppEntry>, object, string]>([
  [{}, {}, 'state'],
  [{}, { identityGeneration: 2 }, 'NKAPP_IDENTITY_CHANGED'],
  [{ installationRevision: 'r2' }, {}, 'NKAPP_APPLICATION_UNAVAILABLE'],
  [{ available: false }, {}, 'NKAPP_APPLICATION_UNAVAILABLE'],
  [{ sidebarViewIds: ['list', 'state'] }, {}, 'NKAPP_APPLICATION_UNAVAILABLE'],
  [{ views: [{ ...entry.views[0]!, mainSession: 'required' }] }, {}, 'NKAPP_VIEW_UNAVAILABLE'],
])('a state view of %j, granted with %j, gives %s', async (change, grantChange, result) => {
  const subscribe = () => () => undefined;
  const platform = {
    admission: { read: () => 'enabled' as const, subscribe },
    identity: { readGeneration: () => 1, subscribe },
  };
  const catalog = { status: 'ready', entries: [{ ...entry, ...change }] } as const;
  const grant = {
    appId: 'one',
    installationId: 'i',
    installationRevision: 'r',
    viewId: 'state',
    identityGeneration: 1,
    ...grantChange,
  };
  const read = async () => readStateViewGrant(grant, catalog, platform, () => true).viewId;
  expect(await read().catch(errorCode)).toBe(result);
});
