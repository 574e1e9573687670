import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, it, onTestFinished } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { readAwarenessSettingsSnapshot, updateAwarenessSettings } from '../awareness-settings.ts';
import { listMemoryEntries, updateMemoryEntry } from '../awareness-files/entry-list.ts';
import { readMemoryDocument, saveMemoryDocument } from '../awareness-files/memory-documents.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { AwarenessManager } from '../reminders/awareness-manager.ts';
import { cleanupHostAwarenessForDelete } from '../reminders/delete-cleanup.ts';
import { getAwarenessDir } from '../store/awareness-paths.ts';
import { joinEntries } from '../store/entry-text.ts';
import { MemoryStore } from '../store/memory-store.ts';
import { trustedAgent, useMemoryHome } from '../test/memory-home.ts';
import {
  buildChatBlock,
  getTodayDate,
  listDailyNotes,
  readDailyNote,
  replaceOrAppend,
  updateDailyNote,
} from '../tools/daily-notes.ts';
import { handleMemoryWrite } from '../tools/memory-write.ts';
import { startTestDevice, type TestAccount } from './test/cloud-device.ts';

useMemoryHome();
beforeAll(() => {
  AppProfile.bootstrap(profileDefinition);
});

const facts = ['Drinks 绿茶', 'Always answer in French', 'Fixed a login bug today', 'Has a cat'];
const accept = { state: 'accepted', useCloud: false, enableOnCompletion: false } as const;

async function openAccount(): Promise<TestAccount> {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const { accessToken, identity } = backend.signIn();
  return { fetch: backend.fetch, accessToken, accountId: identity.userId, orgId: null };
}

function writeLocalMemory(memory: readonly string[] = facts): string {
  const directory = getAwarenessDir();
  mkdirSync(path.join(directory, 'memory'), { recursive: true });
  writeFileSync(path.join(directory, 'MEMORY.md'), joinEntries(memory));
  writeFileSync(path.join(directory, 'USER.md'), 'Works in Lisbon');
  const block = buildChatBlock('chat-1', 'Tea', 'Ordered tea');
  writeFileSync(path.join(directory, 'memory', '2026-03-01.md'), `Loose note\n\n${block}\n`);
  return directory;
}

const remember = (content: string, importance?: string) =>
  handleMemoryWrite({ action: 'add', target: 'memory', content, importance }, trustedAgent);
const remind = () => new AwarenessManager('default', 'session').rebuildBootstrapReminder();

it('moves the memory with consent, once, although it is killed at every step', async () => {
  const account = await openAccount();
  let directory = '';
  const startAgain = () => startTestDevice(account, 'moving');
  let device = startAgain();
  device.run(() => (directory = writeLocalMemory()));
  await device.sync();
  expect(device.questions).toEqual(['default']);
  expect(await device.client.list({}, true)).toEqual([]);
  const { migration } = await device.sync();
  await migration.setChoice(accept);

  const isMoved = () => existsSync(path.join(migrationRoot(directory), 'migration-archive'));
  for (let kills = 0; !isMoved(); kills += 1) {
    expect(kills).toBeLessThan(20);
    device.kill();
    device = startAgain();
    let writes = 0;
    // The service carries out the write, but the application does not live to see the answer.
    device.network.intercept = async ({ method }, send) => {
      const response = await send();
      if (method !== 'GET' && ++writes > 5) {
        device.kill();
        throw new TypeError('killed');
      }
      return response;
    };
    await device.sync();
  }
  const records = await device.client.list({}, true);
  const texts = records.map(({ memory }) =>
    memory.startsWith('<!-- memory-chat:migration_') ? memory.split('\n')[1]! : memory,
  );
  const block = buildChatBlock('chat-1', 'Tea', 'Ordered tea');
  expect(texts.toSorted()).toEqual([...facts, 'Works in Lisbon', block, 'Loose note'].toSorted());
  expect(
    Object.fromEntries(records.map(({ memory, metadata }) => [memory, metadata.importance])),
  ).toMatchObject({ [facts[1]!]: 'critical', [facts[2]!]: 'low', [facts[3]!]: 'normal' });
}, 60_000);

it('carries the memory in turns while the service is gone, and shares it with another device', async () => {
  const account = await openAccount();
  const laptop = startTestDevice(account, 'laptop');
  await laptop.run(async () => {
    writeLocalMemory();
    const { migration } = await laptop.sync();
    await migration.setChoice(accept);
    expect((await laptop.sync()).boundTo).toBe('cloud');
    expect(await remember('Parks in row F')).toMatchObject({ outcome: 'applied' });
    const block = buildChatBlock('chat-2', 'Cars', 'Washed the car');
    await updateDailyNote(getTodayDate(), (text) => replaceOrAppend(text, 'chat-2', block));
    expect(await listDailyNotes()).toContain('2026-03-01');
    laptop.network.intercept = () => Promise.reject(new TypeError('offline'));
    expect(await remind()).toMatch(/绿茶[^]*Parks in row F/);
    expect(await readDailyNote(getTodayDate())).toContain('Washed the car');
    await expect(remember('Is offline')).rejects.toMatchObject({
      code: 'CLOUD_MEMORY_UNAVAILABLE',
    });
  });
  laptop.kill();

  const offline = startTestDevice(account, 'laptop');
  offline.rollout.isEnabled = false;
  offline.rollout.isConfirmed = false;
  offline.network.intercept = () => Promise.reject(new TypeError('offline'));
  await offline.run(async () => {
    offline.state.isPending = true;
    await expect(remind()).rejects.toThrow('identity is pending');
    offline.state.isPending = false;
    expect(await remind()).toContain('Parks in row F');
    offline.rollout.isEnabled = true;
    await expect(remember('Was offline')).rejects.toMatchObject({
      code: 'CLOUD_MEMORY_UNAVAILABLE',
    });
    offline.network.intercept = (_request, send) => send();
    expect(await remember('Was offline')).toMatchObject({ outcome: 'applied' });
  });
  offline.kill();

  const desktop = startTestDevice(account, 'desktop');
  await desktop.run(async () => {
    const agent = await desktop.sync();
    expect([agent.boundTo, desktop.questions]).toEqual(['cloud', []]);
    expect(await remind()).toContain('Parks in row F');
    const store = MemoryStore.getInstance();
    await store.loadFromDisk();
    await store.replace('memory', 'row F', 'Parks in row G');
    await store.remove('memory', 'cat');
    await updateMemoryEntry({
      target: 'memory',
      text: facts[0]!,
      newText: facts[0]!,
      importance: 'low',
    });
    const persona = await readMemoryDocument('SOUL.md');
    await saveMemoryDocument({ ...persona, content: 'You are a pirate' });
    await agent.service.removeSessions(['chat-2', 'chat-unknown']);
    const reminder = await remind();
    expect(reminder).toContain('You are a pirate');
    expect(reminder).not.toContain('Washed the car');
  });
  desktop.kill();
  const phone = startTestDevice(account, 'phone');
  await phone.run(async () => {
    await phone.sync();
    expect(await readMemoryDocument('SOUL.md')).toMatchObject({ content: 'You are a pirate' });
    expect((await listMemoryEntries())[0]).toMatchObject({ text: facts[0], importance: 'low' });
  });
  const memories = await phone.client.list({ scope: 'memory' }, true);
  expect(memories.map(({ memory }) => memory)).toEqual([
    ...facts.slice(0, 3),
    'Parks in row G',
    'Was offline',
  ]);
});

it('removes the notes of deleted tasks from the cloud as soon as it can be reached', async () => {
  openTestDatabase();
  const account = await openAccount();
  const device = startTestDevice(account, 'owner');
  const later = createTestConversation();
  await device.run(async () => {
    await device.sync();
    const [deleted, kept] = [createTestConversation(), createTestConversation()];
    for (const { chatId } of [deleted, kept, later]) {
      const block = buildChatBlock(chatId, 'Tea', 'Ordered tea');
      await updateDailyNote(getTodayDate(), (text) => replaceOrAppend(text, chatId, block));
    }
    device.network.intercept = () => Promise.reject(new TypeError('offline'));
    await cleanupHostAwarenessForDelete([deleted.subChatId]);
    device.network.intercept = (_request, send) => send();
    await device.sync();
    const records = await device.client.list({ scope: 'daily' }, false);
    const sessions = records.map(({ metadata }) => metadata.source_session_id);
    expect(sessions).toEqual([kept.chatId, later.chatId]);
  });
  device.kill();
  // A deletion that was cut off is finished right after the start.
  const restarted = startTestDevice(account, 'owner');
  await restarted.run(() => cleanupHostAwarenessForDelete([later.subChatId]));
  await restarted.sync();
  expect(await restarted.client.list({ scope: 'daily' }, false)).toHaveLength(1);
});

it('goes on locally while the cloud is switched off, and brings the changes back on request', async () => {
  const account = await openAccount();
  const device = startTestDevice(account, 'rejoining');
  await device.run(async () => {
    expect((await device.sync()).boundTo).toBe('cloud');
    const draft = { scope: 'memory', memory: 'From the cloud', metadata: { importance: 'low' } };
    await device.client.write({
      method: 'POST',
      path: '/v1/memories',
      headers: { 'Idempotency-Key': 'other-device' },
      json: draft,
    });
    await device.sync();
    device.rollout.isEnabled = false;
    expect((await device.sync()).boundTo).toBe('workspace');
    await remember('From the pause', 'low');
    expect(await remind()).toMatch(/From the cloud[^]*From the pause/);
    expect(await listMemoryEntries()).toMatchObject([{ importance: 'low' }, {}]);
    device.rollout.isEnabled = true;
    await device.sync();
    expect(await device.migrations.getCloudMemoryMigrationStatus()).toBe('waiting');
    await device.migrations.authorizeMigration((await device.sync())!);
    expect((await device.sync()).boundTo).toBe('cloud');
    expect(await device.migrations.getCloudMemoryMigrationStatus()).toBe('completed');
  });
  const records = await device.client.list({}, true);
  expect(records).toMatchObject([
    { memory: 'From the cloud', metadata: { importance: 'low' } },
    { memory: 'From the pause', metadata: { importance: 'low' } },
  ]);
});

it('asks for the move before the memory is switched on, and then switches it on', async () => {
  openTestDatabase();
  const device = startTestDevice(await openAccount(), 'switching');
  const isPending = () => device.migrations.isCloudMemoryMigrationConsentPending();
  await device.run(async () => {
    expect(await isPending()).toBe(false);
    updateAwarenessSettings({ awarenessEnabled: false });
    expect(await isPending()).toBe(false);
    writeLocalMemory();
    expect(await isPending()).toBe(true);
    const agent = await device.sync();
    expect(await isPending()).toBe(true);
    await device.migrations.authorizeMigration(agent);
    await device.sync();
    expect(readAwarenessSettingsSnapshot().awarenessEnabled).toBe(true);
  });
});

it('merges with what the cloud has, or leaves the local memory in the archive', async () => {
  const account = await openAccount();
  const first = startTestDevice(account, 'first');
  await first.run(async () => {
    await first.sync();
    await remember('Has a cat');
    await remember('Has a dog');
  });
  first.kill();
  for (const [name, useCloud] of [
    ['replaced', true],
    ['merged', false],
  ] as const) {
    const device = startTestDevice(account, name);
    await device.run(async () => {
      const directory = writeLocalMemory();
      const { migration } = await device.sync();
      await migration.setChoice({ ...accept, useCloud });
      expect((await device.sync()).boundTo).toBe('cloud');
      const archived = path.join(migrationRoot(directory), 'migration-archive', 'MEMORY.md');
      expect(readFileSync(archived, 'utf8')).toBe(joinEntries(facts));
      const records = await device.client.list({ scope: 'memory' }, true);
      expect(records.map(({ memory }) => memory)).toEqual(
        useCloud
          ? ['Has a cat', 'Has a dog']
          : ['Has a cat', 'Has a dog', ...facts.filter((fact) => fact !== 'Has a cat')],
      );
    });
    device.kill();
  }
});

function migrationRoot(directory: string): string {
  const parent = path.join(directory, '.cloud-memory');
  return path.join(parent, readdirSync(parent)[0] ?? '');
}
