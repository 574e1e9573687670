import { afterEach, expect, test, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import {
  APP_VIEW_METHODS,
  APP_VIEW_PORT_OFFER,
  type AppViewDocument,
  type AppViewMessage,
  type AppViewPush,
  type AppViewReply,
} from '#shared/apps/views.ts';
import { PREFILL_METHOD } from '#shared/embedded-apps/protocol.ts';
import { AppHostConnection } from '../embedded-apps/app-connection/app-host-connection.ts';
import { MessagePortTransport } from '../embedded-apps/transports/message-port-transport.ts';
import { listStandardAppApiFeatures, StandardAppPortBroker } from './port-broker.ts';

type Options = ConstructorParameters<typeof StandardAppPortBroker>[0];

const grant: AppViewDocument = {
  documentId: 'document',
  viewInstanceId: 'instance',
  appName: 'App',
  appId: 'follow-ups',
  viewId: 'main',
  title: 'Follow-ups',
  address: 'nkapp://frame.follow-ups/main/index.html',
  origin: 'nkapp://follow-ups',
  operations: ['input.prefill', 'open-link'],
  conversation: { chatId: 'chat', subChatId: 'sub' },
  bindingRevision: 1,
};

const open: { close: () => Promise<unknown> }[] = [];
afterEach(async () => {
  for (const end of open.splice(0)) await end.close().catch(() => undefined);
});

const anything = {
  params: async (value: unknown) => ({ valid: true as const, value }),
  result: async (value: unknown) => ({ valid: true as const, value }),
};

/** Plays the main process. A test replaces the answers that it is about. */
function createMain(answers: Partial<Record<AppViewMessage['kind'], (message: never) => unknown>>) {
  const sent: AppViewMessage[] = [];
  let bindings = 0;
  const usual: typeof answers = {
    connect: () => ({ bindingId: `binding-${(bindings += 1)}`, preparesClose: false }),
    invoke: ({ input }: { input: unknown }) => ({
      lastProgressSequence: 0,
      result: { ok: true, value: { echo: input } },
    }),
    'session-context': () => ({ conversation: grant.conversation }),
  };
  const send = async (message: AppViewMessage): Promise<AppViewReply> => {
    sent.push(message);
    const answer = answers[message.kind] ?? usual[message.kind];
    return { ok: true, value: (await answer?.(message as never)) ?? null };
  };
  const count = (kind: AppViewMessage['kind']): number =>
    sent.filter((message) => message.kind === kind).length;
  return { sent, send, count };
}

function createBroker({ send }: Pick<Options, 'send'>, options: Partial<Options> = {}) {
  const reported: unknown[] = [];
  const broker = new StandardAppPortBroker({
    grant,
    binding: { appId: 'follow-ups', viewId: 'main', documentId: 'document' },
    owners: {},
    hostContext: { theme: 'light', locale: 'en' },
    validate: async () => undefined,
    send,
    isCurrentDocument: () => true,
    isInteractive: () => true,
    releaseEndpoint: async () => undefined,
    report: (error) => reported.push(error),
    ...options,
  });
  open.push(broker);
  return { broker, reported };
}

/** Shows a view with the broker. The returned connection is the view's own end. */
async function showView(
  main: ReturnType<typeof createMain>,
  options: Partial<Options> = {},
  needsConfirmation: () => unknown = () => false,
) {
  const { broker, reported } = createBroker(main, options);
  const posted: { message: unknown; origin: string }[] = [];
  const heard: Record<string, unknown>[] = [];
  const view = new AppHostConnection('app', { name: 'view', version: '1' }, {});
  open.push(view);
  const { invoke, checkBeforeClose, ...told } = APP_VIEW_METHODS;
  view.registerExtensionMethod(invoke, anything);
  view.registerExtensionMethod(checkBeforeClose, anything);
  view.setHandler(checkBeforeClose, async () => ({
    confirmationRequired: await needsConfirmation(),
  }));
  for (const [name, method] of Object.entries(told)) {
    view.registerExtensionMethod(method, anything);
    view.setHandler(method, (params) => {
      heard.push({ name, ...(params as object) });
      return { accepted: true };
    });
  }
  let ready = Promise.resolve();
  const frame = {
    postMessage(message: unknown, origin: string, [port]: MessagePort[]) {
      posted.push({ message, origin });
      ready = view.connect(new MessagePortTransport(port!));
    },
  };
  await broker.offer(frame as unknown as Window, grant.origin, () => 'http://page.localhost');
  await ready;
  await eventually(() => broker.bindingId).toBeTruthy();
  const call = (command: string, input: unknown = {}, callId: string = crypto.randomUUID()) =>
    view.requestExtension(invoke, { callId, command, input });
  const push = (method: AppViewPush['method'], message: object): void =>
    broker.deliver({
      method,
      message: { bindingId: broker.bindingId, ...message },
    } as AppViewPush);
  return { broker, view, call, push, heard, posted, reported };
}

test('carries commands, their progress and events between a view and its application', async () => {
  let progress = (): void => {};
  const main = createMain({
    invoke: ({ operation }: { operation: string }) => {
      if (operation === 'fail') {
        const error = { code: 'HANDLER_FAILED', message: 'No such item', retryable: false };
        return { lastProgressSequence: 0, result: { ok: false, error } };
      }
      // The result overtakes what the application has reported before.
      setTimeout(progress);
      return { lastProgressSequence: 2, result: { ok: true, value: ['a'] } };
    },
  });
  const { broker, call, push, heard, posted } = await showView(main);
  expect(posted).toEqual([
    { message: { type: APP_VIEW_PORT_OFFER, grant }, origin: 'http://page.localhost' },
  ]);
  progress = () => {
    for (const sequence of [1, 2]) {
      push('app/binding', {
        kind: 'progress',
        requestId: 'one',
        sequence,
        progress: sequence * 40,
      });
    }
  };
  const result = await call('list', {}, 'one');
  expect(heard).toMatchObject([
    { name: 'progress', callId: 'one', payload: 40 },
    { name: 'progress', callId: 'one', payload: 80 },
  ]);
  expect(result).toEqual({ value: ['a'] });
  await expect(call('fail')).rejects.toMatchObject({
    message: 'No such item',
    data: { code: 'HANDLER_FAILED' },
  });
  heard.length = 0;
  push('app/event', { event: 'changed', payload: { id: 1 }, bindingId: 'an earlier one' });
  push('app/event', { event: 'changed', payload: { id: 2 } });
  push('app/event', { event: 'changed', payload: { id: 3 } });
  await eventually(() => heard.length).toBe(2);
  await broker.tellEvent('ui.agentDock.surfaceChange', { isVisible: false });
  expect(heard).toMatchObject([
    { event: 'changed', sequence: 1, payload: { id: 2 } },
    { event: 'changed', sequence: 2, payload: { id: 3 } },
    { event: 'ui.agentDock.surfaceChange', sequence: 3, payload: { isVisible: false } },
  ]);
});

test.each([
  { lastProgressSequence: -1, result: { ok: true } },
  { lastProgressSequence: 1.5, result: { ok: true } },
  { lastProgressSequence: 0 },
])('refuses an incomplete answer: %j', async (answer) => {
  const main = createMain({ invoke: () => answer });
  const { broker } = await showView(main);
  const call = { callId: 'one', operation: 'list', input: {} };
  await expect(broker.desktop.invoke(call, new AbortController().signal)).rejects.toThrow(
    'Invalid Gateway progress watermark',
  );
});

test('a view that loses its binding learns what it has missed, and gets a new one', async () => {
  let answer = (_value: unknown): void => {};
  const main = createMain({ invoke: () => new Promise((resolve) => (answer = resolve)) });
  const { broker, call, push, heard } = await showView(main);
  const first = broker.bindingId;
  const pending = call('list');
  await eventually(() => main.count('invoke')).toBe(1);
  push('app/binding', { kind: 'reset' });
  await eventually(() => heard).toMatchObject([
    { name: 'state', state: 'reset', bindingId: first },
  ]);
  // The answer belongs to an application that has ended.
  answer({ lastProgressSequence: 0, result: { ok: true, value: 1 } });
  await expect(pending).rejects.toMatchObject({
    data: { code: 'INVOCATION_CANCELLED', reason: 'binding-reset' },
  });
  expect(main.sent).toContainEqual({ kind: 'detach', bindingId: first });
  await eventually(() => broker.bindingId).toBe('binding-2');
  push('app/event', { event: 'changed', payload: null });
  await eventually(() => heard.at(-1)).toMatchObject({ event: 'changed', sequence: 1 });
});

/** Connects a view that moves to another conversation while its application starts. */
function createMovingView() {
  let cancel = (_reason: Error): void => {};
  const starting = new Promise((_resolve, reject) => (cancel = reject));
  const answers = [starting, { bindingId: 'second', preparesClose: false }];
  const main = createMain({
    connect: () => answers.shift(),
    cancel: () => cancel(new Error('The request was cancelled')),
  });
  const { broker } = createBroker(main);
  const move = async (): Promise<void> => {
    await eventually(() => main.count('connect')).toBe(1);
    await broker.desktop.reset();
  };
  return { broker, move };
}

test('a call waits for the application although the view moves while that starts', async () => {
  const { broker, move } = createMovingView();
  const call = { callId: 'one', operation: 'list', input: 1 };
  const answer = broker.desktop.invoke(call, new AbortController().signal);
  await move();
  expect(await answer).toEqual({ echo: 1 });
});

test('a view that calls nothing is connected too if it moves while its application starts', async () => {
  const { broker, move } = createMovingView();
  broker.desktop.open().catch(() => undefined);
  await move();
  await vi.waitFor(() => expect(broker.bindingId).toBe('second'));
});

test('moves a view to another conversation without a new port', async () => {
  const { broker, view, posted } = await showView(createMain({}));
  const conversation = { chatId: 'chat', subChatId: 'other' };
  await expect(broker.rebind({ ...grant, documentId: 'another' })).rejects.toThrow(
    'Cannot move a Standard App to another Document',
  );
  await broker.rebind({ ...grant, conversation, bindingRevision: 2 });
  await eventually(() => broker.bindingId).toBe('binding-2');
  expect(posted).toHaveLength(1);
  expect(view.getState()).toBe('ready');
});

test('a view writes into the composer and opens conversations only while the user works in it', async () => {
  let isInteractive = true;
  const prefill = vi.fn<() => Promise<void>>(async () => undefined);
  const { broker, view, call } = await showView(createMain({}), {
    owners: { prefill },
    isInteractive: () => isInteractive,
  });
  await view.request(PREFILL_METHOD, { text: 'Write to Ann' });
  expect(prefill.mock.calls[0]?.slice(0, 2)).toEqual(['Write to Ann', 'if-empty']);
  await expect(view.request(PREFILL_METHOD, { text: 'Use @[skill:x]' })).rejects.toThrow(
    'cannot select privileged skills',
  );
  isInteractive = false;
  await expect(view.request(PREFILL_METHOD, { text: 'Again' })).rejects.toMatchObject({
    data: { code: 'PERMISSION_DENIED' },
  });
  expect(prefill).toHaveBeenCalledTimes(1);
  for (const operation of ['ui.session.open', 'chat.clearActiveSession', 'chat.setActiveSession']) {
    await expect(call(operation, { sessionId: 'own' })).rejects.toMatchObject({
      data: { code: 'PERMISSION_DENIED' },
    });
  }
  const binding = { appId: 'follow-ups', viewId: 'main', documentId: 'document' };
  expect(broker.authorize('open-link', { binding })).toBe(true);
  expect(broker.authorize('message', { binding })).toBe(false);
});

test.each([
  [{ operations: ['input.addAttachment'], internalInput: true }, true, false],
  [{ operations: ['input.addAttachment'], internalInput: false }, false, false],
  [{ operations: [], internalInput: true }, false, false],
] as const)('references need a right of their own: %j', async (rights, inBackground, inFront) => {
  const { operations, internalInput } = rights;
  const { broker } = await showView(createMain({}), {
    grant: { ...grant, operations },
    internalInput,
    isInteractive: () => false,
  });
  const context = { binding: { appId: 'follow-ups', viewId: 'main', documentId: 'document' } };
  const operation = 'internal.ui.input.references.update';
  expect(broker.authorize(operation, { ...context, isBackground: true })).toBe(inBackground);
  expect(broker.authorize(operation, context)).toBe(inFront);
});

test('cancels a connection that is no longer wanted, exactly once', async () => {
  const main = createMain({ connect: () => new Promise(() => undefined) });
  const { broker } = createBroker(main);
  const connecting = broker.desktop.open();
  await eventually(() => main.count('connect')).toBe(1);
  void broker.desktop.reset();
  connecting.catch(() => undefined);
  await eventually(() => main.count('cancel')).toBe(1);
  const [connect, cancel] = main.sent as { requestId: string }[];
  const { requestId } = connect!;
  expect(cancel).toEqual({ kind: 'cancel', requestId, delivery: 'standard-v1' });
});

test('only the newest request for the conversation counts', async () => {
  const answers: ((context: object) => void)[] = [];
  const main = createMain({
    'session-context': () => new Promise<object>((done) => answers.push(done)),
  });
  const { broker, view } = await showView(main);
  const second = broker.refreshSessionContext();
  await eventually(() => answers.length).toBe(2);
  answers[1]!({ conversation: { chatId: 'chat', subChatId: 'new' } });
  answers[0]!({ conversation: { chatId: 'chat', subChatId: 'old' } });
  await second;
  const latest = { session: { context: { conversation: { subChatId: 'new' } } } };
  await eventually(() => view.getHostContext()).toMatchObject(latest);
  await vi.waitFor(() => expect(main.count('session-context')).toBe(2));
});

test('gives the port only to the view itself', async () => {
  const postMessage = vi.fn<() => void>();
  const frame = { postMessage } as unknown as Window;
  for (const origin of ['nkapp://*', 'https://example.com']) {
    const { broker } = createBroker(createMain({}));
    await expect(broker.offer(frame, origin)).rejects.toThrow('Invalid native Standard App origin');
  }
  let isCurrent = true;
  const releaseEndpoint = vi.fn<() => Promise<void>>(async () => undefined);
  const { broker } = createBroker(createMain({}), {
    isCurrentDocument: () => isCurrent,
    validate: async () => void (isCurrent = false),
    releaseEndpoint,
  });
  await expect(broker.offer(frame, grant.origin)).rejects.toThrow('expired before port transfer');
  expect(postMessage).not.toHaveBeenCalled();
});

test.each([
  ['has nothing to save', false, undefined, 'allowed'],
  ['has unsaved work that may go', true, true, 'confirmed'],
  ['has unsaved work that the user keeps', true, false, 'cancelled'],
  ['fails to answer', new Error('Broken'), false, 'cancelled'],
])('closing a view that %s', async (_what, unsaved, answer, decision) => {
  const needsConfirmation = async (): Promise<boolean> => {
    if (typeof unsaved === 'boolean') return unsaved;
    throw unsaved;
  };
  const confirmClose = vi.fn<() => Promise<boolean>>(async () => answer ?? false);
  const owners = { confirmClose };
  const { broker } = await showView(createMain({}), { owners }, needsConfirmation);
  const { host } = broker;
  expect(await host.canSuspend()).toBe(decision === 'allowed');
  const asked = host.prepareCloseDecision();
  expect(host.prepareCloseDecision()).toBe(asked);
  expect(await asked).toBe(decision);
  expect(confirmClose).toHaveBeenCalledTimes(answer === undefined ? 0 : 1);
});

test('ends everything once, and tells the view and the main process', async () => {
  const releaseEndpoint = vi.fn<() => Promise<void>>(async () => undefined);
  const main = createMain({});
  const { broker, view } = await showView(main, { releaseEndpoint });
  const torn: unknown[] = [];
  view.setHandler('ui/resource-teardown', () => {
    torn.push('teardown');
    return {};
  });
  const { bindingId } = broker;
  const closing = broker.close();
  expect(broker.close()).toBe(closing);
  await closing;
  expect(torn).toEqual(['teardown']);
  expect(main.sent.filter(({ kind }) => kind === 'detach')).toEqual([
    { kind: 'detach', bindingId },
  ]);
  expect(releaseEndpoint).toHaveBeenCalledTimes(1);
  await expect(broker.desktop.open()).rejects.toMatchObject({ code: 'APP_CHANNEL_CLOSED' });
});

test('names what a view may use', async () => {
  const work = async (): Promise<void> => undefined;
  const clearModelContext = (): void => undefined;
  expect(listStandardAppApiFeatures({ prefill: work, replaceModelContext: work })).toEqual([
    'api.ready',
    'api.call',
    'api.on',
    'api.ui.input.prefill',
  ]);
  const owners = { sendMessage: work, replaceModelContext: work, clearModelContext };
  expect(listStandardAppApiFeatures(owners).slice(3)).toEqual([
    'api.sendMessage',
    'api.updateModelContext',
  ]);
  const { view } = await showView(createMain({}));
  expect(view.getPeerCapabilities()).toEqual({});
});
