import { expect, it, onTestFinished, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { testIdentityScope } from '#test/identity.ts';
import { FakeBrowser } from '../capture/test/fake-browser.ts';
import { parallelStartup } from '../task/sdk-client.ts';
import type { ChannelFactory } from '../task/types.ts';
import { installVoiceRuntime } from './install-voice-runtime.ts';
import type { NativeVoiceCaptureAdapter } from './native-capture-adapter.ts';
import { AsrDevSessionManager } from './session-manager.ts';
import { VoiceRuntime } from './voice-runtime.ts';

const clock = {
  nowMs: () => performance.now(),
  schedule: (atMs: number, callback: () => void) => {
    const timer = setTimeout(callback, atMs - performance.now());
    return () => clearTimeout(timer);
  },
  defer: (callback: () => void) => queueMicrotask(callback),
};
const target = { source: 'composer', identityScope: testIdentityScope() };
const dependencies = { clock, opusProfiles: {} };
const channelFactory: ChannelFactory = () => ({
  open: () => new Promise(() => {}),
  send: async () => {},
  quiesced: Promise.resolve(),
});

/** Starts runs whose microphone is granted, but takes its time. */
function createManager(nativeRecorder?: object) {
  const observed: [kind: string, reason: unknown][] = [];
  const manager = new AsrDevSessionManager({
    dependencies,
    channelFactory,
    ...(nativeRecorder && {
      parallelStartup,
      getNativeCandidate: () => () => nativeRecorder as NativeVoiceCaptureAdapter,
    }),
  });
  const start = (browser = new FakeBrowser(), deviceId?: string) =>
    manager.start({
      target,
      deviceId,
      platform: browser,
      observation: (kind, { reason }) => observed.push([kind, reason]),
    });
  return { manager, observed, start };
}

it('runs one dictation at a time, while the previous one may still be closing', async () => {
  const { manager, start } = createManager();
  const first = start();
  expect(() => start()).toThrow('ASR_DEV_BUSY');
  first.cancel();
  const second = start();
  second.cancel();
  expect(() => start()).toThrow('ASR_DEV_BUSY');
  expect(await second.final).toEqual({ status: 'cancelled' });
  await eventually(() => manager.resources).toBe(0);
  start();
  await manager.cancelActive();
  expect(manager.resources).toBe(0);
});

it('lets a run wait for the answer about the microphone that cancelled ones have asked for', async () => {
  const { manager, start } = createManager();
  const answers: (() => void)[] = [];
  for (let count = 0; count < 2; count += 1) {
    const browser = new FakeBrowser();
    const { media } = browser;
    const answer = new Promise<void>((resolve) => answers.push(resolve));
    start(Object.assign(browser, { media: () => answer.then(media) })).cancel();
  }
  let isReleased = false;
  const released = manager.whenReleased().then(() => (isReleased = true));
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(isReleased).toBe(false);
  answers[0]!();
  await released;
  start().cancel();
  answers[1]!();
  await eventually(() => manager.resources).toBe(0);
});

it('starts no run beside one of the native audio host that is still closing', async () => {
  const recorder = {
    open: () => new Promise(() => {}),
    abort() {},
    quiesced: new Promise(() => {}),
  };
  const { start } = createManager(recorder);
  const run = start();
  const final = run.finish();
  expect(run.finish()).toBe(final);
  expect(await final).toMatchObject({ error: { code: 'SDK_EMPTY_AUDIO' } });
  expect(() => start()).toThrow(expect.objectContaining({ code: 'SDK_RESOURCE_BUSY' }));
});

it('records from the microphone that the user has chosen, and says so if it is unplugged', async () => {
  const open = vi.fn<() => void>();
  const { start } = createManager({ open });
  const browser = new FakeBrowser();
  const run = start(browser, 'headset');
  await browser.connected;
  browser.track.unplug();
  expect(await run.final).toMatchObject({ status: 'failed' });
  expect(run.mediaError).toMatchObject({ code: 'MICROPHONE_DISCONNECTED' });
  expect(open).not.toHaveBeenCalled();
});

it('reports a refused microphone once, and releases everything', async () => {
  const { manager, observed, start } = createManager();
  const browser = new FakeBrowser();
  browser.refusal = new DOMException('', 'NotAllowedError');
  const run = start(browser);
  expect(await run.final).toMatchObject({ status: 'failed' });
  expect(run.mediaError).toBe(browser.refusal);
  const failures = observed.filter(([kind]) => kind !== 'media_prepare');
  expect(failures).toEqual([
    ['media_prepare_failed', undefined],
    ['media_failed', 'permission_denied'],
  ]);
  expect(observed.at(-1)).toEqual(failures.at(-1));
  await eventually(() => manager.resources).toBe(0);
});

it('records in the page until the native audio host may, and asks again when that changes', async () => {
  const answers: ((isEnabled: boolean) => void)[] = [];
  const openAndStart = vi.fn<() => Promise<never>>(() => new Promise(() => {}));
  let announce = (_flags: object): void => {};
  const runtime = new VoiceRuntime();
  const desktop = {
    asrSdkDev: {
      enabled: async () => true,
      nativeCaptureEnabled: () => new Promise((resolve) => answers.push(resolve)),
    },
    nativeVoiceCapture: { openAndStart, onEvent: () => () => {}, cancel: async () => {} },
    onFeatureFlagsUpdated(listener: typeof announce) {
      announce = listener;
      return () => {};
    },
  };
  const installed = installVoiceRuntime({
    desktop: desktop as never,
    runtime,
    hasNativeHost: true,
    loadDependencies: async () => dependencies,
  });
  onTestFinished(() => void window.dispatchEvent(new Event('pagehide')));
  await eventually(() => answers.length).toBe(1);
  expect(runtime.getSnapshot()).toBe('loading');
  announce({ voiceNativeCaptureRolloutChanged: true });
  answers[1]!(false);
  answers[0]!(true);
  await installed;
  expect(runtime.getSnapshot()).toBe('ready');
  const start = () => runtime.get()!.start({ target, platform: new FakeBrowser() });
  start().cancel();
  expect(openAndStart).not.toHaveBeenCalled();
  await eventually(() => runtime.get()!.resources).toBe(0);

  announce({ voiceNativeCaptureRolloutChanged: true });
  answers[2]!(true);
  await eventually(() => {
    start().cancel();
    return openAndStart.mock.calls.length;
  }).toBe(1);
});

it('is disabled where the page has no recognition service', async () => {
  const runtime = new VoiceRuntime();
  await installVoiceRuntime({ desktop: {}, runtime });
  expect(runtime.getSnapshot()).toBe('disabled');
});
