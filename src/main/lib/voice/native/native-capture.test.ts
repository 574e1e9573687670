import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import type { Sender } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { NATIVE_VOICE_CAPTURE_IPC } from '#shared/desktop-api/channels.ts';
import type { NativeCaptureOptions, NativeStopReport } from '#shared/voice/native-capture.ts';
import { createNativeVoiceCaptureCapability } from './capture-capability.ts';
import { registerKxaudioNativeCapture } from './capture-handlers.ts';
import { readMacDeveloperIdTeam, verifyNativeResourceSignatures } from './code-signatures.ts';
import { adaptKxaudioAddon } from './kxaudio-module.ts';
import { createCodesignRunner, loadKxaudio } from './native-capture.ts';

const { openAndStart, open, readClock, start, finish, cancel, ack } = NATIVE_VOICE_CAPTURE_IPC;
const budget = { maxAudioMs: 600, maxBytes: 1000, maxUnits: 100 };
const options: NativeCaptureOptions = {
  maxRecordingMs: 60_000,
  sourceBufferBudget: budget,
  streamOnly: true,
  observePCM: true,
};
const report: NativeStopReport = { sourceFrames: 16_000, validSamples: 16_000 };

/** Stands for the native audio host. */
class AudioHost {
  /** What the clock shows next. It stays at the last time. */
  times = [1];
  readonly calls: string[] = [];
  send: (signal: unknown) => void = () => {};

  readClock(): number {
    return this.times.length > 1 ? this.times.shift()! : this.times[0]!;
  }

  createRecording(_budget: unknown, onSignal: (signal: unknown) => void) {
    this.send = onSignal;
    const call = async (name: string): Promise<unknown> => {
      this.calls.push(name);
      return report;
    };
    return {
      start: () => call('start'),
      finish: () => call('finish'),
      cancel: () => call('cancel'),
    };
  }
}

function createPage(documentId = 'a') {
  const unloaded = new Emitter();
  const events: Record<string, unknown>[] = [];
  const page = {
    onUnloaded: unloaded.on,
    send: (_channel: string, event: Record<string, unknown>) => void events.push(event),
  };
  const sender = { documentId, page, isCurrent: true };
  return {
    sender: sender as unknown as Sender,
    events,
    unload(): void {
      sender.isCurrent = false;
      unloaded.emit();
    },
  };
}

function createCapture() {
  const host = new AudioHost();
  const changed = new Emitter();
  const state = { snapshot: {} as object | null, isGranted: true, isLoaded: true };
  const handlers = new Map<string, (from: Sender, ...args: unknown[]) => unknown>();
  const shellIpc = {
    handle(channel: string, handler: (from: Sender, ...args: unknown[]) => unknown) {
      handlers.set(channel, handler);
      return () => void handlers.delete(channel);
    },
  };
  const stop = registerKxaudioNativeCapture(
    {
      ipc: new DesktopApiIpc({
        ipc: () => shellIpc as never,
        trust: { isTrusted: () => true },
      }),
      captureDocument: () => () => true,
      microphoneGranted: async () => state.isGranted,
      getVoiceSync: () => ({
        getVoiceSyncSnapshot: () => state.snapshot,
        onVoiceSyncChange: changed.on,
        async start() {
          if (state.snapshot) return state.snapshot;
          throw new Error('no gateway');
        },
      }),
    },
    () => (state.isLoaded ? adaptKxaudioAddon(host) : undefined),
  );
  onTestFinished(stop);
  const first = createPage();
  const invoke = async (channel: string, ...args: unknown[]): Promise<unknown> =>
    handlers.get(channel)!(first.sender, ...args);
  const begin = async ({ sender } = first): Promise<string> => {
    const opening = await handlers.get(openAndStart)!(sender, 'operation', options);
    return (opening as { token: string }).token;
  };
  return { host, state, changed, page: first, invoke, begin };
}

const audio = (size = 10) => ({ type: 'audio', data: new Uint8Array(size) });

it('finishes once the page has taken all audio', async () => {
  const { host, page, invoke, begin } = createCapture();
  const token = await begin();
  host.send({ type: 'capture-started', atMs: 5 });
  host.send(audio());
  host.send(audio());
  expect(page.events).toMatchObject([
    { type: 'capture-started', operationId: 'operation', token, atMs: 5 },
    { type: 'audio', delivery: 1 },
    { type: 'audio', delivery: 2 },
  ]);
  const settled: unknown[] = [];
  const finished = [invoke(finish, token), invoke(finish, token)];
  void finished[0]!.then((value) => settled.push(value));
  await invoke(ack, token, 1);
  await expect(invoke(readClock, token)).rejects.toThrow('ASR_NATIVE_STALE');
  expect(settled).toEqual([]);
  await invoke(ack, token, 2);
  expect(await Promise.all(finished)).toEqual([report, report]);
  expect(host.calls).toEqual(['start', 'finish']);
});

it('opens a capture with the clock between two readings', async () => {
  const { host, invoke } = createCapture();
  host.times = [3, 4, 5, 6, 7];
  const clock = { beforeMs: 3, afterMs: 4 };
  expect(await invoke(openAndStart, 'a', options)).toMatchObject({ clock, startRequested: true });
  const opening = await invoke(open, 'b', options, { clockSample: true });
  expect(opening).toMatchObject({ kind: 'opened', clock: { beforeMs: 5, afterMs: 6 } });
  const plain = { maxRecordingMs: 1, sourceBufferBudget: budget };
  const { token, ...rest } = (await invoke(open, 'c', plain)) as { token: string };
  expect(rest).toEqual({ kind: 'opened' });
  expect(host.calls).not.toContain('finish');
  await invoke(start, token);
  host.times = [9, 8];
  await expect(invoke(readClock, token)).rejects.toThrow('ASR_NATIVE_INVALID_OBSERVATION_TIME');
  expect(await invoke(readClock, token)).toEqual({ beforeMs: 8, afterMs: 8 });
});

interface Refusal {
  channel?: string;
  args?: unknown[];
  times?: number[];
  state?: Partial<ReturnType<typeof createCapture>['state']>;
}

const refusals: [name: string, code: string, request: Refusal][] = [
  ['a long recording', 'INVALID_ARGUMENT', { args: ['a', { ...options, maxRecordingMs: 1e9 }] }],
  ['no operation', 'INVALID_ARGUMENT', { args: ['', options] }],
  ['an unobserved stream', 'INVALID_ARGUMENT', { args: ['a', { ...options, observePCM: false }] }],
  [
    'an odd wish',
    'INVALID_ARGUMENT',
    { channel: open, args: ['a', options, { clockSample: false }] },
  ],
  ['a clock that goes back', 'UNAVAILABLE', { times: [10, 9] }],
  ['no permission', 'UNAVAILABLE', { state: { isGranted: false } }],
  ['no connection', 'UNAVAILABLE', { state: { snapshot: null } }],
  ['no module', 'UNAVAILABLE', { state: { isLoaded: false } }],
];

it.each(refusals)('refuses %s: %s', async (_name, code, request) => {
  const { host, state, invoke } = createCapture();
  const { channel = openAndStart, args = ['a', options], times = [1] } = request;
  host.times = times;
  Object.assign(state, request.state);
  const refusal = { kind: 'rejected', code: `ASR_NATIVE_${code}` };
  expect(await invoke(channel, ...args)).toEqual(refusal);
  expect(host.calls).toEqual([]);
});

it('ends a capture with its connection or its page', async () => {
  const { host, state, changed, page, invoke, begin } = createCapture();
  const token = await begin();
  state.snapshot = {};
  await expect(invoke(finish, token)).rejects.toThrow('ASR_NATIVE_STALE');
  expect(host.calls.splice(0)).toEqual(['start', 'cancel']);

  await begin();
  state.snapshot = {};
  changed.emit();
  expect(host.calls.splice(0)).toEqual(['start', 'cancel']);

  await begin();
  page.unload();
  expect(host.calls.splice(0)).toEqual(['start', 'cancel']);
  host.send(audio());
  expect(page.events).toEqual([]);
});

it('ends the wait for a page that leaves before it has taken everything', async () => {
  const { host, page, invoke, begin } = createCapture();
  const token = await begin();
  host.send(audio());
  const finished = invoke(finish, token);
  await vi.waitFor(() => expect(host.calls).toContain('finish'));
  page.unload();
  await expect(finished).rejects.toThrow('ASR_NATIVE_STALE');
});

it('has one capture at a time, which only its own page controls', async () => {
  const { host, page, invoke, begin } = createCapture();
  const token = await begin();
  const other = createPage('b');
  const otherToken = await begin(other);
  expect(page.events).toMatchObject([{ type: 'failed', code: 'ASR_NATIVE_STALE', token }]);
  await expect(invoke(finish, otherToken)).rejects.toThrow('ASR_NATIVE_STALE');
  await invoke(cancel, otherToken);
  host.send({ type: 'level', value: 0.5, atMs: 2 });
  expect(other.events).toMatchObject([{ type: 'level', token: otherToken }]);
});

it.each([
  ['DEVICE_LOST', [{ type: 'failed', code: 'DEVICE_LOST' }]],
  ['ASR_NATIVE_CAPTURE_FAILED', [{ type: 'unknown' }]],
  ['SDK_BACKPRESSURE', [audio(600), audio(600)]],
  ['SDK_BACKPRESSURE', Array.from({ length: 11 }, () => audio())],
])('reports %s to the page and to whoever finishes', async (code, signals) => {
  const { host, page, invoke, begin } = createCapture();
  const token = await begin();
  for (const signal of signals) host.send(signal);
  host.send({ type: 'failed', code: 'LATER' });
  expect(page.events.filter(({ type }) => type === 'failed')).toMatchObject([{ code }]);
  await expect(invoke(finish, token)).rejects.toThrow(code);
  expect(host.calls).toEqual(['start', 'cancel']);
});

it('does not finish a capture that has not started', async () => {
  const { host, invoke } = createCapture();
  const { token } = (await invoke(open, 'a', options)) as { token: string };
  await expect(invoke(finish, token)).rejects.toThrow('ASR_CAPTURE_NOT_STARTED');
  await expect(invoke(start, token)).rejects.toThrow('ASR_NATIVE_STALE');
  expect(host.calls).toEqual(['cancel']);
});

function createCapability(load: (signal: AbortSignal) => Promise<boolean>) {
  const prepare = vi.fn<() => Promise<void>>().mockRejectedValue(new Error('busy'));
  const module = { ...adaptKxaudioAddon(new AudioHost())!, prepare };
  const state = { isEnabled: true, loads: 0, fallbacks: [] as string[] };
  const capability = createNativeVoiceCaptureCapability({
    supported: true,
    readEnabled: () => state.isEnabled,
    load: async (signal) => {
      state.loads += 1;
      return (await load(signal)) ? module : undefined;
    },
    timeoutMs: 20,
    fallback: (reason) => state.fallbacks.push(reason),
    microphoneGranted: async () => true,
  });
  return { capability, state, prepare };
}

it('loads the host once, when it is wanted', async () => {
  const { capability, state, prepare } = createCapability(async () => true);
  state.isEnabled = false;
  expect([await capability.resolve(), state.loads]).toEqual([false, 0]);
  state.isEnabled = true;
  expect(await Promise.all([capability.resolve(), capability.resolve()])).toEqual([true, true]);
  expect(capability.module()).toBeDefined();
  const switchedOff = capability.resolve();
  state.isEnabled = false;
  expect(await switchedOff).toBe(false);
  expect([state.loads, prepare.mock.calls.length]).toEqual([1, 1]);
});

it.each([
  ['timeout', () => new Promise<boolean>(() => {})],
  ['failed', () => Promise.reject(new Error('no such file'))],
])('leaves capturing to the page after a load that ends with %s', async (reason, load) => {
  const { capability, state } = createCapability(load);
  expect([await capability.resolve(), await capability.resolve()]).toEqual([false, false]);
  expect([state.loads, state.fallbacks]).toEqual([1, [reason]]);
});

const { signal } = new AbortController();
const authority = 'Authority=Developer ID Application: Maker (ABCDE12345)';

it.each([
  [`${authority}\nTeamIdentifier=ABCDE12345`, 'ABCDE12345'],
  [`${authority}\nTeamIdentifier=ABCDE12345\nSignature=adhoc`, undefined],
  [`${authority}\nTeamIdentifier=not set`, undefined],
  ['Authority=Apple Development: Maker\nTeamIdentifier=ABCDE12345', undefined],
])('reads the team of %j', async (stderr, team) => {
  const run = async () => ({ stdout: '', stderr });
  expect(await readMacDeveloperIdTeam('/host', { signal, run })).toBe(team);
});

it('loads only files that the maker of this program has signed', async () => {
  const directory = await mkdtemp(path.join(tmpdir(), 'kxaudio-'));
  onTestFinished(() => rm(directory, { recursive: true }));
  const files = ['codec.dylib', 'kxaudio.node'].map((name) => path.join(directory, name));
  for (const file of files) await writeFile(file, '');
  const signatures = { host: '', areResourcesSigned: true };
  const commands: string[][] = [];
  const runCodesign = createCodesignRunner(async (_file, args) => {
    commands.push(args);
    const isHost = args[0] === '--display';
    const isSigned = isHost ? signatures.host !== '' : signatures.areResourcesSigned;
    const stderr = isSigned ? signatures.host : '/host: code object is not signed at all\n';
    const exitCode = isSigned ? 0 : 1;
    return { exitCode, stdout: '', stderr, timedOut: false, truncated: false };
  });
  const load = vi.fn<(file: string) => unknown>().mockReturnValue(new AudioHost());
  const loadHost = () => loadKxaudio({ directory, hostPath: '/host', runCodesign, load }, signal);

  await expect(loadHost()).rejects.toThrow('KXAUDIO_HOST_SIGNATURE_REQUIRED');
  expect(commands.splice(0)).toHaveLength(1);
  signatures.host = `${authority}\nTeamIdentifier=ABCDE12345`;
  signatures.areResourcesSigned = false;
  await expect(loadHost()).rejects.toThrow('codesign failed');
  expect(load).not.toHaveBeenCalled();
  signatures.areResourcesSigned = true;
  expect(await loadHost()).toBeDefined();
  const [verify, strict, requirement, ...resources] = commands.at(-1)!;
  expect([verify, strict, resources.toSorted()]).toEqual(['--verify', '--strict', files]);
  expect(requirement).toMatch(/^-R=anchor apple generic and .*\[subject\.OU\] = "ABCDE12345"$/);

  const aborted = { signal: AbortSignal.abort(), run: runCodesign };
  const verification = verifyNativeResourceSignatures('/host', files, aborted);
  await expect(verification).rejects.toThrow('KXAUDIO_SIGNATURE_ABORTED');
});
