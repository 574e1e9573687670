import { expect, test, vi } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createAppServerName } from '#main/lib/apps/constants.ts';
import {
  sampleAppId,
  startTestHost,
  unpackSample,
} from '#main/lib/apps/host/test/installed-sample.ts';
import { createFormOwners } from '#main/lib/apps/views/form-owners.ts';
import { deskComponentBinding } from '#main/lib/data/chats/managed-conversations.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { FrameRoutes } from '#main/lib/mcp/apps/frame-routes.ts';
import { McpAppViews } from '#main/lib/mcp/apps/mcp-app-views.ts';
import { readMcpAppPresentationFact } from '#main/lib/mcp/apps/presentation-fact.ts';
import { getSubChatRecord } from '#main/lib/data/chats/page-records.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { createTestConversation } from '#test/conversation.ts';
import { A2uiUpstreamService } from './a2ui-upstream-service.ts';
import { readFormPackage } from './test/form-package.ts';

const obstacle = await findConfinementObstacle();
const serverName = createAppServerName(sampleAppId);
const adaptorToolName = 'mcp__nk-builtin__Follow-ups__ask_for_trip';
const toolCallId = 'call';
const messageId = 'answer';

/** Has an application answer a tool call in a task of its own with a form. */
async function openForm() {
  const { host, runtime, scope, service: connectors, callTool } = await startTestHost();
  await host.discoverInstalled(await unpackSample('operation-1', await readFormPackage()));
  const asUser = <Value>(work: () => Value): Value => runWithChatIdentityScope(scope!, work);
  const place = asUser(() => createTestConversation());
  const bind = (appId: string): void =>
    asUser(() =>
      deskComponentBinding.write(place.chatId, { schemaVersion: 1, appId, viewId: 'x' }),
    );
  bind(sampleAppId);
  const output = await callTool(serverName, 'ask_for_trip', { place: 'Oslo' });
  const part = {
    type: `tool-${adaptorToolName}`,
    toolName: adaptorToolName,
    toolCallId,
    state: 'output-available',
    output,
  } as MessagePart;
  const saveAnswer = (parts = [part], metadata = {}): void =>
    void asUser(() =>
      saveMessage({ ...place, message: { id: messageId, role: 'assistant', parts, metadata } }),
    );
  saveAnswer();
  const views = new McpAppViews({
    routes: new FrameRoutes(),
    appTools: connectors.appTools,
    pool: runtime.pool,
    listRecords: () => [],
    findSubChat: getSubChatRecord,
    callAuthorizedTool: (...call) => runtime.callAuthorizedTool(...call),
  });
  const owners = createFormOwners(runtime.pool);
  const start = () =>
    new A2uiUpstreamService({
      resolveOwner: (...conversation) => owners.resolveA2uiAppOwner(...conversation),
      readFact: (subChatId, id) =>
        readMcpAppPresentationFact(subChatId, id, undefined, { getLiveAnswer: () => null }),
      findLiveMessageId: () => undefined,
      getClients: () => runtime.pool.getConnected(scope!),
      callTool: ({ name, input, meta, assertCurrent, ...target }) =>
        views.callToolOf(
          scope!,
          target,
          { name, arguments: input, isPreauthorized: true },
          async () => {
            assertCurrent();
            return { meta };
          },
        ),
    });
  const key = { subChatId: place.subChatId, toolCallId };
  const call = {
    ...key,
    adaptorToolName,
    serverName,
    resourceUri: `a2ui://${serverName}/request.json`,
  };
  const action = (requestId: string, to: string, sourceComponentId = 'send') => ({
    ...call,
    action: {
      requestId,
      surfaceId: 'trip',
      sourceComponentId,
      name: 'send_request',
      context: { trip: { place: to } },
    },
  });
  const read = (service: A2uiUpstreamService) =>
    asUser(() => service.getPresentationJournal(place.subChatId, toolCallId));
  return { start, asUser, output, key, call, action, read, bind, saveAnswer, place, host };
}

const draft = (path: string, value: unknown) => ({ surfaceId: 'trip', path, value });

test.runIf(obstacle === undefined)(
  'what the user has entered is still there after a restart',
  async () => {
    const { start, asUser, output, key, call, read, saveAnswer, place } = await openForm();
    const first = start();
    const prepare = () =>
      asUser(() => first.preparePresentationForToolOutput({ ...key, adaptorToolName, output }));
    const [one, other] = await Promise.all([prepare(), prepare()]);
    expect(one).toBe(other);
    expect(one).toMatchObject({ protocolVersion: 'v0.9', schemaVersion: 1 });
    expect(one!.presentationMessages).toHaveLength(3);
    const save = (service: A2uiUpstreamService, expectedRevision: number, value: string) =>
      asUser(() =>
        service.saveDraft({ ...call, expectedRevision, patches: [draft('/trip/place', value)] }),
      );
    expect(await save(first, 0, 'Ber')).toEqual({ revision: 1 });
    expect(await save(first, 1, 'Bergen')).toEqual({ revision: 2 });
    await expect(save(first, 1, 'Rome')).rejects.toThrow('A2UI draft revision conflict');
    // The running turn saves its message again and again, without knowing the form.
    saveAnswer(undefined, { status: 'completed' });

    const second = start();
    const state = { draftRevision: 2, drafts: [draft('/trip/place', 'Bergen')], operations: [] };
    expect(await read(second)).toMatchObject({
      presentationState: state,
      interaction: { enabled: true },
    });
    expect(await save(second, 2, 'Rome')).toEqual({ revision: 3 });
    const { metadata } = asUser(() => getMessageById(place.subChatId, messageId))!;
    expect(metadata).toMatchObject({
      status: 'completed',
      a2uiPresentationStates: { [toolCallId]: { draftRevision: 3 } },
    });
  },
);

test.runIf(obstacle === undefined)('a pressed button reaches the application once', async () => {
  const { start, asUser, call, action, read } = await openForm();
  const service = start();
  const press = (...what: Parameters<typeof action>) =>
    asUser(() => service.callAction(action(...what)));
  const edit = (expectedRevision: number) =>
    asUser(() =>
      service.saveDraft({ ...call, expectedRevision, patches: [draft('/trip/hotel', true)] }),
    );
  await edit(0);
  expect(await press('1', 'Atlantis')).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('No train goes to Atlantis'),
  });
  await expect(press('2', 'Oslo', 'title2')).rejects.toThrow('no owned component');
  expect(await press('3', 'Oslo')).toEqual({ requestId: '3', status: 'succeeded' });
  // The first answer is returned again.
  expect(await press('3', 'Atlantis')).toEqual({ requestId: '3', status: 'succeeded' });
  const form = await read(service);
  expect(form?.presentationMessages.at(-1)).toMatchObject({
    updateComponents: { components: [{ text: 'Sent: Oslo' }] },
  });
  // What was sent belongs to the form now.
  expect(form?.presentationMessages.at(-2)).toMatchObject({
    updateDataModel: { path: '/trip/hotel', value: true },
  });
  expect(form?.presentationState.drafts).toEqual([]);

  const { action: pressed } = action('4', 'Oslo');
  const dataModel = { version: 'v0.9', surfaces: { trip: { note: 'by train' } } };
  await asUser(() => service.callAction({ ...call, action: { ...pressed, dataModel } }));
  expect((await read(service))?.presentationMessages.at(-1)).toMatchObject({
    updateComponents: { components: [{ text: 'Sent: Oslo, by train' }] },
  });
});

test.runIf(obstacle === undefined)(
  'after a crash the user has to look before anything is sent again',
  async () => {
    const { start, asUser, call, action, read, host } = await openForm();
    const first = start();
    const lost = asUser(() => first.callAction(action('1', 'Limbo')));
    const status = async (service: A2uiUpstreamService) =>
      (await asUser(() => service.getActionOperation({ ...call, requestId: '1' })))?.status;
    await vi.waitFor(async () => expect(await status(first)).toBe('pending'));
    const save = (service: A2uiUpstreamService) =>
      asUser(() =>
        service.saveDraft({
          ...call,
          expectedRevision: 0,
          patches: [draft('/trip/place', 'Oslo')],
        }),
      );
    await expect(save(first)).rejects.toThrow('requires verification');

    const second = start();
    expect(await status(second)).toBe('unknown');
    expect((await read(second))?.presentationState.operations).toMatchObject([
      { status: 'unknown' },
    ]);
    await expect(save(second)).rejects.toThrow('requires verification');
    await asUser(() => second.verifyActions(call));
    expect(await save(second)).toEqual({ revision: 1 });
    // The application may have sent the request before it ended.
    await host.shutdownOnce('test');
    expect(await lost).toMatchObject({ status: 'unknown' });
  },
);

test.runIf(obstacle === undefined)('a form belongs to the tasks of its application', async () => {
  const { start, asUser, output, key, call, read, bind, saveAnswer } = await openForm();
  const service = start();
  const prepare = (changes = {}) =>
    asUser(() => service.preparePresentation({ ...call, ...changes }));
  const refusals = [
    [{ serverName: 'Fruit' }, 'A2UI requires the owning NKAPP Chat'],
    [{ toolCallId: 'other' }, 'A2UI presentation owner is unavailable'],
    [
      { adaptorToolName: 'mcp__nk-builtin__Follow-ups__send_request' },
      'A2UI tool identity does not match the stored tool call',
    ],
  ] as const;
  for (const [changes, message] of refusals) {
    await expect(prepare(changes)).rejects.toThrow(message);
  }
  expect(() => asUser(() => service.assertOwner(call, true))).toThrow('are read-only');
  const running = prepare();
  await expect(prepare({ resourceUri: `${call.resourceUri}x` })).rejects.toThrow(
    'does not match pending preparation',
  );
  service.disposeServer({ serverName });
  await expect(running).rejects.toThrow('A2UI live binding is unavailable');
  await prepare();

  bind('com.example.other');
  expect(await read(service)).toMatchObject({
    interaction: { enabled: false, reason: 'CAPABILITY_REVOKED' },
  });
  const elsewhere = { ...key, adaptorToolName, output };
  expect(await asUser(() => service.preparePresentationForToolOutput(elsewhere))).toBeNull();
  saveAnswer([]);
  expect(await read(service)).toBeNull();
});
