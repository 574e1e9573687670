import { eq } from 'drizzle-orm';
import { expect, it, vi } from 'vitest';
import * as z from 'zod';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { chats } from '../chats/schema.ts';
import { closeDatabase } from '../db/database.ts';
import {
  observeMetadataWrites,
  runMetadataWrite,
  type MetadataObserver,
} from '../db/metadata-write.ts';
import { defineSetting } from './define-setting.ts';
import { modelLevelSetting, thinkingLevelSetting } from './model-preferences.ts';
import { readProxySetting, writeProxySetting } from './proxy-choice.ts';
import { appSettings } from './schema.ts';
import { encodeParameter, safeDecodeParameters } from './secret-parameters.ts';
import {
  deleteSetting,
  deleteSettingsByPrefix,
  getSetting,
  onSettingChanged,
  setSetting,
  updateSetting,
} from './settings.ts';

const untyped = (key: string) =>
  defineSetting({ key, schema: z.unknown(), default: undefined, scope: 'device' });

it('returns the default for a missing or invalid value, but not for a stored null', () => {
  openTestDatabase();
  const limit = defineSetting({
    key: 'limit',
    schema: z.number().nullable(),
    default: 5,
    scope: 'device',
  });
  expect(getSetting(limit)).toBe(5);
  setSetting(limit, null);
  expect(getSetting(limit)).toBeNull();
  // @ts-expect-error A value of the wrong type must not compile.
  setSetting(limit, 'many');
  expect(getSetting(limit)).toBe(5);
});

it('gives a newer version its value back that this one could not read', () => {
  openTestDatabase();
  const define = <Value>(item: z.ZodType<Value>) =>
    defineSetting({ key: 'history', schema: z.array(item), default: [], scope: 'device' });
  const current = define(z.string());
  const newer = define(z.union([z.string(), z.object({ name: z.string() })]));
  setSetting(newer, [{ name: 'Ann' }]);
  updateSetting(current, (names) => [...names, 'Bob']);
  updateSetting(current, (names) => [...names, 'Eve']);
  expect(getSetting(current)).toEqual(['Bob', 'Eve']);
  expect(getSetting(newer)).toEqual([{ name: 'Ann' }]);
  updateSetting(newer, (names) => [...names, 'Tom']);
  expect(getSetting(newer)).toEqual([{ name: 'Ann' }, 'Tom']);
  updateSetting(current, () => []);
  setSetting(newer, ['Liz']);
  expect(getSetting(newer)).toEqual(['Liz']);
});

it('deletes settings by an exact prefix', () => {
  openTestDatabase();
  for (const key of ['a_1', 'a_2', 'ab1', 'A_3', 'internal:note', '__secret'])
    setSetting(untyped(key), 1);
  runWithTestIdentity(() => setSetting(modelLevelSetting, 'best'));
  expect(deleteSettingsByPrefix('a_')).toBe(2);
});

it('keeps values as JSON and reads what older versions wrote as text', () => {
  const database = openTestDatabase();
  setSetting(untyped('proxy'), { mode: 'manual' });
  updateSetting(untyped('proxy'), (current) => ({ ...(current as object), url: 'http://proxy' }));
  database
    .insert(appSettings)
    .values({ key: 'old', value: 'plain text', updatedAt: new Date() })
    .run();
  expect(getSetting(untyped('proxy'))).toEqual({ mode: 'manual', url: 'http://proxy' });
  expect(getSetting(untyped('old'))).toBe('plain text');
  deleteSetting(untyped('proxy'));
  expect(getSetting(untyped('proxy'))).toBeUndefined();
});

it('notifies listeners of each write, even if one of them throws', () => {
  openTestDatabase();
  const heard: string[] = [];
  const stops = [
    onSettingChanged(() => {
      throw new Error('broken');
    }),
    onSettingChanged((key) => heard.push(key)),
  ];
  setSetting(untyped('proxy'), 1);
  setSetting(untyped('proxy'), 1);
  deleteSetting(untyped('proxy'));
  stops.forEach((stop) => stop());
  setSetting(untyped('proxy'), 2);
  expect(heard).toEqual(['proxy', 'proxy']);
});

it('refuses to update a setting that it failed to read', () => {
  openTestDatabase();
  closeDatabase();
  expect(getSetting(untyped('proxy'))).toBeUndefined();
  expect(() => updateSetting(untyped('proxy'), () => 'overwritten')).toThrow('DATABASE_NOT_OPEN');
});

it('separates preferences by identity and refuses guarded keys', () => {
  openTestDatabase();
  runWithTestIdentity(() => setSetting(modelLevelSetting, 'best'), 'ann');
  runWithTestIdentity(() => expect(getSetting(modelLevelSetting)).toBeNull(), 'bob');
  runWithTestIdentity(() => expect(getSetting(modelLevelSetting)).toBe('best'), 'ann');
  expect(() => getSetting(untyped('__vzxHostPrograms'))).toThrow('trusted settings service');
  expect(() => setSetting(untyped('__localProjectIdentity:["x","y"]'), 1)).toThrow('scoped facade');
});

it('gives what was a setting of the device to the first identity that signs in', () => {
  openTestDatabase();
  const definition = { key: 'reports', schema: z.boolean(), default: true } as const;
  setSetting(defineSetting({ ...definition, scope: 'device' }), false);
  const setting = defineSetting({ ...definition, scope: 'identity', formerScope: 'device' });
  const readAs = (name: string) => runWithTestIdentity(() => getSetting(setting), name);
  expect(getSetting(setting), 'nobody').toBe(true);
  expect([readAs('ann'), readAs('bob'), readAs('ann')]).toEqual([false, true, false]);
});

it('refuses to change the model preference during a migration', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    setSetting(modelLevelSetting, 'best');
    const end = businessAdmission.close('settings');
    setSetting(modelLevelSetting, 'best');
    expect(() => setSetting(modelLevelSetting, 'fast')).toThrow('SELECTIVE_MIGRATION_IN_PROGRESS');
    expect(() => deleteSetting(thinkingLevelSetting)).toThrow('SELECTIVE_MIGRATION_IN_PROGRESS');
    end();
    setSetting(modelLevelSetting, 'fast');
    expect(getSetting(modelLevelSetting)).toBe('fast');
  });
});

it('notifies the observer of each change inside its transaction', () => {
  const database = openTestDatabase();
  const observer = vi.fn<MetadataObserver>();
  const stop = observeMetadataWrites(database, observer);
  const rename = (set: { name?: string; deletedAt?: Date }) =>
    runMetadataWrite(database, 'chats', database.update(chats).set(set).where(eq(chats.id, 'a')));

  runMetadataWrite(database, 'chats', database.insert(chats).values({ id: 'a', name: 'One' }));
  expect(rename({ name: 'Two' }).changes).toBe(1);
  rename({ deletedAt: new Date() });
  setSetting(untyped('sidebarTaskLayout'), 1);
  setSetting(untyped('sidebarTaskLayout'), 1);
  setSetting(untyped('sidebarTaskLayout'), 2);
  expect(observer.mock.calls).toEqual([
    ['chats', [expect.objectContaining({ name: 'One' })], []],
    ['chats', [expect.objectContaining({ name: 'Two' })], []],
    [
      'chats',
      [expect.objectContaining({ deletedAt: expect.any(Date) })],
      [expect.objectContaining({ deletedAt: null })],
    ],
    ['appSettings', [{ key: 'sidebarTaskLayout', previousValue: null, value: '1' }], []],
    ['appSettings', [{ key: 'sidebarTaskLayout', previousValue: '1', value: '2' }], []],
  ]);

  observer.mockImplementation(() => {
    throw new Error('not recorded');
  });
  expect(() => rename({ name: 'Three' })).toThrow('not recorded');
  expect(database.select().from(chats).get()?.name).toBe('Two');
  stop();
});

it('encrypts secrets and skips those that cannot be decrypted', () => {
  const mirror = (bytes: Uint8Array) => Uint8Array.from(bytes).toReversed();
  const secrets = {
    encrypt: (text: string) => mirror(Buffer.from(text)),
    decrypt: (bytes: Uint8Array) => {
      if (bytes.length === 0) throw new Error('damaged');
      return Buffer.from(mirror(bytes)).toString();
    },
  };
  const stored = {
    api_key: encodeParameter('schlüssel', secrets),
    old: { encoding: 'plainBase64', value: Buffer.from('plain').toString('base64') },
    damaged: { encoding: 'safeStorage', value: '' },
  };
  expect(JSON.stringify(stored)).not.toContain(Buffer.from('schlüssel').toString('base64'));
  expect(safeDecodeParameters(JSON.stringify(stored), secrets)).toEqual({
    api_key: 'schlüssel',
    old: 'plain',
  });
  expect(safeDecodeParameters('?', secrets)).toEqual({});

  const database = openTestDatabase();
  expect(readProxySetting(secrets)).toEqual({});
  const setting = { mode: 'manual' as const, url: 'http://ann:pass@proxy:80' };
  writeProxySetting(setting, secrets);
  expect(JSON.stringify(database.select().from(appSettings).all())).not.toContain('pass');
  expect(readProxySetting(secrets)).toEqual(setting);
  writeProxySetting({ ...setting, url: 'http://ann:50%off@proxy:80' }, secrets);
  expect(readProxySetting(secrets).url).toBe('http://ann:50%25off@proxy:80');
});
