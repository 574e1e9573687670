import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, it, onTestFinished } from 'vitest';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { installLocalIdentitySource, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { openTestDatabase } from '#test/database.ts';
import { createTestConversation } from '#test/conversation.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { type CloudMemoryAccess, connectCloudMemory } from '../cloud-memory-access.ts';
import { getAwarenessDir } from '../store/awareness-paths.ts';
import { AwarenessIdentityContext } from '../store/identity-context.ts';
import { MemoryStore } from '../store/memory-store.ts';
import { useMemoryHome } from '../test/memory-home.ts';
import {
  buildChatBlock,
  getTodayDate,
  parseChatBlocks,
  getDailyNotePath,
  updateDailyNote,
} from '../tools/daily-notes.ts';
import { AGENTS_BYTE_LIMIT } from './bootstrap-files.ts';
import { saveCustomInstructions } from './custom-instructions.ts';
import { cleanupHostAwarenessForDelete } from './delete-cleanup.ts';
import { buildHostAwarenessReminder, prepareHostAwarenessRuntime } from './host-awareness.ts';
import { readReview, refreshLocalInstructionsSafety, sidecar } from './instructions-review.ts';

useMemoryHome();
beforeAll(() => AppProfile.bootstrap(profileDefinition));

function connect(baseUrl: string, more: Partial<CloudMemoryAccess> = {}) {
  const submitted: string[] = [];
  const disconnect = connectCloudMemory({
    isCloudAccount: () => false,
    getRolloutPolicy: () => ({ enabled: true, cloudReflectionEnabled: false }),
    getService: () => undefined,
    instructionsReview: {
      getBaseUrl: () => baseUrl,
      getAccount: () => ({ userId: 'ann', orgId: '' }),
      async submit({ content }) {
        submitted.push(content);
        return { cleared: true };
      },
    },
    ...more,
  });
  onTestFinished(disconnect);
  return submitted;
}

const instructionsFile = () => path.join(getAwarenessDir(), 'AGENTS.md');
const review = () => readReview(instructionsFile(), readFileSync(instructionsFile(), 'utf8'));

it('keeps a review record of the instructions and submits it once', () =>
  runWithTestIdentity(async () => {
    const submitted = connect('https://memory.test');
    await saveCustomInstructions('Be brief');
    expect(review()).toMatchObject({ action: 'create', submitted: false, previous: null });
    await saveCustomInstructions('Be kind');
    expect(review()).toMatchObject({ action: 'update', previous: { action: 'create' } });
    const refresh = () => refreshLocalInstructionsSafety('default', new AwarenessIdentityContext());
    await refresh();
    await refresh();
    expect(submitted).toEqual(['Be kind']);
    expect(review()).toMatchObject({ submitted: true, cleared: true });
    await saveCustomInstructions(' ');
    expect(review()).toMatchObject({ submitted: true, cleared: false });
    await expect(saveCustomInstructions('x'.repeat(AGENTS_BYTE_LIMIT + 1))).rejects.toThrow(
      'exceed the file size limit',
    );
  }, 'reviewed'));

it.for(['http://memory.test', 'https://me@memory.test', 'https://memory.test?a=1'])(
  'sends no instructions to %s',
  (address) =>
    runWithTestIdentity(async () => {
      const submitted = connect(address);
      await saveCustomInstructions(`Be brief at ${address}`);
      await refreshLocalInstructionsSafety('default', new AwarenessIdentityContext());
      expect(existsSync(sidecar(instructionsFile()))).toBe(false);
      expect(submitted).toEqual([]);
    }, 'local'),
);

it('forgets what deleted tasks have noted, here and in the cloud', async () => {
  openTestDatabase();
  await runWithTestIdentity(async () => {
    const [deleted, kept] = [createTestConversation(), createTestConversation()];
    for (const { chatId } of [deleted, kept]) {
      const block = buildChatBlock(chatId, 'Tea', 'Ordered tea');
      await updateDailyNote(getTodayDate(), (text) => `${text}${block}\n`);
    }
    const removals: (readonly string[])[] = [];
    let isOffline = true;
    connect('https://memory.test', {
      isCloudAccount: () => true,
      getService: () => ({
        sync: async () => {},
        getDirectory: () => '',
        getCore: () => undefined,
        pendingReflection: () => undefined,
        recoverReflection: async () => undefined,
        reflectionSnapshot: () => Promise.reject(new Error('offline')),
        runReflection: () => Promise.reject(new Error('offline')),
        async removeSessions(chatIds) {
          if (isOffline) throw new Error('offline');
          removals.push(chatIds);
        },
      }),
    });
    await cleanupHostAwarenessForDelete([deleted.subChatId]);
    const note = readFileSync(getDailyNotePath(getTodayDate()), 'utf8');
    expect(parseChatBlocks(note).map(({ chatId }) => chatId)).toEqual([kept.chatId]);
    isOffline = false;
    await cleanupHostAwarenessForDelete([kept.subChatId]);
    await expect.poll(() => removals).toEqual([[deleted.chatId, kept.chatId]]);
    const foreign = createTestConversation({ owner: 'somebody' });
    await expect(cleanupHostAwarenessForDelete([foreign.subChatId])).rejects.toThrow(
      'IDENTITY_OWNER_MISMATCH',
    );
  });
});

it('continues a session after its owner has signed in again', async () => {
  openTestDatabase();
  const { subChatId } = createTestConversation({ owner: 'returning' });
  const build = (activationId: string, startup: 'create' | 'resume') => {
    const scope = { ...testIdentityScope('returning'), activationId };
    const signOut = installLocalIdentitySource({
      activeScope: scope,
      pausedScope: undefined,
      requireScope: () => scope,
      waitForScope: async () => {},
    });
    return runWithChatIdentityScope(scope, async () => {
      await MemoryStore.getInstance().add('user', `Known since ${activationId}`);
      prepareHostAwarenessRuntime({ subChatId, sessionId: 'one', enabled: true, startup });
      const reminder = await buildHostAwarenessReminder(subChatId, { id: 'm', isRepeated: false });
      await reminder?.confirm();
      return reminder?.text;
    }).finally(signOut);
  };
  expect(await build('monday', 'create')).toContain('Known since monday');
  expect(await build('tuesday', 'resume')).toMatch(/1 added, 0 removed.*Known since tuesday/s);
});

it('goes on without memory if its folder cannot be used', async () => {
  openTestDatabase();
  await runWithTestIdentity(async () => {
    const { subChatId } = createTestConversation({ owner: 'broken' });
    const directory = getAwarenessDir();
    rmSync(directory, { recursive: true, force: true });
    mkdirSync(path.dirname(directory), { recursive: true });
    writeFileSync(directory, 'a file in place of the folder');
    const prepare = (sessionId: string) =>
      prepareHostAwarenessRuntime({ subChatId, sessionId, enabled: true, startup: 'create' });
    const build = () => buildHostAwarenessReminder(subChatId, { id: 'm', isRepeated: false });
    prepare('one');
    expect(await build()).toBeUndefined();
    rmSync(directory);
    prepare('one');
    expect(await build()).toBeUndefined();
    await MemoryStore.getInstance().add('user', 'Likes tea');
    prepare('two');
    expect((await build())?.text).toContain('Likes tea');
  }, 'broken');
});
