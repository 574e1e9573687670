import { expect, onTestFinished, test } from 'vitest';
import { createGateway, setUpGateway } from '#main/lib/device-sync/gateway/test/test-gateway.ts';
import { createLocalOggOpusProfile, LOCAL_OGG_OPUS_PROFILE } from '#platform/audio/ogg-profiles.ts';
import { OggOpusEncoder, RawOpusEncoder } from '#platform/audio/opus-encoders.ts';
import { createRawOpusProfile, RAW_OPUS_PROFILE } from '#platform/audio/raw-profile.ts';
import { loadTestCodecs } from '#platform/audio/test/codecs.ts';
import type { OpusModule, UploadUnit } from '#platform/audio/types.ts';
import type { Recorder } from '#renderer/platform/voice/capture/types.ts';
import { createBridgeChannelFactory } from '#renderer/platform/voice/task/bridge-channel.ts';
import { createSdkClient, taskConfig } from '#renderer/platform/voice/task/sdk-client.ts';
import type { TaskAudio, TaskEvent } from '#renderer/platform/voice/task/types.ts';
import { speak, startSpeechServer } from '#services/local-backend/voice/test-speech.ts';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import type { AsrDevEvent } from '#shared/voice/asr-sdk-dev.ts';
import { speechServerPath } from '#shared/voice/speech-server.ts';
import { eventually } from '#test/eventually.ts';
import { testIdentityScope } from '#test/identity.ts';
import { RecognitionBridge, type TaskText } from './recognition-bridge.ts';
import { validateAsrDevSyncRequest } from './sync-requests.ts';
import { VoiceSync } from './voice-sync.ts';

const target = { source: 'composer', identityScope: testIdentityScope() };

async function setUp(text: Partial<TaskText> = {}) {
  const account = await setUpGateway();
  const { backend, manager } = account;
  const speech = await startSpeechServer();
  await backend.fetch(new URL(speechServerPath, serviceOrigins.models), {
    method: 'PUT',
    headers: { authorization: `Bearer ${manager.getAccessToken()}` },
    body: JSON.stringify({ server: speech.server }),
  });
  const gateway = createGateway(account);
  const voiceSync = new VoiceSync({
    accounts: manager,
    gateway,
    getEnvironment: () => 'staging',
    getVoiceEnvironment: () => 'staging',
    log,
  });
  onTestFinished(() => voiceSync.stopVoiceSync());
  const bridge = new RecognitionBridge({ voiceSync, log });
  const page = openPage(bridge, text);
  return { account, gateway, voiceSync, bridge, page, ...speech };
}

/** Does what the desktop API does for one document. */
function openPage(bridge: RecognitionBridge, text: Partial<TaskText>) {
  const events = new Emitter<AsrDevEvent>();
  const unloaded = new Emitter();
  const documentId = crypto.randomUUID();
  const owner = {
    documentId,
    isTrusted: () => true,
    emit: (event: AsrDevEvent) => events.emit(event),
    onUnloaded: unloaded.on,
  };
  const prepare = () =>
    ({
      request: { language: 'en', hotwords: ['Offizz'] },
      complete: async (payload) => payload,
      abandon() {},
      recover() {},
      ...text,
    }) satisfies TaskText;
  const api = {
    enabled: async () => true,
    nativeCaptureEnabled: async () => false,
    open: (openId: string) => bridge.open(owner, openId, prepare),
    send: (token: string, message: string | Uint8Array) => bridge.send(documentId, token, message),
    confirm: async (token: string, receipt: number) => bridge.confirm(documentId, token, receipt),
    close: async (token: string) => bridge.closeTask(documentId, token),
    sync: (method: string, body: unknown) => bridge.sync(validateAsrDevSyncRequest(method, body)),
    onEvent: (token: string, listener: (event: AsrDevEvent) => void) =>
      events.on((event) => {
        if (event.token === token) listener(event);
      }),
  };
  return { api, unload: () => unloaded.emit() };
}

/** Encodes prepared samples as fast as the task takes them, and pauses at `pause`. */
function createRecorder(
  module: OpusModule,
  {
    samples,
    profileId,
    pause,
  }: { samples: Int16Array; profileId: string; pause?: () => Promise<void> },
): Recorder {
  const encoder =
    profileId === RAW_OPUS_PROFILE ? new RawOpusEncoder(module) : new OggOpusEncoder(module, 7);
  let resolveQuiet = (): void => {};
  const quiesced = new Promise<void>((resolve) => (resolveQuiet = resolve));
  let offered = Promise.resolve();
  let sink: Parameters<Recorder['start']>[0];
  const offer = (): void => {
    for (let unit: UploadUnit | undefined; (unit = encoder.take());)
      sink.offerAudio(unit.bytes, 'validSamples' in unit ? unit : undefined);
  };
  return {
    quiesced,
    async start(given, signal) {
      sink = given;
      signal.onAbort(resolveQuiet);
      offered = (async () => {
        for (let at = 0; at < samples.length; at += 320) {
          encoder.push(samples.subarray(at, at + 320));
          offer();
          if (at === Math.floor(samples.length / 640) * 320) await pause?.();
        }
      })();
      return { codec: 'opus', sampleRate: 16_000, channels: 1, profileId };
    },
    async stop() {
      await offered;
      encoder.finish();
      offer();
      const { length } = samples;
      return {
        sourceRateHz: 16_000,
        sourceFrames: length,
        normalizedSamples: length,
        preprocessedSamples: length,
        encodedInputSamples: length,
      };
    },
  };
}

async function dictate(
  api: ReturnType<typeof openPage>['api'],
  {
    text,
    profileId = LOCAL_OGG_OPUS_PROFILE,
    pause,
  }: { text: string; profileId?: string; pause?: () => Promise<void> },
) {
  const { opus } = await loadTestCodecs();
  const events: TaskEvent[] = [];
  const client = createSdkClient({
    dependencies: {
      clock: {
        nowMs: () => performance.now(),
        schedule(atMs, callback) {
          const timer = setTimeout(callback, atMs - performance.now());
          return () => clearTimeout(timer);
        },
        defer: (callback) => void setImmediate(callback),
      },
      opusProfiles: {
        [LOCAL_OGG_OPUS_PROFILE]: createLocalOggOpusProfile(opus),
        [RAW_OPUS_PROFILE]: createRawOpusProfile(opus),
      },
    },
    config: taskConfig,
    channelFactory: createBridgeChannelFactory(api),
    recorderFactory: () => createRecorder(opus, { samples: speak(text), profileId, pause }),
  });
  const audio: TaskAudio = { codec: 'opus', sampleRate: 16_000, channels: 1, profileId };
  const session = client.start({ audio, target, onEvent: (event) => events.push(event) });
  return { session, events };
}

test.each([LOCAL_OGG_OPUS_PROFILE, RAW_OPUS_PROFILE])(
  'speech in %s reaches the speech server whole, and its text the page',
  async (profileId) => {
    const { page, heard } = await setUp();
    const { session, events } = await dictate(page.api, { text: '123   45', profileId });
    await session.ready;
    session.finish();
    expect(await session.final).toMatchObject({ status: 'succeeded', text: '1 2 3 4 5' });
    // The server was tested before.
    expect(heard.slice(1).map(({ text }) => text)).toEqual(['123', '45']);
    expect(heard[1]!.fields).toMatchObject({ language: 'en', prompt: 'Offizz' });
    expect(events.findLast(({ type }) => type === 'text')).toMatchObject({
      sentences: [{ text: '1 2 3' }, { text: '4 5' }],
    });
    await session.closed;
  },
);

test('nothing is missing after the connection was cut in the middle', async () => {
  const { account, voiceSync, page } = await setUp();
  const isUploading = new OneShot();
  const pause = async (): Promise<void> => {
    await isUploading.promise;
    account.backend.sockets.cut();
    await delay(50);
  };
  const { session } = await dictate(page.api, { text: '1234567', pause });
  await session.ready;
  isUploading.resolve();
  const snapshot = await voiceSync.start();
  session.finish();
  expect(await session.final).toMatchObject({ text: '1 2 3 4 5 6 7' });
  expect(voiceSync.refresh()).toBe(snapshot);
});

test('a text that was ready when the connection ended is not lost', async () => {
  const remembered: string[] = [];
  const { voiceSync, page } = await setUp({
    recover: (text) => remembered.push(text),
    complete: () => {
      voiceSync.stopVoiceSync('gateway_changed');
      return new Promise(() => {});
    },
  });
  const { session } = await dictate(page.api, { text: '98' });
  session.finish();
  expect(await session.final).toMatchObject({ status: 'succeeded', text: '9 8' });
  const drain = async () => {
    const { payload } = await page.api.sync('drain', {});
    return JSON.parse(Buffer.from(payload).toString()) as unknown;
  };
  await eventually(drain).toEqual({ deliveries: [] });
  expect(remembered).toEqual(['9 8']);
});

test('remembers what was recognised for a page that reloads', async () => {
  const remembered: string[] = [];
  const { page } = await setUp({ abandon: (text) => remembered.push(text) });
  const pause = () => new Promise<void>(() => {});
  const { session, events } = await dictate(page.api, { text: '123   45   6', pause });
  await eventually(() => events.map(({ type }) => type)).toContain('text');
  page.unload();
  expect(remembered).toEqual(['1 2 3']);
  session.cancel();
});

test('a task ends with its page, with its connection and with the identity', async () => {
  const { account, bridge, voiceSync, page } = await setUp();
  const endings = [
    async () => page.unload(),
    async () => voiceSync.stopVoiceSync('gateway_changed'),
    async () => account.signInAs('robin'),
  ];
  for (const end of endings) {
    const token = await page.api.open(crypto.randomUUID());
    await end();
    await expect(page.api.send(token, 'x')).rejects.toThrow('ASR_DEV_STALE');
  }
  const token = await page.api.open(crypto.randomUUID());
  await expect(bridge.send('another document', token, 'x')).rejects.toThrow('ASR_DEV_STALE');
});

test('a computer that the user has removed stays disconnected until the next sign-in', async () => {
  const { account, voiceSync } = await setUp();
  let changes = 0;
  onTestFinished(voiceSync.onVoiceSyncChange(() => (changes += 1)));
  const snapshot = await voiceSync.start();
  expect(await voiceSync.start()).toBe(snapshot);
  expect(changes).toBe(1);
  account.backend.devices.delete('local', 'desk');
  await eventually(() => voiceSync.getVoiceSyncSnapshot()).toBe(null);
  await expect(voiceSync.start()).rejects.toThrow('VOICE_SYNC_GATEWAY_TERMINATED');
  await account.signInAs('local');
  expect(await voiceSync.start()).not.toBe(snapshot);
});
