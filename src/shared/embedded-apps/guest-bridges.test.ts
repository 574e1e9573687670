import { compileFunction } from 'node:vm';
import { expect, it } from 'vitest';
import { type GuestBridgeKind, type GuestBridgeShell, guestBridgeScript } from './guest-bridges.ts';

function loadPage(kind: GuestBridgeKind) {
  const sent: unknown[][] = [];
  const listeners = new Set<(value: unknown) => void>();
  const replies: unknown[] = [];
  const shell: GuestBridgeShell = {
    async invoke(...message) {
      sent.push(message);
      return replies.shift();
    },
    send: (...message) => void sent.push(message),
    on(_channel, listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
  const page = new EventTarget();
  // The script reaches a page as text, so it must not need anything of this module.
  const install = compileFunction(`return ${guestBridgeScript(kind)}`, ['window', 'document']);
  (install(page, { URL: 'https://site.example/' }) as (shell: GuestBridgeShell) => void)(shell);
  const push = (value: unknown): void => listeners.forEach((listener) => listener(value));
  const find = <Bridge>(name: string): Bridge => Reflect.get(page, name) as Bridge;
  return { page, sent, replies, push, find };
}

type Invoke = (method: string, params?: unknown) => Promise<unknown>;
type Subscribe = (event: string, callback: (value: unknown) => void) => () => void;

it('lets an embedded application call the host and hear its events', async () => {
  const { find, replies, sent, push } = loadPage('embedded-app');
  const bridge = find<{ invoke: Invoke; invokeSafe: Invoke; on: Subscribe }>('nkBridge');
  replies.push({ ok: true, data: 7 }, { ok: false, error: { code: 'DENIED', message: 'No' } });
  expect(await bridge.invoke('count', { of: 'plums' })).toBe(7);
  expect(sent).toEqual([['embedded-app:invoke', { method: 'count', params: { of: 'plums' } }]]);
  const failure: unknown = await bridge.invoke('count').catch((error: unknown) => error);
  expect(failure).toMatchObject({ name: 'NkBridgeError', message: 'No', code: 'DENIED' });
  expect(failure).not.toHaveProperty('details');
  replies.push({ ok: false, error: { code: 'X', message: 'x' } });
  expect(await bridge.invokeSafe('count')).toMatchObject({ ok: false });

  const heard: unknown[] = [];
  bridge.on('theme', () => {
    throw new Error('Broken listener');
  });
  const stop = bridge.on('theme', (payload) => heard.push(payload));
  bridge.on('*', (event) => heard.push(event));
  push({ embeddedAppId: 'a', event: 'theme', payload: 'dark' });
  stop();
  push({ embeddedAppId: 'a', event: 'theme', payload: 'light' });
  expect(heard).toEqual([
    'dark',
    { event: 'theme', data: 'dark' },
    { event: 'theme', data: 'light' },
  ]);
});

it("unwraps the replies of the partner canvas's host", async () => {
  const { find, replies, push } = loadPage('partner-canvas');
  const host = find<{ call: Invoke; subscribe: (listener: unknown) => () => void }>('flickoHost');
  expect(host).toMatchObject({ contract: 'flicko-host', versions: ['1.0'] });
  replies.push({ ok: true, value: 1 }, { ok: 'true' }, { ok: false, error: 'busy' }, undefined);
  expect(await host.call('read')).toBe(1);
  for (const message of ['host-error', 'busy', 'host-error']) {
    await expect(host.call('read')).rejects.toThrow(message);
  }
  const commands: unknown[] = [];
  const listener = (command: unknown) => commands.push(command);
  const [stop] = [host.subscribe(listener), host.subscribe(listener)];
  stop!();
  push('open');
  expect(commands).toEqual(['open']);
});

it('cancels the requests of a web page that is left', async () => {
  const { find, page, sent } = loadPage('web-container');
  const name = '__nuvikworkNativeEndpoint';
  const endpoint = find<{ request: (message: unknown, id: string) => Promise<unknown> }>(name);
  expect(Object.getOwnPropertyDescriptor(page, name)).toMatchObject({
    writable: false,
    configurable: false,
  });
  expect([Object.isFrozen(endpoint), Object.keys(endpoint)]).toEqual([
    true,
    ['version', 'request', 'cancel'],
  ]);
  const request = endpoint.request('hello', 'r1');
  page.dispatchEvent(new Event('pagehide'));
  await request;
  expect(sent.at(-1)).toEqual(['native-browser:cancel', 'r1']);
});
