import { expect, onTestFinished, test, vi } from 'vitest';
import type { AppViewAuthorization } from '#shared/apps/views.ts';
import { ANNOTATIONS_EXTENSION } from '#shared/embedded-apps/protocol.ts';
import { errorMessage } from '#shared/errors.ts';
import { eventually } from '#test/eventually.ts';
import {
  mcpAppModelContextStore,
  ViewModelContextSource,
} from '../conversation/mcp-apps/model-context-store.ts';
import { AppHostConnection } from '../embedded-apps/app-connection/app-host-connection.ts';
import { MessagePortTransport } from '../embedded-apps/transports/message-port-transport.ts';
import { AuthorizationCodeOwner } from './authorization-code.ts';
import { createStandardAppConversationProduct } from './conversation-product.ts';
import { StandardAppDocumentHost } from './document-host.ts';
import type { DocumentOwners } from './document-owners.ts';
import { classifyFailure, viewError } from './errors.ts';
import { StandardAppReleaseRegistry } from '../embedded-apps/release-registry.ts';
import { digestStandardAppBinding, type ViewContext } from './view-binding.ts';

const binding = { appId: 'app', viewId: 'main', documentId: 'document' };
const context: ViewContext = {
  binding,
  signal: new AbortController().signal,
  assertCurrent: () => undefined,
};

test('repeats failed releases, and releases what is registered meanwhile', async () => {
  const registry = new StandardAppReleaseRegistry();
  const log: string[] = [];
  let isBroken = true;
  const release = registry.register(async () => {
    log.push('first');
    if (isBroken) throw new Error('Broken');
    registry.register(async () => void log.push('second'));
  });
  await expect(registry.release()).rejects.toThrow('Broken');
  isBroken = false;
  const releasing = registry.release();
  expect(registry.release()).toBe(releasing);
  await releasing;
  await release();
  await registry.release();
  expect(log).toEqual(['first', 'first', 'second']);
});

test('what a view tells the model follows it to another conversation, and goes with it', () => {
  const view = new ViewModelContextSource();
  const other = { serverName: 'Maps', content: [] };
  const context = { serverName: 'Notes', content: [] };
  const read = () => ['a', 'b', 'c'].map((id) => mcpAppModelContextStore.get(id)?.serverName);
  mcpAppModelContextStore.set('c', other);
  onTestFinished(() => mcpAppModelContextStore.clearSent('c', other));
  view.tell('a', context);
  view.moveTo('b');
  expect(read()).toEqual([undefined, 'Notes', 'Maps']);
  view.moveTo('c');
  expect(read()).toEqual([undefined, undefined, 'Maps']);
  view.tell('a', context);
  view.withdraw();
  expect(read()).toEqual([undefined, undefined, 'Maps']);
});

test('only a conversation token lets a view write to the conversation by itself', async () => {
  let token: string | undefined = 'token';
  let isSignedIn = true;
  const calls: unknown[] = [];
  const report = vi.fn<(error: unknown) => void>();
  const record = (name: string) => async (input: object) => void calls.push({ name, ...input });
  const options = {
    session: { isCurrent: () => isSignedIn },
    procedures: {
      replaceModelContext: record('replace'),
      clearModelContext: () => Promise.reject(new Error('Offline')),
      sendMessage: record('send'),
    },
    report,
  };
  expect(createStandardAppConversationProduct({}, options)).toEqual({});
  const product = createStandardAppConversationProduct(
    {},
    { ...options, getProductToken: () => token },
  );
  await product.sendMessage!('Hello', context);
  await product.replaceModelContext!({ content: [] }, context);
  expect(calls).toEqual([
    { name: 'send', token: 'token', text: 'Hello' },
    { name: 'replace', token: 'token', value: { content: [] } },
  ]);
  product.clearModelContext!();
  await vi.waitFor(() => expect(report).toHaveBeenCalled());
  isSignedIn = false;
  await expect(product.replaceModelContext!({ content: [] }, context)).rejects.toMatchObject({
    code: 'IDENTITY_REQUIRED',
  });
  token = undefined;
  await expect(product.sendMessage!('Hello', context)).rejects.toThrow('token is unavailable');
});

const refused = 'The authorization is for another application';

test.each<[string, Partial<AppViewAuthorization>, string, string, string[]]>([
  ['its own', { authorizationApp: { appId: 'own', name: 'Own' } }, 'own', 'code', ['Own']],
  ['another', { authorizationApp: { appId: 'own', name: 'Own' } }, 'other', refused, []],
  ['any, as a tester', { authorizationTester: true }, 'other', 'code', ['other']],
])('asks for a code for an application: %s', async (_what, registration, appId, result, names) => {
  const asked: unknown[] = [];
  const options = {
    documentId: 'document',
    isDocumentCurrent: () => true,
    confirm: async (request: { name: string }) => void asked.push(request.name),
    fetchCode: async () => 'code',
  };
  expect(AuthorizationCodeOwner.create({ ...options, registration })).toBeUndefined();
  const registered = { ...registration, authorizationCode: true } as const;
  const owner = AuthorizationCodeOwner.create({ ...options, registration: registered })!;
  expect(owner.authorize({ binding: { ...binding, documentId: 'another' } })).toBe(false);
  expect(await owner.issue(appId, context).catch(errorMessage)).toBe(result);
  expect(asked).toEqual(names);
  owner.dispose();
  await expect(owner.issue(appId, context)).rejects.toMatchObject({ name: 'AbortError' });
});

test('the log learns the kind of a failure, and none of its text', () => {
  const hostile = new Proxy(new Error('Secret'), {
    get() {
      throw new Error('Gotcha');
    },
  });
  const numbered = Object.assign(new TypeError('Secret'), { code: -32_602 });
  expect(
    [viewError('TARGET_INVALID', 'Secret'), numbered, hostile, { name: 'Secret', code: 'x' }].map(
      classifyFailure,
    ),
  ).toEqual([
    { errorName: 'RpcError', errorCode: 'TARGET_INVALID' },
    { errorName: 'TypeError', errorCode: '-32602' },
    { errorName: 'OTHER', errorCode: 'UNKNOWN' },
    { errorName: 'OTHER', errorCode: 'UNKNOWN' },
  ]);
});

test('a digest tells conversations apart', async () => {
  const first = await digestStandardAppBinding('draft', binding);
  expect(first).toMatch(/^[0-9a-f]{64}$/);
  expect(await digestStandardAppBinding('draft', { ...binding })).toBe(first);
  const others = [{ chatId: 'chat' }, { materialViewKey: 'main' }, { documentId: undefined }];
  for (const change of others) {
    expect(await digestStandardAppBinding('draft', { ...binding, ...change })).not.toBe(first);
  }
});

test('a view gets no annotations that it cannot read, and learns why', async () => {
  const source = { id: 's', value: null };
  const ids = { key: 'k', annotationId: 'a', version: 1, number: 1 };
  const plain = { type: 'annotation', quote: 'Total', source, ...ids };
  const image = { type: 'image', mimeType: 'image/png', data: 'QQ==' };
  const illustrated = { ...plain, images: [{ id: 'i', image }] };
  let items: object[] = [plain];
  let tell = (_change: object): void => {};
  const annotations = {
    snapshot: () => ({ items }),
    bindSource(_context: unknown, changed: typeof tell) {
      tell = changed;
      return () => undefined;
    },
  } as unknown as DocumentOwners['annotations'];
  const report = vi.fn<(error: unknown) => void>();
  const owners = { isCurrent: () => true, authorize: () => true, annotations };
  const host = new StandardAppDocumentHost({ binding, owners, hostContext: {}, report });
  const entry = { representation: { version: 1 }, receive: { maxMessageBytes: 10_000 } };
  const capabilities = { experimental: { [ANNOTATIONS_EXTENSION]: entry } };
  const view = new AppHostConnection('app', { name: 'View', version: '1' }, capabilities);
  onTestFinished(() => host.close());
  const check = async (value: unknown) => ({ valid: true as const, value });
  const [snapshot, changed] = ['snapshot', 'changed'].map((name) => {
    const method = `${ANNOTATIONS_EXTENSION}/${name}`;
    view.registerExtensionMethod(method, { params: check, result: check });
    return method;
  });
  const received: unknown[] = [];
  view.setHandler(changed!, (change) => {
    received.push(change);
    return {};
  });
  const { port1, port2 } = new MessageChannel();
  await host.connect(new MessagePortTransport(port1));
  await view.connect(new MessagePortTransport(port2));

  const read = (params = {}) => view.requestExtension(snapshot!, params);
  const refusal = (code: string) => expect.objectContaining({ data: { code } }) as Error;
  expect(await read()).toEqual({ items: [plain] });
  await expect(read({ sourceId: 's' })).rejects.toEqual(refusal('CAPABILITY_UNSUPPORTED'));
  items = [illustrated];
  await expect(read()).rejects.toEqual(refusal('CONTENT_UNSUPPORTED'));
  tell({ revision: 1, items });
  expect(report).toHaveBeenCalledWith(refusal('CONTENT_UNSUPPORTED'));
  tell({ revision: 2, items: [plain] });
  await eventually(() => received).toEqual([{ revision: 2, items: [plain] }]);
});
