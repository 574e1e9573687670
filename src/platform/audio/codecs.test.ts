import { gzipSync } from 'node:zlib';
import { OpusDecoder } from 'opus-decoder';
import { expect, it, test } from 'vitest';
import { startServer } from '#test/http-servers.ts';
import { loadAudioCodecs } from './load-codecs.ts';
import { readOggPage } from './ogg-pages.ts';
import { OggOpusEncoder, RawOpusEncoder } from './opus-encoders.ts';
import { PcmNormalizer } from './pcm-normalizer.ts';
import { loadTestCodecs, makeTone, readCodec } from './test/codecs.ts';
import type { ResampleModule, UploadUnit } from './types.ts';

/** A module that only exports a memory of 16 MiB. */
const largeMemory = Buffer.from(
  '\0asm\x01\0\0\0\x05\x06\x01\x01\x80\x02\x80\x02\x07\x0a\x01\x06memory\x02\0',
  'latin1',
);

test('the codecs load from a web server, which cannot send more than 8 MiB', async () => {
  const port = await startServer((request, response) => {
    const name = request.url!.slice(1);
    if (name === 'missing') response.writeHead(404).end('no');
    else if (name === 'empty') response.writeHead(204).end();
    else if (name === 'bomb')
      response.setHeader('content-encoding', 'gzip').end(gzipSync(new Uint8Array(8_388_609)));
    else response.end(readCodec(name as 'resample'));
  });
  const at = (name: string): URL => new URL(`http://127.0.0.1:${port}/${name}`);
  const codecs = await loadAudioCodecs({ opus: at('opus-ogg'), resample: at('resample') });
  expect(codecs.memories.map(({ buffer }) => buffer.byteLength)).toEqual([8_388_608, 4_194_304]);

  for (const [opus, message] of [
    [new Uint8Array(), 'WASM字节长度不合法'],
    [new Uint8Array(8_388_609), 'WASM字节长度不合法'],
    [new URL('file:///opus-ogg.wasm'), 'WASM资源必须使用明确的HTTP(S) URL或字节'],
    [at('missing'), 'WASM资源加载失败'],
    [at('empty'), 'WASM资源为空'],
    [at('bomb'), 'WASM资源超过上限'],
    [largeMemory, 'WASM制品与固定内存约定不符'],
    [readCodec('resample'), 'WASM制品与固定内存约定不符'],
    [Uint8Array.of(1, 2, 3), '音频制品初始化失败'],
  ] as const) {
    const loading = loadAudioCodecs({ opus, resample: readCodec('resample') });
    await expect(loading).rejects.toMatchObject({
      name: 'AudioCodecError',
      code: 'AUDIO_LOAD',
      message,
    });
  }
});

/** Returns a resampler that answers its input, and can be made to misbehave. */
function createCopyingModule(process = (samples: Float32Array): ArrayLike<number> => samples) {
  const memory = new ArrayBuffer(65_536);
  let end = 8;
  let consumed = 0;
  const module = {
    HEAPU8: new Uint8Array(memory),
    HEAP16: new Int16Array(memory),
    HEAPF32: new Float32Array(memory),
    _malloc: (size) => (end += size) - size,
    _free: () => {},
    _res_create: () => 1,
    _res_destroy: () => {},
    _res_process(_handle, input, frames, output) {
      consumed = frames;
      const samples = process(module.HEAPF32.slice(input / 4, input / 4 + frames));
      module.HEAPF32.set(samples, output / 4);
      return samples.length;
    },
    _res_consumed: () => consumed,
    _res_input_latency: () => 0,
  } satisfies ResampleModule;
  return module;
}

test.each([
  [44_100, 48_000, 17_414],
  [44_100, 3, 1],
  [44_100, 0, 0],
  [8000, 4001, 8002],
  [16_000, 777, 777],
  [48_000, 100_000, 33_333],
])('at %i Hz, %i frames make exactly %i samples', async (rate, frames, expected) => {
  const { resample } = await loadTestCodecs();
  const normalizer = new PcmNormalizer(resample, rate, 2);
  let samples = 0;
  for (let start = 0; start < frames; start += rate / 50) {
    const block = new Float32Array(Math.min(rate / 50, frames - start)).fill(0.3);
    samples += normalizer.push([block, block]).length;
  }
  samples += normalizer.finish().length;
  expect(samples).toBe(expected);
  expect(normalizer.finish()).toHaveLength(0);
  expect(normalizer.getReport()).toEqual({
    sourceRateHz: rate,
    sourceFrames: frames,
    normalizedSamples: expected,
  });
  expect(() => normalizer.push([])).toThrow('重采样器已经结束');
});

it('mixes channels, clamps loud samples and rounds to 16 bits', () => {
  const normalizer = new PcmNormalizer(createCopyingModule(), 16_000, 2);
  const left = Float32Array.of(-1, 1, 0.5, -0.5, 2, 1);
  const right = Float32Array.of(-1, 1, 0.5, -0.5, 9, -1);
  expect([...normalizer.push([left, right])]).toEqual([
    -32_768, 32_767, 16_384, -16_384, 32_767, 0,
  ]);
});

it('refuses malformed input, and then frees its memory', async () => {
  const { resample } = await loadTestCodecs();
  const block = (length: number, value = 0): Float32Array => new Float32Array(length).fill(value);
  expect(() => new PcmNormalizer(resample, 22_050, 1)).toThrow('采样率或通道数不支持');
  for (const [rate, channels, message] of [
    [48_000, [block(4801), block(4801)], '输入须为完整声道帧且每块不超过100ms'],
    [44_100, [block(4411), block(4411)], '输入须为完整声道帧且每块不超过100ms'],
    [48_000, [block(10), block(11)], '输入须为完整声道帧且每块不超过100ms'],
    [48_000, [block(10)], '输入通道不合法'],
    [48_000, [block(10), block(10, Number.NaN)], '输入包含非有限样本'],
  ] as const) {
    // Far more streams than fit into the memory, if one of them kept its buffers.
    for (let i = 0; i < 100; i++) {
      const normalizer = new PcmNormalizer(resample, rate, 2);
      normalizer.push([block(rate / 10), block(rate / 10)]);
      expect(() => normalizer.push(channels)).toThrow(message);
      expect(() => normalizer.finish()).toThrow('重采样器已经释放');
    }
  }
});

it('refuses what a resampler must not return', () => {
  for (const [output, message] of [
    [[Number.NaN], '重采样输出不合法'],
    [new Float32Array(34), '重采样分数余量超过预算'],
  ] as const) {
    const normalizer = new PcmNormalizer(
      createCopyingModule(() => output),
      16_000,
      1,
    );
    expect(() => normalizer.push([new Float32Array(1)])).toThrow(message);
  }
  const silent = new PcmNormalizer(
    createCopyingModule(() => []),
    16_000,
    1,
  );
  expect(silent.push([new Float32Array(1)])).toHaveLength(0);
  expect(() => silent.finish()).toThrow('重采样总数与源计数不一致');
});

/** Encodes all samples and returns the units. */
function encode(encoder: OggOpusEncoder | RawOpusEncoder, samples: Int16Array): UploadUnit[] {
  const units: UploadUnit[] = [];
  const takeAll = (): void => {
    for (let unit = encoder.take(); unit; unit = encoder.take()) units.push(unit);
  };
  for (let start = 0; start < samples.length; start += 320) {
    encoder.push(samples.subarray(start, start + 320));
    takeAll();
  }
  encoder.finish();
  takeAll();
  return units;
}

test.each(['ogg', 'raw'])('another decoder hears what was encoded as %s', async (format) => {
  const { opus } = await loadTestCodecs();
  const samples = Int16Array.from(makeTone(1.23, 16_000), (value) => value * 32_767);
  const encoder = format === 'ogg' ? new OggOpusEncoder(opus, 7) : new RawOpusEncoder(opus);
  const units = encode(encoder, samples);
  const counts = units.map((unit) =>
    'validSamples' in unit ? unit.validSamples : unit.sampleCount,
  );
  expect(counts.reduce((sum, count) => sum + count, 0)).toBe(samples.length);

  const packets = units.flatMap(({ bytes }) => {
    if (format === 'raw') return [bytes];
    const found: Uint8Array[] = [];
    for (let start = 0; start < bytes.length;) {
      const page = readOggPage(bytes.subarray(start));
      if (page.sequence > 1) found.push(...page.packets);
      start += page.length;
    }
    return found;
  });
  const decoder = new OpusDecoder({ sampleRate: 16_000, channels: 1 });
  await decoder.ready;
  const heard = decoder.decodeFrames(packets).channelData[0]!.subarray(encoder.lookaheadSamples);
  decoder.free();
  let [product, ofSource, ofHeard] = [0, 0, 0];
  samples.forEach((value, i) => {
    product += value * heard[i]!;
    ofSource += value ** 2;
    ofHeard += heard[i]! ** 2;
  });
  expect(product / Math.sqrt(ofSource * ofHeard)).toBeGreaterThan(0.95);
});

it('tells a caller that takes no units, and frees its memory after a failure', async () => {
  const { opus } = await loadTestCodecs();
  const greedy = new OggOpusEncoder(opus, 1);
  expect(() => {
    for (;;) greedy.push(new Int16Array(320));
  }).toThrow(
    expect.objectContaining({ code: 'AUDIO_BACKPRESSURE', message: 'Opus编码或缓存约束失败' }),
  );
  expect(() => greedy.take()).toThrow('音频流已经释放');
  // Far more streams than fit into the memory, if one of them kept its buffers.
  for (let i = 0; i < 500; i++) {
    const ogg = new OggOpusEncoder(opus, i);
    expect(() => ogg.push(new Int16Array(321))).toThrow('编码输入须为1..320个PCM16样本');
    const raw = new RawOpusEncoder(opus);
    expect(() => raw.push(new Int16Array())).toThrow('编码输入须为 1..320 个 PCM16 样本');
    expect(() => raw.finish()).toThrow('裸 Opus 流已释放');
  }
});

it('finishes a raw stream once its packets are taken', async () => {
  const { opus } = await loadTestCodecs();
  const encoder = new RawOpusEncoder(opus);
  encoder.push(new Int16Array(300));
  expect(encoder.frameCapacitySamples).toBe(20);
  encoder.push(new Int16Array(20));
  expect(() => encoder.finish()).toThrow('finish 前须取走全部已输出包，随后可重试');
  expect(encoder.take()).toMatchObject({ decodedSamples: 320, validSamples: 216 });
  encoder.finish();
  encoder.finish();
  expect(encoder.take()).toMatchObject({ validSamples: 104 });
  expect(encoder.take()).toBeUndefined();
  expect(encoder.getStats()).toMatchObject({
    acceptedSamples: 320,
    packets: 2,
    decodedSamples: 640,
    pendingBytes: 0,
    memoryBytes: 8_388_608,
  });
  expect(() => encoder.push(new Int16Array(1))).toThrow('裸 Opus 流已结束');
  encoder.dispose();
  encoder.dispose();
});
