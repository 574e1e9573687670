import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import { arrangeLongTurn } from '#main/lib/chat-sessions/test/long-turn.ts';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { renameSubChat } from '#main/lib/data/chats/update-chats.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { isRecord } from '#shared/json.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createCenterClient } from './center-client.ts';
import { RcDataPlaneService } from './data-plane-service.ts';
import { extractInboundUserContent, persistInboundDocuments } from './inbound-content.ts';
import {
  bootstrapRemoteControlIfEnabled,
  registerRcPolicyReconcile,
} from './remote-control-lifecycle.ts';
import { RegisteredSessions } from './registered-sessions.ts';
import { RemoteControlService } from './remote-control-service.ts';
import { findRcMapping } from './session-mapping.ts';
import { startRemoteControlServer } from './test/remote-control-server.ts';

const sessionId = 'remote-sub-chat';
const userMessage = (content: unknown) => ({ type: 'user', message: { role: 'user', content } });

async function setUp() {
  const chat = await createTestChat();
  const server = await startRemoteControlServer();
  const client = createServiceClient({
    baseUrl: server.url,
    errorCodes: { default: 'INVALID_REQUEST' },
    createSession: () => ({
      async request({ method, path: at, json }) {
        const body = JSON.stringify(json);
        const response = await fetch(`${server.url}/${at}`, { method, body: body ?? null });
        const { status, headers } = response;
        if (status === 413) throw new ApiHttpError({ status, headers, data: {} });
        return { status, headers, data: await response.json(), requestId: undefined };
      },
    }),
  });
  const center = createCenterClient(client);
  const listed = new Set(['sub-chat']);
  const listSessions = () =>
    [...listed].map((id) => ({
      localSessionId: id,
      chatId: 'chat',
      subChatId: id,
      cwd: chat.directory,
    }));
  const service = new RemoteControlService({
    config: server.config,
    fetch,
    registered: new RegisteredSessions({
      client,
      listRegisterableSessions: () => [],
      isAttached: (subChatId) => service.isAttached(subChatId),
      log,
    }),
    history: center,
    environment: { id: 'desk', machineName: 'desk', client: center },
    collectors: {
      collectEnabledSkills: async () => [],
      collectEnabledConnectors: async () => [],
      collectInstalledPlugins: async () => [],
    },
    listSessions,
    chatSessions: chat,
    interactions: chat.interactions,
    turnEvents: chat.turnEvents,
    getMemoryDirectory: () => '',
    firstRetryMs: 1,
    log,
  });
  onTestFinished(() => service.shutdown());
  const imported = () =>
    server
      .requestsTo('import')
      .filter(({ isRefused }) => !isRefused)
      .flatMap(({ body }) => body.events as Record<string, unknown>[]);
  const responses = () => server.published().filter(({ type }) => type === 'control_response');
  return { chat, server, service, imported, responses, listed };
}

/** Returns what the remote client shows of the events. */
function describe(events: readonly Record<string, unknown>[]): string[] {
  return events.flatMap(({ message }) => {
    const { method, params, result } = isRecord(message) ? message : {};
    if (isRecord(result)) return String(result.stopReason);
    const { prompt, update } = isRecord(params) ? params : {};
    const textOf = (block: unknown) => (isRecord(block) ? String(block.text) : '');
    if (method === 'session/prompt') return `> ${(prompt as unknown[]).map(textOf).join('')}`;
    const isText = isRecord(update) && update.sessionUpdate === 'agent_message_chunk';
    return isText ? textOf(update.content) : [];
  });
}

test('a remote client continues a conversation, and each of its messages starts one turn', async () => {
  const { chat, server, service, imported } = await setUp();
  const { models } = chat.account.backend;
  models.arrange([{ text: 'Hello.' }, { text: 'One.' }, { text: 'Two.' }]);
  await chat.submit('Hi');
  await chat.idle();
  server.faults.set('import', [413]);
  await chat.asUser(() => service.enable());
  expect(describe(imported())).toEqual(['> Hi', 'Hello.', 'end_turn']);

  server.push({ event_id: 'e1', payload: userMessage('Count') });
  await eventually(() => describe(server.published())).toEqual(['> Count', 'One.', 'end_turn']);
  server.dropStreams();
  server.repeat();
  server.push({ event_id: 'e2', payload: userMessage([{ type: 'text', text: 'On' }]) });
  await eventually(() => describe(server.published()).length).toBe(6);
  await eventually(() => findRcMapping(sessionId)?.lastBrokerEventSeq).toBe(2);
  const prompts = chat.messages().filter(({ role }) => role === 'user');
  expect(prompts).toHaveLength(3);

  chat.asUser(() => renameSubChat({ id: 'sub-chat', name: 'Numbers' }));
  await eventually(() => server.requestsTo('').at(-1)?.body.title).toBe('Numbers');

  // Another start goes on where this one ends.
  await service.shutdown();
  await chat.asUser(() => service.enable());
  expect(service.isAttached('sub-chat')).toBe(true);
  expect(describe(imported())).toHaveLength(3);
  await eventually(() => server.requestsTo('worker/events/stream').at(-1)?.body).toEqual({
    from_sequence_num: '2',
  });
});

test.each([
  ['before remote control was switched on', false],
  ['in a new conversation', true],
])('a turn that began %s is copied once it has ended', async (_name, isNew) => {
  const { chat, server, service, imported, listed } = await setUp();
  const { begun, end } = arrangeLongTurn(chat, ['Done.', 'Bye.']);
  if (isNew) {
    listed.clear();
    await chat.asUser(() => service.enable());
    listed.add('sub-chat');
  }
  await chat.submit('Work');
  await begun();
  if (!isNew) await chat.asUser(() => service.enable());
  await eventually(() => service.isAttached('sub-chat')).toBe(true);
  expect(imported()).toEqual([]);
  end();
  const turn = ['> Work', 'Wait.', 'Done.', 'end_turn'];
  await eventually(() => describe(imported())).toEqual(turn);
  await chat.submit('Stop');
  await eventually(() => describe(server.published())).toEqual(['> Stop', 'Bye.', 'end_turn']);
  await service.shutdown();
  await chat.asUser(() => service.enable());
  expect(describe(imported())).toEqual(turn);
});

test('a remote client answers an approval, and gets the files of the conversation', async () => {
  const { chat, server, service, responses } = await setUp();
  const { directory } = chat;
  const secret = path.join(temporaryDirectory(), 'secret.md');
  const [report, link] = ['report.md', 'link.md'].map((name) => path.join(directory, name));
  for (const file of [secret, report!]) writeFileSync(file, 'Text');
  symlinkSync(secret, link!);
  const parts = [report, link].map((file_path, index) => ({
    type: 'tool-Write',
    toolCallId: String(index),
    toolName: 'Write',
    state: 'output-available',
    input: { file_path, content: 'Text' },
    output: { type: 'create', filePath: file_path },
  }));
  await chat.asUser(async () => {
    const message = { id: 'answer', role: 'assistant' as const, parts: parts as [] };
    saveMessage({ chatId: 'chat', subChatId: 'sub-chat', message });
    await service.enable();
  });
  const waiting = chat.asUser(() =>
    chat.interactions.ask(
      {
        kind: 'permission',
        toolName: 'Bash',
        toolInput: { command: 'ls' },
        surfaceDetails: { title: 'Run a command', subject: 'ls\u202E', reason: 'To look' },
        subChatId: 'sub-chat',
      },
      new AbortController().signal,
    ),
  );
  const findRequest = () => server.published().find(({ type }) => type === 'control_request');
  await eventually(findRequest).toMatchObject({
    request: {
      subtype: 'can_use_tool',
      title: 'Run a command',
      input: {},
      description: 'The agent says: To look\n\nls\\u{202e}',
    },
  });
  const response = { request_id: findRequest()!.request_id, response: { behavior: 'allow' } };
  server.push({ payload: { type: 'control_response', response } });
  expect(await waiting).toMatchObject({ approved: true });

  const requests = [
    { subtype: 'interrupt' },
    { subtype: 'constructor' },
    ...[report, link, '/etc/passwd'].map((file) => ({ subtype: 'prepare_artifact', path: file })),
  ];
  for (const [index, request] of requests.entries()) {
    const request_id = String(index);
    server.push({ payload: { type: 'control_request', request_id, request } });
  }
  await eventually(responses).toMatchObject([
    { response: { subtype: 'success', request_id: '0', result: { stopped: false } } },
    { response: { subtype: 'error', error: 'unsupported subtype: constructor' } },
    { response: { subtype: 'success', result: { artifact_id: 'a1' } } },
    { response: { subtype: 'error', error: expect.stringContaining('outside') } },
    { response: { subtype: 'error', error: 'artifact_not_found' } },
  ]);
});

test('a session goes on if its earlier messages cannot be copied', async () => {
  const catchUp = vi.fn<() => Promise<never>>(() => new Promise(() => {}));
  const getSdkSessionId = (subChatId: string) => (subChatId === 'new' ? null : 'sdk');
  const plane = new RcDataPlaneService({
    catchUp,
    advanceWatermark: () => {
      throw new Error('locked');
    },
    getSdkSessionId,
    handlers: {},
    catchUpTimeoutMs: 1,
    log,
  });
  await plane.runCatchUpBarrier('remote', 'new', '/work');
  expect(catchUp).not.toHaveBeenCalled();
  await plane.runCatchUpBarrier('remote', 'old', '/work');
  expect(catchUp).toHaveBeenCalledOnce();
  plane.handleTurnComplete('remote');
});

const source = { type: 'base64', data: 'SGVsbG8=' };

test.each([
  ['an answer', { type: 'assistant', message: { role: 'user', content: 'a' } }, {}],
  ['a text', userMessage('Hi'), { text: 'Hi' }],
  [
    'pictures',
    userMessage([
      { type: 'text', text: '@[image:a] Look' },
      { type: 'image', source: { ...source, mediaType: 'image/gif' } },
      { type: 'image', source },
      { type: 'image', source: { data: '' } },
      { type: 'image' },
      null,
    ]),
    {
      text: 'Look',
      images: [
        { base64Data: source.data, mediaType: 'image/gif' },
        { base64Data: source.data, mediaType: 'image/png' },
      ],
    },
  ],
  [
    'documents',
    userMessage([
      { type: 'document', title: ' ', filename: 'a.txt', source },
      { type: 'document', source: { ...source, type: 'url' } },
    ]),
    {
      documents: [
        {
          base64Data: source.data,
          filename: 'a.txt',
          mediaType: 'application/octet-stream',
          size: 5,
        },
      ],
    },
  ],
])('a remote client sends %s', (_name, payload, expected) => {
  const empty = { text: '', images: [], documents: [] };
  expect(extractInboundUserContent({ payload })).toEqual({ ...empty, ...expected });
});

test('received documents stay in the uploads of the task', async () => {
  const root = temporaryDirectory();
  const document = { base64Data: source.data, mediaType: 'text/plain', filename: '../a.txt' };
  const workspaces = {
    async prepareUploadsDirectory(chatId: string) {
      if (chatId === 'full') throw new Error('ENOSPC');
      return root;
    },
  };
  const saved = await persistInboundDocuments('chat', [document, document], workspaces);
  const places = saved.map(({ filePath }) => path.relative(root, filePath));
  expect(places).toEqual([
    expect.stringMatching(/^remote-[\w-]+\/\.\._a\.txt$/),
    expect.stringMatching(/^remote-/),
  ]);
  expect(new Set(places).size).toBe(2);
  expect(readFileSync(saved[1]!.filePath, 'utf8')).toBe('Hello');
  expect(await persistInboundDocuments('full', [document], workspaces)).toEqual([]);
});

test('remote control follows the policy of the organisation and the switch of the user', () => {
  const calls: string[] = [];
  const service = {
    enable: async () => void calls.push('enable'),
    shutdown: async () => void calls.push('shutdown'),
  };
  const changes = new Emitter();
  let [isDisabled, isEnabled, exists] = [false, true, false];
  const holder = { peekService: () => (exists ? service : undefined), getService: () => service };
  const switches = { isEnabled: () => isEnabled, log };
  onTestFinished(
    registerRcPolicyReconcile(holder, {
      ...switches,
      isDisabled: () => isDisabled,
      onChanged: changes.on,
    }),
  );
  const change = (value: boolean): void => {
    isDisabled = value;
    changes.emit();
  };
  change(true);
  expect(calls).toEqual([]);
  exists = true;
  for (const value of [false, false, true]) change(value);
  isEnabled = false;
  change(false);
  expect(calls.splice(0)).toEqual(['enable', 'shutdown']);

  bootstrapRemoteControlIfEnabled(holder, { ...switches, owner: undefined });
  isEnabled = true;
  bootstrapRemoteControlIfEnabled(holder, { ...switches, owner: testIdentityScope() });
  expect(calls).toEqual([]);
  bootstrapRemoteControlIfEnabled(holder, { ...switches, owner: undefined });
  expect(calls).toEqual(['enable']);
});
