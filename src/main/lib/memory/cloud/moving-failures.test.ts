import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, it, onTestFinished } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { openTestDatabase } from '#test/database.ts';
import { clearMemory } from '../awareness-files/clear-memory.ts';
import { readMemoryDocument, saveMemoryDocument } from '../awareness-files/memory-documents.ts';
import { getAwarenessDir } from '../store/awareness-paths.ts';
import { joinEntries } from '../store/entry-text.ts';
import { trustedAgent, useMemoryHome } from '../test/memory-home.ts';
import { buildChatBlock } from '../tools/daily-notes.ts';
import { handleMemoryWrite } from '../tools/memory-write.ts';
import { createEditorStep } from './service/editor-writes.ts';
import { startTestDevice, type TestAccount } from './test/cloud-device.ts';

useMemoryHome();
beforeAll(() => {
  AppProfile.bootstrap(profileDefinition);
});

const accept = { state: 'accepted', useCloud: false, enableOnCompletion: false } as const;

async function openAccount(): Promise<TestAccount> {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const { accessToken, identity } = backend.signIn();
  return { fetch: backend.fetch, accessToken, accountId: identity.userId, orgId: null };
}

function writeNotes(memory: readonly string[], daily: string): string {
  const directory = getAwarenessDir();
  mkdirSync(path.join(directory, 'memory'), { recursive: true });
  writeFileSync(path.join(directory, 'MEMORY.md'), joinEntries(memory));
  const block = buildChatBlock('chat-1', 'Tea', daily);
  writeFileSync(path.join(directory, 'memory', '2026-03-01.md'), block);
  return directory;
}

const remember = (content: string) =>
  handleMemoryWrite({ action: 'add', target: 'memory', content }, trustedAgent);

async function setPersona(content: string): Promise<void> {
  await saveMemoryDocument({ ...(await readMemoryDocument('SOUL.md')), content });
}

/** Returns the files below the directory that contain one of the texts. */
function findTexts(directory: string, texts: readonly string[]): string[] {
  return readdirSync(directory, { recursive: true, encoding: 'utf8' }).filter((name) => {
    const file = path.join(directory, name);
    if (!statSync(file).isFile()) return false;
    const content = readFileSync(file, 'utf8');
    return texts.some((text) => content.includes(text));
  });
}

type Device = ReturnType<typeof startTestDevice>;

/** Kills the device once the service has carried out its `count`th write of the method. */
function killAfter(device: Device, method: string, count = 1): void {
  let writes = 0;
  device.network.intercept = async (request, send) => {
    const response = await send();
    if (request.method === method && ++writes === count) {
      device.kill();
      throw new TypeError('killed');
    }
    return response;
  };
}

const listTexts = async ({ client }: Device): Promise<string[]> =>
  (await client.list({}, true)).map(({ memory }) => memory);

it('brings over what was changed on the device while the move was interrupted', async () => {
  const account = await openAccount();
  const start = () => startTestDevice(account, 'moving');
  let device = start();
  await device.run(async () => {
    writeNotes(['Has a cat', 'Has a dog'], 'Ordered tea');
    await setPersona('You are a pirate');
    const { migration } = await device.sync();
    await migration.setChoice(accept);
    // The third POST reads the persona's version, and the fourth and fifth write the persona and an entry.
    killAfter(device, 'POST', 6);
    await device.sync();
  });
  expect(await listTexts(device)).not.toEqual([]);
  device = start();
  await device.run(async () => {
    writeNotes(['Has a cat', 'Has a bird'], 'Ordered coffee');
    await setPersona('You are a captain');
    killAfter(device, 'DELETE');
    await device.sync();
  });
  device = start();
  await device.run(async () => {
    expect((await device.sync()).boundTo).toBe('cloud');
    expect(await readMemoryDocument('SOUL.md')).toMatchObject({ content: 'You are a captain' });
  });
  expect((await listTexts(device)).toSorted()).toEqual(
    ['Has a cat', 'Has a bird', buildChatBlock('chat-1', 'Tea', 'Ordered coffee')].toSorted(),
  );
});

it('deletes the memory on all devices, with what its move has left on this one', async () => {
  openTestDatabase();
  const account = await openAccount();
  const texts = ['Has a cat', 'Ordered tea', 'Has a plane'];
  const other = startTestDevice(account, 'other');
  await other.run(async () => {
    await other.sync();
    await remember('Has a boat');
  });
  other.kill();
  const device = startTestDevice(account, 'deleting');
  const directory = await device.run(async () => {
    const created = writeNotes(['Has a cat'], 'Ordered tea');
    await setPersona('You are a pirate');
    const { migration } = await device.sync();
    await migration.setChoice(accept);
    expect((await device.sync()).boundTo).toBe('cloud');
    expect(findTexts(created, texts)).not.toEqual([]);
    await device.client.write({
      method: 'POST',
      path: '/v1/memories',
      headers: { 'Idempotency-Key': 'other-device' },
      json: { scope: 'memory', memory: 'Has a plane', metadata: {} },
    });
    await clearMemory();
    return created;
  });
  expect(await listTexts(device)).toEqual([]);
  expect(findTexts(directory, [...texts, 'Has a boat'])).toEqual([]);
  device.kill();
  const restarted = startTestDevice(account, 'deleting');
  await restarted.run(async () => {
    expect(await restarted.sync()).toMatchObject({ boundTo: 'cloud' });
    expect(restarted.questions).toEqual([]);
    expect(await readMemoryDocument('SOUL.md')).toMatchObject({ content: 'You are a pirate' });
  });
});

it('finishes an interrupted return to the cloud after the agent has written on', async () => {
  const device = startTestDevice(await openAccount(), 'returning');
  await device.run(async () => {
    await device.sync();
    await remember('Has a cat');
    device.rollout.isEnabled = false;
    await device.sync();
    await remember('Has a dog');
    writeFileSync(path.join(getAwarenessDir(), 'SOUL.md'), 'You are a pirate');
    device.rollout.isEnabled = true;
    const agent = await device.sync();
    device.network.intercept = async ({ method, path: address }, send) => {
      const response = await send();
      // The entry has been written when the persona's turn comes.
      if (
        method === 'POST' &&
        address.endsWith('/config') &&
        (await listTexts(device)).length > 1
      ) {
        throw new TypeError('offline');
      }
      return response;
    };
    await device.migrations.authorizeMigration(agent);
    expect((await device.sync()).boundTo).toBe('workspace');
    await handleMemoryWrite(
      { action: 'replace', target: 'memory', old_text: 'dog', content: 'Has a bird' },
      trustedAgent,
    );
    device.network.intercept = (_request, send) => send();
    expect((await device.sync()).boundTo).toBe('cloud');
    expect(await readMemoryDocument('SOUL.md')).toMatchObject({ content: 'You are a pirate' });
  });
  expect(await listTexts(device)).toEqual(['Has a cat', 'Has a bird']);
});

it('says that the cloud has no room for the memory, and moves it once it is smaller', async () => {
  openTestDatabase();
  const account = await openAccount();
  const first = startTestDevice(account, 'first');
  await first.run(async () => {
    await first.sync();
    await remember('a'.repeat(10_000));
  });
  first.kill();
  const device = startTestDevice(account, 'second');
  await device.run(async () => {
    const directory = writeNotes(['Has a cat', 'b'.repeat(10_000)], 'Ordered tea');
    const agent = await device.sync();
    await device.migrations.authorizeMigration(agent);
    await device.sync();
    expect(await device.migrations.describe()).toMatchObject({
      status: 'failed',
      isTooLarge: true,
    });
    writeFileSync(path.join(directory, 'MEMORY.md'), 'Has a cat');
    await device.migrations.authorizeMigration(agent);
    await device.sync();
    expect(await device.migrations.describe()).toMatchObject({ status: 'completed' });
  });
  expect(await listTexts(device)).toHaveLength(3);
});

it.each([[[]], [['Has a boat', 'Has a cat']]])(
  'takes back what a cancelled move has added to %j, and can begin it anew',
  async (shared) => {
    openTestDatabase();
    const device = startTestDevice(await openAccount(), `cancelling-${shared.length}`);
    await device.run(async () => {
      const directory = writeNotes(['Has a cat', 'Has a dog'], 'Ordered tea');
      for (const memory of shared) {
        const metadata = { importance: 'normal' };
        const draft = { scope: 'memory', memory, metadata } as const;
        await device.client.write(createEditorStep(undefined, draft));
      }
      const agent = await device.sync();
      await device.migrations.authorizeMigration(agent);
      device.network.intercept = async ({ method, path: address }, send) => {
        const response = await send();
        const isEntry = method === 'POST' && !address.endsWith('/config');
        if (isEntry) await device.migrations.skip();
        return response;
      };
      await device.sync();
      expect(await listTexts(device)).not.toEqual(shared);
      device.network.intercept = (_request, send) => send();
      await device.sync();
      expect(await listTexts(device)).toEqual(shared);
      expect(findTexts(path.join(directory, '.cloud-memory'), ['Has a dog'])).toEqual([]);
      rmSync(path.join(directory, 'memory'), { recursive: true });
      rmSync(path.join(directory, 'MEMORY.md'));
      expect(await device.sync()).toMatchObject({ boundTo: undefined, attempt: 0 });
      writeNotes(['Has a cat', 'Has a dog'], 'Ordered tea');
      await device.migrations.authorizeMigration(agent);
      expect((await device.sync()).boundTo).toBe('cloud');
    });
    expect((await listTexts(device)).slice(0, -1).toSorted()).toEqual(
      [...new Set([...shared, 'Has a cat', 'Has a dog'])].toSorted(),
    );
  },
);

/** Starts a device whose move has failed after its first entry. */
async function startFailedDevice(name: string): Promise<{ device: Device; directory: string }> {
  openTestDatabase();
  const device = startTestDevice(await openAccount(), name);
  const directory = await device.run(async () => {
    const created = writeNotes(['Has a cat', 'Has a dog'], 'Ordered tea');
    await setPersona('You are a pirate');
    await device.migrations.authorizeMigration(await device.sync());
    let writes = 0;
    device.network.intercept = async ({ method, path: address }, send) => {
      const isEntry = method === 'POST' && address === '/v1/memories';
      return isEntry && ++writes > 1
        ? Response.json({ code: 'INVALID_ARGUMENT' }, { status: 400 })
        : send();
    };
    await device.sync();
    expect(await device.migrations.describe()).toMatchObject({ status: 'failed' });
    return created;
  });
  expect(await listTexts(device)).toEqual(['Has a cat']);
  return { device, directory };
}

it('deletes what a failed move has left, here and in the cloud', async () => {
  const { device, directory } = await startFailedDevice('deleting-failed');
  await device.run(async () => {
    await clearMemory();
    await device.sync();
  });
  expect(await listTexts(device)).toEqual([]);
  expect(findTexts(directory, ['Has a cat', 'Ordered tea'])).toEqual([]);
});

it('leaves nothing of a failed move in the cloud if the user prefers what was there', async () => {
  const { device } = await startFailedDevice('preferring-cloud');
  await device.run(async () => {
    await device.migrations.useCloud();
    expect((await device.sync()).boundTo).toBe('cloud');
  });
  expect(await listTexts(device)).toEqual([]);
});
