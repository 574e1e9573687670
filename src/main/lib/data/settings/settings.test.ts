import { eq } from 'drizzle-orm';
import { expect, it, vi } from 'vitest';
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
import { readProxySetting, writeProxySetting } from './proxy-choice.ts';
import { appSettings } from './schema.ts';
import { encodeParameter, safeDecodeParameters } from './secret-parameters.ts';
import {
  deleteSetting,
  getSetting,
  onSettingChanged,
  setSetting,
  updateSetting,
} from './settings.ts';

it('keeps values as JSON and reads what older versions wrote as text', () => {
  const database = openTestDatabase();
  setSetting('proxy', { mode: 'manual' });
  updateSetting('proxy', (current) => ({ ...(current as object), url: 'http://proxy' }));
  database
    .insert(appSettings)
    .values({ key: 'old', value: 'plain text', updatedAt: new Date() })
    .run();
  expect(getSetting('proxy')).toEqual({ mode: 'manual', url: 'http://proxy' });
  expect(getSetting('old')).toBe('plain text');
  deleteSetting('proxy');
  expect(getSetting('proxy')).toBeUndefined();
});

it('tells who listens of each change, whatever another listener does', () => {
  openTestDatabase();
  const heard: string[] = [];
  const stops = [
    onSettingChanged(() => {
      throw new Error('broken');
    }),
    onSettingChanged((key) => heard.push(key)),
  ];
  setSetting('proxy', 1);
  setSetting('proxy', 1);
  deleteSetting('proxy');
  stops.forEach((stop) => stop());
  setSetting('proxy', 2);
  expect(heard).toEqual(['proxy', 'proxy']);
});

it('never takes a failed read for an empty setting when it is changed', () => {
  openTestDatabase();
  closeDatabase();
  expect(getSetting('proxy')).toBeUndefined();
  expect(() => updateSetting('proxy', () => 'overwritten')).toThrow('DATABASE_NOT_OPEN');
});

it('gives each person their own preferences and nobody what belongs to a service', () => {
  openTestDatabase();
  runWithTestIdentity(() => setSetting('modelLevel', 'best'), 'ann');
  runWithTestIdentity(() => expect(getSetting('modelLevel')).toBeUndefined(), 'bob');
  runWithTestIdentity(() => expect(getSetting('modelLevel')).toBe('best'), 'ann');
  expect(() => getSetting('__vzxHostPrograms')).toThrow('trusted settings service');
  expect(() => setSetting('__localProjectIdentity:["x","y"]', 1)).toThrow('scoped facade');
});

it('keeps the preferred model as it is while a migration copies it', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    setSetting('modelLevel', 'best');
    const end = businessAdmission.close('settings');
    setSetting('modelLevel', 'best');
    expect(() => setSetting('modelLevel', 'fast')).toThrow('SELECTIVE_MIGRATION_IN_PROGRESS');
    expect(() => deleteSetting('thinkingLevel')).toThrow('SELECTIVE_MIGRATION_IN_PROGRESS');
    end();
    setSetting('modelLevel', 'fast');
    expect(getSetting('modelLevel')).toBe('fast');
  });
});

it('tells the observer of each change inside its transaction', () => {
  const database = openTestDatabase();
  const observer = vi.fn<MetadataObserver>();
  const stop = observeMetadataWrites(observer);
  const rename = (set: { name?: string; deletedAt?: Date }) =>
    runMetadataWrite('chats', database.update(chats).set(set).where(eq(chats.id, 'a')));

  runMetadataWrite('chats', database.insert(chats).values({ id: 'a', name: 'One' }));
  expect(rename({ name: 'Two' })).toBe(1);
  rename({ deletedAt: new Date() });
  setSetting('sidebarTaskLayout', 1);
  setSetting('sidebarTaskLayout', 1);
  setSetting('sidebarTaskLayout', 2);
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

it('stores secrets only encrypted and reads what is left of them', () => {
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
});
