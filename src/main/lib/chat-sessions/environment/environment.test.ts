import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTestChat } from '../test/test-chat.ts';
import { ManagedConversationPolicies } from './managed-policies.ts';
import { ModeSystemPromptSourceController } from './mode-system-prompt.ts';
import { resolveExecutionPolicyEnvironment, type WorkbenchPackages } from './policy-environment.ts';
import {
  commandUsesSourcePath,
  createRuntimeRelocationPathGuardHookFactory,
  createRuntimeRelocationTurnPrepareHook,
} from './relocation.ts';
import { readNativeSessionSystemReminders } from './session-reminders.ts';
import { prepareWorkspace } from './prepare-workspace.ts';

const conversation = { chatId: 'chat', subChatId: 'sub-chat' };
const manifest = {
  id: 'p',
  version: '1',
  defaultWorkspaceModeIds: ['design'],
  executionConstraints: { forceNoVm: true },
};

function manage(): void {
  const nativeManagement = { schemaVersion: 1, subChatId: 'sub-chat', metadataRevision: false };
  getDatabase()
    .update(chats)
    .set({ ext: JSON.stringify({ nativeManagement }) })
    .run();
}

test('a managed conversation runs only as long as its owner vouches for it', async () => {
  const chat = await createTestChat();
  const policies = new ManagedConversationPolicies();
  await chat.asUser(async () => {
    expect(await policies.resolveConversationAgentPolicy(conversation)).toBeUndefined();
    manage();
    await expect(policies.resolveConversationAgentPolicy(conversation)).rejects.toMatchObject({
      code: 'RUNTIME_UNAVAILABLE',
    });
    const unregister = policies.register({
      resolvePolicy: async () => ({ skills: [] }),
      resolveExecutionConstraints: () => ({ assertCurrent: () => {} }),
    });
    expect(await policies.resolveConversationAgentPolicy(conversation)).toEqual({ skills: [] });
    const moved = { ...conversation, chatId: 'other' };
    await expect(policies.resolveConversationAgentPolicy(moved)).rejects.toMatchObject({
      code: 'SESSION_NOT_FOUND',
    });
    const { assertCurrent } = policies.resolveConversationAgentExecutionConstraints(conversation)!;
    assertCurrent();
    unregister();
    expect(assertCurrent).toThrow(expect.objectContaining({ code: 'RUNTIME_UNAVAILABLE' }));
  });
});

test('a discovered package applies unless the turn is bound to an agent', async () => {
  const chat = await createTestChat();
  const discovered = { enabled: true, source: 'discovered', manifest };
  const packages: WorkbenchPackages = {
    init: async () => {},
    get: () => discovered,
    resolveBinding: ({ persistedId }) =>
      persistedId ? { persistedActiveVadavor: discovered, activeVadavorId: persistedId } : {},
  };
  const resolve = (hasExclusiveAgentBinding: boolean, chatTypeOverride?: string) => {
    const request = {
      ...conversation,
      persistedVadavorId: 'p',
      hasExclusiveAgentBinding,
      chatTypeOverride,
    };
    return chat.asUser(() => resolveExecutionPolicyEnvironment(request, packages));
  };
  expect(resolve(false)).toMatchObject({
    chatType: 'task',
    discoveredVadavorIdForSubTask: 'p',
    skipVm: true,
  });
  expect(resolve(true)).toMatchObject({ discoveredVadavorIdForSubTask: null, skipVm: false });
  expect(resolve(true, 'coding').skipVm).toBe(true);
});

test("a mode's prompt is fetched once, and kept when a refresh fails", async () => {
  const requested: unknown[] = [];
  let now = 0;
  const systemPrompt = { source: 'plain', url: 'https://a.test/', devUrl: 'https://dev.test/' };
  const controller = new ModeSystemPromptSourceController({
    sources: { plain: (text) => text },
    listModes: () => [{ id: 'shop', agentCustomization: { systemPrompt } }],
    getEnvironment: () => 'test',
    fetch: async (url) => new Response('Sell.', { status: requested.push(url) === 1 ? 200 : 500 }),
    now: () => now,
    log,
  });
  for (now of [0, 1, 1e9, 1e9]) expect(await controller.getSystemPrompt('shop')).toBe('Sell.');
  expect(await controller.getSystemPrompt('standard')).toBeUndefined();
  expect(requested).toEqual(['https://dev.test/', 'https://dev.test/']);
});

test('a mode whose instructions could not be fetched gets them a minute later', async () => {
  let now = 0;
  let status = 500;
  const controller = new ModeSystemPromptSourceController({
    sources: { plain: (text) => text },
    listModes: () => [
      {
        id: 'shop',
        agentCustomization: { systemPrompt: { source: 'plain', url: 'https://a.test/' } },
      },
    ],
    getEnvironment: () => 'production',
    fetch: async () => new Response('Sell.', { status }),
    now: () => now,
    log,
  });
  expect(await controller.getSystemPrompt('shop')).toBeUndefined();
  status = 200;
  now = 60_000;
  expect(await controller.getSystemPrompt('shop')).toBe('Sell.');
});

test('an imported task is told where it works and kept out of its old folder, even if a reminder fails', async () => {
  const relocation = { sourceWorktreePath: '/old/task' };
  const chat = await createTestChat({
    agentOptions: (session) => ({
      hooks: createRuntimeRelocationPathGuardHookFactory(relocation)({
        ...session,
        executionEnv: 'local',
        getEmitter: () => undefined,
        safeEmit() {},
      }),
    }),
  });
  const host = { readSystemReminders: () => Promise.reject(new Error('Down')) };
  chat.extensions.prepareHooks.register((context) =>
    readNativeSessionSystemReminders(context, { host, log }),
  );
  chat.extensions.prepareHooks.register(createRuntimeRelocationTurnPrepareHook(relocation));
  const toolCalls = [{ name: 'Bash', input: { command: 'touch ran; ls /old/task/x' } }];
  chat.account.backend.models.arrange([{ toolCalls }, { text: 'Done.' }]);
  await chat.submit('Go on');
  await chat.idle();
  expect(chat.lastModelRequest()).toMatch(
    /Put generated artifacts in \S+outputs.*cannot access its historical/,
  );
  expect(existsSync(path.join(chat.directory, 'work', 'ran'))).toBe(false);
});

test.for([
  ['cat "/old/task"', '/old/task', true],
  ['cat /old/task2 /old/task/a', '/old/task', true],
  ['echo x >/old/task/a', '/old/task/', true],
  ['cat /old/task2 /very/old/task', '/old/task', false],
  ['type c:/old/TASK/a', 'C:\\Old\\task', true],
] as const)('%s names %s: %s', ([command, source, isUsed]) => {
  expect(commandUsesSourcePath(command, source)).toBe(isUsed);
});

test('a failed preparation removes the folders that it created', async () => {
  const directory = path.join(temporaryDirectory(), 'task');
  const create = (folder: string) =>
    folder.endsWith('outputs')
      ? Promise.reject(new Error('Full'))
      : mkdir(folder, { recursive: true });
  await expect(prepareWorkspace(directory, true, create)).rejects.toThrow('Full');
  expect(existsSync(directory)).toBe(false);
});
