import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { InstalledAppEntry } from '#shared/apps/views.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode } from '#shared/errors.ts';
import { AppCatalog, readStateViewGrant, waitForCatalog } from './app-catalogs.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function createPlatform(state: 'pending' | 'enabled' | 'disabled' = 'enabled') {
  const changed = new Emitter();
  const admission = { read: () => state, subscribe: changed.on };
  const identity = { readGeneration: () => 1, subscribe: changed.on };
  const decide = (next: typeof state): void => {
    state = next;
    changed.emit();
  };
  return { platform: { admission, identity }, decide };
}

test('waits a minute for the catalog', async () => {
  const { platform, decide } = createPlatform('pending');
  const catalog = new AppCatalog<string>();
  const wait = (check = () => undefined as void) => {
    const done = waitForCatalog(catalog, check, platform);
    done.catch(() => undefined);
    return done;
  };
  const late = wait();
  vi.advanceTimersByTime(60_000);
  await expect(late).rejects.toThrow('NKAPP_CATALOG_NOT_READY');
  const [ready, revoked] = [
    wait(),
    wait(() =>
      catalog.read().entries.forEach(() => {
        throw new Error('Changed');
      }),
    ),
  ];
  vi.advanceTimersByTime(59_000);
  catalog.publish(['one']);
  await ready;
  await expect(revoked).rejects.toThrow('Changed');
  catalog.markPending();
  const disabled = wait();
  decide('disabled');
  await expect(disabled).rejects.toThrow('NKAPP_RUNTIME_UNAVAILABLE');
  expect(vi.getTimerCount()).toBe(0);
});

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
  const { platform } = createPlatform();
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
