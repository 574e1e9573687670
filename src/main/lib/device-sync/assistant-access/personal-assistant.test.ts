import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { getGateRegistry } from '#main/lib/config/gates/gate-registry.ts';
import { arrangeLongTurn } from '#main/lib/chat-sessions/test/long-turn.ts';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { getTurnMode } from '#main/lib/permissions/turn-mode.ts';
import { bindClaimSourceRoot } from '#main/lib/system/claim-files/source-root.ts';
import { AssistantComputerTasks } from '#services/local-backend/space-conversations/computer-tasks.ts';
import { addressMapVariable } from '#shared/address-map.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { connectComputer } from '../gateway/test/test-gateway.ts';
import { connectPhone, prompt, sessionId } from '../mobile-remote/test/test-phone.ts';
import { registerPersonalAssistantFeature, takePersonalAssistantRollout } from './rollout.ts';
import { readOutputDirectory } from './session-output.ts';

/** Connects the computer of a user whose assistant runs in the back end. */
async function setUp() {
  const chat = await createTestChat();
  const { backend } = chat.account;
  vi.stubEnv(addressMapVariable, backend.addressMapFile);
  onTestFinished(() => void vi.unstubAllEnvs());
  const phone = await connectPhone(chat);
  const gateway = await connectComputer(chat.account, 'computer');
  const serve = (method: string, params: unknown): Promise<unknown> =>
    (phone.sdk as unknown as Record<string, (request: unknown) => Promise<unknown>>)[method]!(
      params,
    );
  onTestFinished(gateway.serveRequests(serve));
  const { sessions } = await phone.sdk.listSessions(phone.request());
  const records = sessions.map((session) => ({ ...session }));
  await gateway.publishSessionRecords({ records, isComplete: true });

  /** The id of the message in which the user mentions the task. */
  let mention: string | undefined;
  const identityId = backend.accounts.identities[0]!.id;
  const tasks = new AssistantComputerTasks({
    devices: backend.devices,
    findMention: () => mention,
  });
  return {
    chat,
    phone,
    models: backend.models,
    mention: (messageId: string) => (mention = messageId),
    list: () => tasks.list(identityId),
    read: () => tasks.read(identityId, sessionId),
    continue: (text: string) => tasks.continue(identityId, sessionId, text),
  };
}

test('the assistant reads a task, and continues it until the user writes in it', async () => {
  const { chat, models, phone, ...assistant } = await setUp();
  const modes: string[] = [];
  chat.extensions.scopes.register(({ policy }) => {
    modes.push(getTurnMode(policy, 'full_access'));
    return () => {};
  });
  models.arrange([{ text: 'Hello.' }, { text: 'Two.' }, { text: 'Bye.' }, { text: 'Four.' }]);
  await chat.submit('Hi');
  await chat.idle();
  writeFileSync(path.join(chat.directory, 'budget.xlsx'), '');
  expect(assistant.list()).toMatchObject([{ task_id: sessionId, computer: 'The computer' }]);
  expect(await assistant.read()).toMatchObject({
    latest_turns: [{ asked_by: 'user', question: 'Hi', answer: 'Hello.', status: 'completed' }],
    files: expect.arrayContaining(['budget.xlsx']),
  });

  await expect(assistant.continue('Count')).rejects.toThrow('once they have mentioned it');
  assistant.mention('m1');
  await assistant.continue('Count');
  await chat.idle();
  await assistant.continue('Stop');
  await chat.idle();
  expect(await assistant.read()).toMatchObject({
    latest_turns: [
      { question: 'Hi' },
      { asked_by: 'you', question: 'Count', answer: 'Two.' },
      { asked_by: 'you', question: 'Stop', answer: 'Bye.' },
    ],
  });

  // What it has read elsewhere must not act with the user's full access.
  expect(modes).toEqual(['full_access', 'request_approval', 'request_approval']);

  // The same message does not hand the task over again.
  await phone.send('session/prompt', prompt('Let me'));
  await chat.idle();
  // Its messages are still there, and the user's next one may only say "Thanks".
  expect(modes.slice(3)).toEqual(['request_approval']);
  await expect(assistant.continue('More')).rejects.toThrow('once they have mentioned it');
  assistant.mention('m2');
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  await assistant.continue('Work');
  await begun();
  await expect(assistant.continue('More')).rejects.toThrow('busy');
  await chat.asUser(() => chat.sessions.stopByUser('sub-chat'));
  end();
  await expect(assistant.continue('More')).rejects.toThrow('once they have mentioned it');
});

test('the assistant cannot approve anything, nor take a task itself', async () => {
  const { phone } = await setUp();
  const request = phone.request();
  const asAssistant = {
    ...request,
    context: { ...request.context, actorType: 'personal_assistant' as const },
  };
  const change = { ownerType: 'personal_assistant' as const, idempotencyKey: 'k' };
  await expect(phone.sdk.changeOperationControl({ ...asAssistant, ...change })).rejects.toThrow(
    'Only a user can change operation control',
  );
  const { control } = await phone.sdk.changeOperationControl({ ...request, ...change });
  expect(control).toMatchObject({ ownerType: 'personal_assistant', sessionStatus: 'idle' });
  const stale = { ownerType: 'user' as const, idempotencyKey: 'l', expectedRevision: '0' };
  await expect(phone.sdk.changeOperationControl({ ...request, ...stale })).rejects.toMatchObject({
    code: 'ABORTED',
  });
  const answer = { permissionRequestId: 'p', outcome: 'selected', optionId: 'allow', sessionId };
  for (const message of [
    { id: 1, method: 'session/question_response', params: answer },
    { id: 'p', result: { outcome: answer } },
  ]) {
    const jsonRpcMessage = { jsonrpc: '2.0' as const, ...message };
    await expect(
      phone.sdk.dispatchAcp({ ...asAssistant, operationId: 'o', jsonRpcMessage }),
    ).rejects.toMatchObject({ code: 'PERMISSION_DENIED' });
  }
});

test('the results of a task are listed without following links', async () => {
  const folder = temporaryDirectory();
  const output = path.join(folder, 'output');
  mkdirSync(path.join(output, 'charts'), { recursive: true });
  writeFileSync(path.join(output, 'a.txt'), 'abc');
  symlinkSync('/etc', path.join(output, 'link'));
  symlinkSync(output, path.join(folder, 'other'));
  expect(await readOutputDirectory(output)).toMatchObject({
    files: [
      { relativePath: 'a.txt', type: 'file', sizeBytes: 3 },
      { relativePath: 'charts', type: 'directory' },
    ],
    degraded: ['output_symlink_skipped'],
  });
  for (const place of ['other', 'missing'])
    expect(await readOutputDirectory(path.join(folder, place))).toEqual({
      files: [],
      degraded: ['output_unavailable'],
    });
  const home = path.join(folder, 'home');
  symlinkSync(folder, home);
  bindClaimSourceRoot(home);
  const { files } = await readOutputDirectory(path.join(home, 'output'));
  expect(files).toHaveLength(2);
});

test('what the service offers applies from the next start, and only if it is confirmed in each run', () => {
  openTestDatabase();
  const registry = getGateRegistry();
  onTestFinished(() => registry.unsealRegistry());
  const start = (): boolean => {
    registry.unsealRegistry();
    const isEnabled = takePersonalAssistantRollout();
    onTestFinished(registerPersonalAssistantFeature());
    return isEnabled;
  };
  const answer = (value: unknown): void => {
    registry.open({ isCurrent: () => true } as never);
    registry.seal({ isConfirmed: () => true, getValue: () => value, watch: () => {} });
  };
  expect(start()).toBe(false);
  answer(true);
  expect(start()).toBe(true);
  // The run before ended without an answer of the service.
  expect(start()).toBe(false);
  answer(true);
  registry.resetFeatureGateStates('auth-transition');
  expect(start()).toBe(false);
});
