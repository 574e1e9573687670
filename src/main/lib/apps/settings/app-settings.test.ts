import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { testSecrets } from '#main/lib/mcp/test/runtime.ts';
import type { AppSettingsField } from '#shared/apps/manifest.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { AppSettings, canonicalSettingsJson } from './app-settings.ts';

const limit: AppSettingsField = { key: 'limit', type: 'number', label: 'Limit', default: 5 };
const fields: readonly AppSettingsField[] = [
  limit,
  { key: 'token', type: 'password', label: 'Token', default: '' },
];

test('settings survive a restart, an update, and reach the disk without their passwords', async () => {
  const dataDirectory = temporaryDirectory();
  const changes: unknown[] = [];
  const secrets = testSecrets();
  const open = () =>
    new AppSettings({
      dataDirectory,
      getSecrets: () => secrets,
      onChanged: (_appId, values) => changes.push(values),
    });
  const app = { appId: 'com.example.app', installationId: 'one', manifest: { settings: fields } };
  const settings = open();
  expect(await settings.read(app)).toEqual({ limit: 5, token: '' });
  expect(await settings.change(app, 'limit', 5)).toEqual({ accepted: true });
  expect(await settings.change(app, 'limit', 'many')).toEqual({ accepted: false });
  expect(await settings.change(app, 'other', 1)).toEqual({ accepted: false });
  expect(changes).toEqual([]);
  await settings.change(app, 'limit', 50);
  await settings.change(app, 'token', 'open-sesame');
  expect(changes).toEqual([
    { limit: 50, token: '' },
    { limit: 50, token: 'open-sesame' },
  ]);

  const later = open();
  expect(await later.read(app)).toEqual({ limit: 50, token: 'open-sesame' });
  expect(await later.list(app)).toEqual([
    { field: limit, value: 50 },
    { field: fields[1], isSet: true },
  ]);
  // Another application of this id may find the data.
  expect(await later.read({ ...app, installationId: 'two' })).toEqual({ limit: 50, token: '' });
  const file = path.join(dataDirectory, app.appId, 'settings.json');
  expect(readFileSync(file, 'utf8')).not.toContain('open-sesame');
  const updated = { ...app, manifest: { settings: [{ ...limit, max: 10 }] } };
  expect(await later.read(updated)).toEqual({ limit: 5 });
  await later.change(app, 'token', '');
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({
    values: { limit: 50 },
    secrets: {},
  });
});

test('changes that are made at the same time do not undo each other', async () => {
  const changes: unknown[] = [];
  const settings = new AppSettings({
    dataDirectory: temporaryDirectory(),
    getSecrets: testSecrets,
    onChanged: (_appId, values) => changes.push(values),
  });
  const app = {
    appId: 'com.example.app',
    installationId: 'one',
    manifest: { settings: [...fields, { ...limit, key: 'size' }] },
  };
  const change = (key: string, value: number) => settings.change(app, key, value);
  await Promise.all([change('limit', 50), change('size', 7)]);
  expect(changes.at(-1)).toMatchObject({ limit: 50, size: 7 });
  await Promise.all([change('limit', 9), change('limit', 50)]);
  expect(await settings.read(app)).toMatchObject({ limit: 50 });
  expect(changes.at(-1)).toMatchObject({ limit: 50 });
});

test('the text of a value does not depend on the order of its members', () => {
  const shared = { x: 1 };
  expect(canonicalSettingsJson({ b: 1, a: [true, null] })).toBe('{"a":[true,null],"b":1}');
  expect(canonicalSettingsJson({ a: shared, b: shared })).toBe('{"a":{"x":1},"b":{"x":1}}');
  const cycle: Record<string, unknown> = {};
  cycle.self = [cycle];
  const refused = [undefined, { a: undefined }, [undefined], Number.NaN, 1n, new Date(), cycle];
  for (const value of refused) {
    expect(() => canonicalSettingsJson(value)).toThrow('finite JSON without cycles');
  }
});
