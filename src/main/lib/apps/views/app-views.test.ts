import { expect, onTestFinished, test } from 'vitest';
import { AppRuntimeError } from '#shared/apps/errors.ts';
import type { AppViewPush } from '#shared/apps/views.ts';
import { eventually } from '#test/eventually.ts';
import { testIdentityScope } from '#test/identity.ts';
import { createAppViewHost } from '../constants.ts';
import { nkappInstalledDeskComponentCatalog } from './app-catalogs.ts';
import { type AppViewHost, AppViews, provideAppViewHost } from './app-views.ts';
import type { EndpointOwner } from './standard-app-endpoints.ts';

const scope = { appId: 'com.example.one', installationId: 'i' };
const noListener = () => () => undefined;

const owner = {
  window: { isClosed: false, onClosed: noListener },
  page: { id: 1, onNavigated: noListener, onCrashed: noListener, onFrameNavigated: noListener },
  documentId: 'page',
  isCurrent: true,
} as unknown as EndpointOwner;

test('views come with the host of applications, and go with their application', async () => {
  const identity = testIdentityScope();
  const views = new AppViews({ resolve: () => 1, observeClosed: noListener });
  const address = `nkapp://${createAppViewHost(scope)}/list/index.html`;
  const opening = { appId: scope.appId, viewId: 'list', layoutId: 'tab' };
  const open = () => views.endpoints.open(owner, identity, opening);
  await expect(open()).rejects.toThrow('unavailable');
  expect((await views.serve(new Request(address))).status).toBe(404);

  let starts = 0;
  const host: AppViewHost = {
    readHome: async () => undefined,
    readViewResource: async ({ appHost }) => ({
      content: Buffer.from(appHost),
      mimeType: 'text/plain',
      contentSecurityPolicy: '',
    }),
    startMain: async () => `main-${(starts += 1)}`,
    async invokeMain(_scope, _operation, payload) {
      if (starts === 1) throw new AppRuntimeError('WORKER_NOT_READY', 'Idle');
      return payload;
    },
    readRuntimeDescription: () => ({
      contract: {
        id: 'one',
        version: '1',
        commands: [{ name: 'save', summary: '', inputSchema: {}, outputSchema: {} }],
        events: [{ name: 'changed', summary: '', payloadSchema: {} }],
      },
    }),
    assertInstalledAppCanLaunch: async () => undefined,
    readViewRights: () => undefined,
    assertAdmitted: () => undefined,
  };
  onTestFinished(provideAppViewHost(host));
  nkappInstalledDeskComponentCatalog.publish([
    {
      ...scope,
      installationRevision: 'r1',
      name: 'One',
      version: '1.0.0',
      enabled: true,
      available: true,
      sidebarViewIds: [],
      views: [{ viewId: 'list', title: 'List', mainSession: 'none', runtimeRevision: '1' }],
    },
  ]);
  expect(await (await views.serve(new Request(address))).text()).toBe(createAppViewHost(scope));

  const emitted = {
    capability: 'views',
    operation: 'emit',
    payload: { event: 'changed', payload: 2 },
  };
  const emit = (call: typeof emitted) => views.handleCapability(call, { identity: scope as never });
  const misspelt = { ...emitted, payload: { event: 'change', payload: 2 } };
  expect(() => emit(misspelt)).toThrow('The application has no event "change"');

  const { documentId, address: frame, origin } = await open();
  expect(frame).toMatch(
    new RegExp(`^nkapp://frame.${origin.slice('nkapp://'.length)}/list/index.html`),
  );
  // The code starts while the page loads the document.
  await eventually(() => starts).toBe(1);
  const pushes: AppViewPush['message'][] = [];
  views.endpoints.subscribe(owner, identity, documentId, ({ message }) => pushes.push(message));
  const send = (message: Parameters<typeof views.endpoints.handleStandardAppEndpoint>[3]) =>
    views.endpoints.handleStandardAppEndpoint(owner, identity, documentId, message);
  const connected = await send({ kind: 'connect', requestId: 'c' });
  const { bindingId } = (connected as { value: { bindingId: string } }).value;
  const call = { kind: 'invoke', bindingId, delivery: 'standard-v1', operation: 'save' } as const;
  expect(await send({ ...call, requestId: 'r', input: 1 })).toMatchObject({
    value: { result: { ok: true, value: { name: 'save', input: 1 } } },
  });

  emit(emitted);
  expect(pushes).toEqual([{ bindingId, event: 'changed', payload: 2 }]);
  views.disconnect(scope);
  expect(pushes.at(-1)).toEqual({ bindingId, kind: 'closed' });
  expect(views.registry.list(scope)).toEqual([]);
});
