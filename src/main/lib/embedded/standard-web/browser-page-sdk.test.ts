import { expect, test } from 'vitest';
import type { Guest } from '#platform/shell/guests/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import {
  BrowserPageSdkAdmission,
  type ObservedSdkPage,
  type SdkBinding,
} from './browser-page-sdk.ts';

function createPage(address = 'https://a.example/') {
  const events = { navigated: new Emitter<string>(), loaded: new Emitter(), closed: new Emitter() };
  const guest = {
    address,
    isClosed: false,
    onNavigated: events.navigated.on,
    onCrashed: new Emitter().on,
    onLoaded: events.loaded.on,
    onClosed: events.closed.on,
  } as unknown as Guest;
  const state = { isCurrent: true };
  const page: ObservedSdkPage = {
    guest,
    tabId: 'tab',
    current: () => state.isCurrent,
    presented: () => true,
    activate: async () => true,
    runInContext: (work) => work(),
  };
  return { guest, page, events, state };
}

function createAdmission(prepareClose?: SdkBinding['prepareClose']) {
  const admission = new BrowserPageSdkAdmission({ log: silentLogger });
  const bindings: { isDisposed: boolean }[] = [];
  const waiting: (() => void)[] = [];
  const slow = { isSlow: false };
  admission.setAdapter(async () => {
    if (slow.isSlow) await new Promise<void>((resolve) => waiting.push(resolve));
    const binding = { isDisposed: false, dispose: () => void (binding.isDisposed = true) };
    bindings.push(binding);
    return { ...binding, dispose: binding.dispose, prepareClose };
  });
  return { admission, bindings, slow, finish: () => waiting.splice(0).forEach((go) => go()) };
}

test('a page has one binding, which ends when it shows another document', async () => {
  const { admission, bindings } = createAdmission();
  const { guest, page, events } = createPage();
  const stop = admission.observeBrowserSdkPage(page);
  expect(() => admission.observeBrowserSdkPage(page)).toThrow('already observed');
  const both = [admission.requestBrowserSdkPage(guest), admission.requestBrowserSdkPage(guest)];
  expect(await Promise.all(both)).toEqual([true, true]);
  expect(bindings).toHaveLength(1);

  events.navigated.emit('https://a.example/next');
  expect(bindings[0]?.isDisposed).toBe(true);
  events.loaded.emit();
  await expect.poll(() => bindings.length).toBe(2);
  stop();
  expect(bindings[1]?.isDisposed).toBe(true);
  expect(await admission.requestBrowserSdkPage(guest)).toBe(false);
});

test('a binding that comes after its document has gone is dropped', async () => {
  const { admission, bindings, slow, finish } = createAdmission();
  const { guest, page, events } = createPage();
  admission.observeBrowserSdkPage(page);
  slow.isSlow = true;
  const requested = admission.requestBrowserSdkPage(guest);
  events.navigated.emit('https://b.example/');
  finish();
  expect(await requested).toBe(false);
  expect(bindings).toMatchObject([{ isDisposed: true }]);
});

test.each(['https://user:secret@a.example/', 'about:blank', 'file:///etc/passwd'])(
  '%s is never connected',
  async (address) => {
    const { admission, bindings } = createAdmission();
    const { guest, page } = createPage(address);
    admission.observeBrowserSdkPage(page);
    expect(await admission.requestBrowserSdkPage(guest)).toBe(false);
    expect(bindings).toEqual([]);
  },
);

test('a page is asked before it closes', async () => {
  const answers: unknown[] = [true, 'confirmed', 'cancelled', 'maybe'];
  const { admission } = createAdmission(async () => {
    if (answers.length === 0) throw new Error('The page has gone');
    return answers.shift();
  });
  const { guest, page, state } = createPage();
  const decide = (reason?: string) => admission.prepareBrowserSdkPageCloseDecision(guest, reason);
  expect([await decide(), await decide('quit')]).toEqual(['allowed', 'cancelled']);
  admission.observeBrowserSdkPage(page);
  expect([await decide(), await decide('quit')]).toEqual(['allowed', 'cancelled']);

  await admission.requestBrowserSdkPage(guest);
  const decisions = [];
  for (let count = 0; count < 5; count += 1) decisions.push(await decide());
  expect(decisions).toEqual(['allowed', 'confirmed', 'cancelled', 'cancelled', 'cancelled']);
  state.isCurrent = false;
  expect(await decide()).toBe('cancelled');
});
