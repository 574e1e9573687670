import { copyFileSync } from 'node:fs';
import path from 'node:path';
import { build } from 'rolldown';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { readAsrAssetBytes, resolveAsrSdkAssetUrls } from '../assets.ts';
import { loadAudioCodecs } from '../load-codecs.ts';
import { createRawOpusProfile } from '../raw-profile.ts';
import { loadTestCodecs, makeTone } from '../test/codecs.ts';
import type {
  AudioWorkerCommand,
  AudioWorkerFailure,
  AudioWorkerPort,
  AudioWorkerReply,
  RawUploadUnit,
} from '../types.ts';
import { AudioWorkerClient } from './client.ts';
import { createWorkerHandler } from './handler.ts';
import { createPageWorker } from './page-worker.ts';
import { createThreadAudioWorker } from './thread-client.ts';

const start = { type: 'start', rate: 48_000, channels: 1, serial: 1 } as const;
const push = (frames: number): AudioWorkerCommand => ({
  type: 'push',
  channels: [new Float32Array(frames)],
});

describe('the client', () => {
  function open(onDiagnostic?: (diagnostic: unknown) => unknown, timeoutMs?: number) {
    const listeners = new Map<string, (event: { data?: unknown }) => void>();
    const posted: unknown[] = [];
    const port = {
      postMessage: (message) => posted.push(message),
      terminate: vi.fn<() => void>(),
      addEventListener: (type, listener) => listeners.set(type, listener),
      removeEventListener: (type) => listeners.delete(type),
    } satisfies AudioWorkerPort;
    const client = new AudioWorkerClient(port, timeoutMs, onDiagnostic);
    const emit = (type: string, data?: unknown): void => listeners.get(type)?.({ data });
    const answer = (reply: object): void => emit('message', { ok: true, units: [], ...reply });
    return { client, port, posted, emit, answer, listeners };
  }

  it('has one command under way, and refuses malformed ones without sending them', async () => {
    const { client, posted, answer, port } = open();
    const starting = client.request({ ...start, format: 'raw' });
    await expect(client.request(push(1))).rejects.toMatchObject({ code: 'AUDIO_BACKPRESSURE' });
    answer({ id: 0 });
    expect(await starting).toEqual({ id: 0, ok: true, units: [] });
    for (const [command, message] of [
      [{ ...start, rate: 22_050 }, 'Worker初始参数不合法'],
      [{ ...start, serial: -1 }, 'Worker初始参数不合法'],
      [push(4801), 'Worker输入超过块边界'],
      [
        { type: 'push', channels: [new Float32Array(1), new Float32Array(1)] },
        'Worker输入超过块边界',
      ],
      [{ type: 'pause' } as never, 'Worker命令不支持'],
    ] as const) {
      await expect(client.request(command)).rejects.toMatchObject({ code: 'AUDIO_INPUT', message });
    }
    expect(posted).toEqual([{ ...start, format: 'raw', id: 0 }]);
    expect(port.terminate).not.toHaveBeenCalled();
    client.close();
    client.close();
    expect(port.terminate).toHaveBeenCalledOnce();
    await expect(client.request(start)).rejects.toMatchObject({ code: 'AUDIO_STATE' });
  });

  it.each([
    ['message', { id: 1, ok: true }, 'AUDIO_CODEC', 'Worker响应不合法'],
    ['message', undefined, 'AUDIO_CODEC', 'Worker响应不合法'],
    ['message', { id: 0, ok: false, error: 'AUDIO_INPUT' }, 'AUDIO_INPUT', 'Worker音频处理失败'],
    ['message', { id: 0, ok: false, error: 'EVIL' }, 'AUDIO_CODEC', 'Worker音频处理失败'],
    ['message', { type: 'diagnostic' }, 'AUDIO_CODEC', 'Worker诊断不合法'],
    ['error', undefined, 'AUDIO_CODEC', 'Worker意外退出'],
  ])('ends the worker after the %s %j', async (type, data, code, message) => {
    const { client, port, emit, listeners } = open();
    const starting = client.request(start);
    emit(type, data);
    await expect(starting).rejects.toMatchObject({ code, message });
    expect(port.terminate).toHaveBeenCalledOnce();
    expect(listeners.size).toBe(0);
  });

  it('ends a worker that does not answer in time', async () => {
    const { client, port } = open(undefined, 5);
    await expect(client.request(start)).rejects.toMatchObject({ message: 'Worker响应超时' });
    expect(port.terminate).toHaveBeenCalledOnce();
    expect(() => open(undefined, 0)).toThrow('Worker期限不合法');
  });

  it.each([
    [['entry:ok', 'modules:started', 'modules:ok', 'codecs:started', 'codecs:failed'], 5],
    [['entry:ok', 'modules:started', 'modules:failed'], 3],
    [['entry:ok', 'modules:ok'], 1],
    [['entry:failed'], 0],
    [['entry:ok', 'modules:started', 'modules:failed', 'codecs:started'], 3],
  ])('takes of the progress %j the first %i steps', async (steps, validSteps) => {
    const seen: unknown[] = [];
    const { client, emit, answer, posted } = open((diagnostic) => {
      seen.push(diagnostic);
      throw new Error('The observer failed');
    });
    const starting = client.request(start);
    const messages = steps.map((step) => {
      const [stage, status] = step.split(':');
      return { type: 'diagnostic', schemaVersion: 1, id: 0, stage: `worker_${stage}`, status };
    });
    for (const message of messages) emit('message', { ...message, secret: 1 });
    answer({ id: 0 });
    const outcome = await starting.catch((error: Error) => error);
    const expected = validSteps === steps.length ? { ok: true } : { message: 'Worker诊断不合法' };
    expect(outcome).toMatchObject(expected);
    expect(seen).toEqual(messages.slice(0, validSteps));
    expect(posted).toMatchObject([{ diagnostics: true }]);
  });
});

describe('the handler', () => {
  function open(load = loadTestCodecs) {
    const replies: (AudioWorkerReply | AudioWorkerFailure)[] = [];
    const handle = createWorkerHandler(load, (reply) => replies.push(reply));
    let id = 0;
    const send = async (command: object, ownId = id++) => {
      await handle({ ...command, id: ownId } as never);
      return replies.at(-1)!;
    };
    return { send, replies };
  }
  const failure = (error: string) => expect.objectContaining({ ok: false, error });

  it('carries one stream, and refuses commands out of their order', async () => {
    const { send, replies } = open();
    const starting = send(start);
    void send(push(960));
    expect(replies).toEqual([{ id: 1, ok: false, error: 'AUDIO_BACKPRESSURE' }]);
    expect(await starting).toMatchObject({ ok: true, units: [], report: { sourceFrames: 0 } });
    expect(await send(push(960))).toMatchObject({ ok: true, units: [] });
    const last = await send({ type: 'finish' });
    expect(last).toMatchObject({ ok: true, units: [{ sampleCount: 320 }] });
    expect(await send(push(960))).toEqual(failure('AUDIO_STATE'));
    expect(await send(start)).toEqual(failure('AUDIO_STATE'));
  });

  it.each([
    ['AUDIO_STATE', push(960)],
    ['AUDIO_INPUT', { ...start, format: 'mp3' }],
    ['AUDIO_INPUT', { ...start, rate: 22_050 }],
    ['AUDIO_INPUT', { type: 'pause' }],
  ])('answers %s, and ends', async (error, command) => {
    const { send } = open();
    expect(await send(command)).toEqual(failure(error));
    expect(await send(start)).toEqual(failure('AUDIO_STATE'));
  });

  it('refuses a repeated command, and a codec that does not load', async () => {
    const { send } = open();
    await send(start);
    expect(await send(push(960), 0)).toEqual(failure('AUDIO_INPUT'));
    const broken = open(() =>
      loadAudioCodecs({ opus: new Uint8Array(1), resample: new Uint8Array(1) }),
    );
    expect(await broken.send(start)).toEqual(failure('AUDIO_LOAD'));
  });
});

it('refuses commands while the page worker loads, and reports code that is missing', async () => {
  const posted: unknown[] = [];
  const listen = createPageWorker({
    url: new URL('http://localhost/audio/worker/browser-worker'),
    post: (message) => posted.push(message),
    loadModules: () => Promise.reject(new Error('No such file')),
  });
  const first = listen({ data: { ...start, id: 0, diagnostics: true } });
  await listen({ data: { ...push(1), id: 1 } });
  await first;
  expect(posted).toMatchObject([
    { stage: 'worker_entry', status: 'ok' },
    { stage: 'worker_modules', status: 'started' },
    { id: 1, ok: false, error: 'AUDIO_BACKPRESSURE' },
    { stage: 'worker_modules', status: 'failed' },
    { id: 0, ok: false, error: 'AUDIO_LOAD' },
  ]);
});

it('encodes in a thread for hosts without a page', async () => {
  const folder = temporaryDirectory();
  const file = path.join(folder, 'worker.mjs');
  const input = path.join(import.meta.dirname, 'thread-worker.ts');
  await build({ input, platform: 'node', output: { file, codeSplitting: false } });
  for (const name of ['opus-ogg.wasm', 'resample.wasm'])
    copyFileSync(path.join(import.meta.dirname, '../codecs', name), path.join(folder, name));

  const client = createThreadAudioWorker(file);
  const inspector = createRawOpusProfile((await loadTestCodecs()).opus).createInspector();
  const inspect = ({ units }: AudioWorkerReply): void => {
    for (const unit of units as RawUploadUnit[]) inspector.inspect(unit.bytes, unit);
  };
  await client.request({ ...start, rate: 44_100, format: 'raw' });
  const tone = makeTone(0.3, 44_100);
  for (let offset = 0; offset < tone.length; offset += 4410)
    inspect(await client.request({ type: 'push', channels: [tone.slice(offset, offset + 4410)] }));
  inspect(await client.request({ type: 'finish' }));
  inspector.assertComplete(4800);
  client.close();

  const broken = createThreadAudioWorker(path.join(folder, 'missing.mjs'));
  await expect(broken.request(start)).rejects.toMatchObject({ message: 'Worker意外退出' });
});

it('finds its files beside the page', () => {
  const { worker, opus, worklet } = resolveAsrSdkAssetUrls('https://app.test/pages/index.html?a#b');
  expect([worker, opus, worklet].map(String)).toEqual([
    'https://app.test/pages/asr-sdk-source/audio/worker/browser-worker',
    'https://app.test/pages/asr-sdk-source/audio/assets/opus-ogg.wasm',
    'https://app.test/pages/asr-sdk-source/web/worklet/capture-processor',
  ]);
  const fromFile = resolveAsrSdkAssetUrls('file:///opt/app/index.html').worker;
  expect(fromFile.search).toBe('?loading=bytes');
});

it('reads the files of a page that no server sends', async () => {
  onTestFinished(() => void vi.unstubAllGlobals());
  const file = new URL('file:///opt/app/opus-ogg.wasm');
  const read = (answer: () => Response): Promise<URL | Uint8Array> => {
    vi.stubGlobal('fetch', async () => answer());
    return readAsrAssetBytes(file);
  };
  expect(await read(() => new Response(Uint8Array.of(1, 2)))).toEqual(Uint8Array.of(1, 2));
  const large = read(() => new Response(new Uint8Array(8 * 1024 * 1024 + 1)));
  await expect(large).rejects.toThrow('ASR_AUDIO_ASSET_TOO_LARGE');
  for (const answer of [
    () => new Response('', { status: 404 }),
    () => new Response(null),
    () => {
      throw new TypeError('Failed to fetch');
    },
  ])
    await expect(read(answer)).rejects.toThrow('ASR_AUDIO_ASSET_UNAVAILABLE');
  const address = new URL('https://app.test/opus-ogg.wasm');
  expect(await readAsrAssetBytes(address)).toBe(address);
});
