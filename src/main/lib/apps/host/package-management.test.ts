import { expect, test } from 'vitest';
import { type AppPackageManagement, AppPackageManagementBinding } from './package-management.ts';

test('one service at a time manages packages, and learns who asks', async () => {
  const asked: unknown[] = [];
  const service: AppPackageManagement = {
    listInstalled: async () => ['notes'],
    stageArchive: async (...call) => asked.push(call),
    installStaged: async () => null,
    discardStaged: async () => null,
    uninstall: async () => null,
  };
  const binding = new AppPackageManagementBinding();
  const call = () => binding.provider.listInstalled(undefined, {});
  await expect(call()).rejects.toThrow('is not ready');
  binding.bind(service);
  binding.bind(service);
  expect(() => binding.bind({ ...service })).toThrow('already bound');
  expect(await call()).toEqual({ apps: ['notes'] });
  const { signal } = new AbortController();
  await binding.forSdk('2.0.0').stageArchive('archive', { signal });
  expect(asked).toMatchObject([['archive', { signal, sdkVersion: '2.0.0' }]]);
  binding.unbind({ ...service });
  expect(await call()).toEqual({ apps: ['notes'] });
  binding.unbind(service);
  await expect(call()).rejects.toThrow('is not ready');
});
