import { AudioCodecError } from './codec-error.ts';
import { readAtMost } from './read-at-most.ts';
import type { AudioCodecs, CodecMemory, CodecSource, OpusModule, ResampleModule } from './types.ts';

const MAX_ARTEFACT_BYTES = 8_388_608;
const OPUS_MEMORY_BYTES = 8_388_608;
const RESAMPLE_MEMORY_BYTES = 4_194_304;

/** Loads both codec modules. Each call returns modules with memories of their own. */
export async function loadAudioCodecs(sources: {
  opus: CodecSource;
  resample: CodecSource;
}): Promise<AudioCodecs> {
  try {
    const opus = await loadModule<OpusModule>(sources.opus, OPUS_MEMORY_BYTES);
    const resample = await loadModule<ResampleModule>(sources.resample, RESAMPLE_MEMORY_BYTES);
    return Object.freeze({
      opus: opus.module,
      resample: resample.module,
      memories: Object.freeze([opus.memory, resample.memory] as const),
    });
  } catch (error) {
    if (error instanceof AudioCodecError) throw error;
    throw new AudioCodecError('AUDIO_LOAD', '音频制品初始化失败', error);
  }
}

async function loadModule<Module extends CodecMemory>(
  source: CodecSource,
  memoryBytes: number,
): Promise<{ module: Module; memory: WebAssembly.Memory }> {
  const { instance } = await WebAssembly.instantiate(await readArtefact(source), {});
  const { memory, _initialize, ...functions } = instance.exports;
  if (
    !(memory instanceof WebAssembly.Memory) ||
    memory.buffer.byteLength !== memoryBytes ||
    typeof functions.malloc !== 'function'
  )
    throw new AudioCodecError('AUDIO_LOAD', 'WASM制品与固定内存约定不符');
  if (typeof _initialize === 'function') _initialize();
  // The memory never grows, so these views stay valid.
  const module = {
    HEAPU8: new Uint8Array(memory.buffer),
    HEAP16: new Int16Array(memory.buffer),
    HEAPF32: new Float32Array(memory.buffer),
    ...Object.fromEntries(Object.entries(functions).map(([name, each]) => [`_${name}`, each])),
  };
  return { module: module as unknown as Module, memory };
}

async function readArtefact(source: CodecSource): Promise<Uint8Array<ArrayBuffer>> {
  if (source instanceof Uint8Array) {
    if (source.length < 1 || source.length > MAX_ARTEFACT_BYTES)
      throw new AudioCodecError('AUDIO_LOAD', 'WASM字节长度不合法');
    return new Uint8Array(source);
  }
  if (!/^https?:/i.test(String(source)) || !URL.canParse(source))
    throw new AudioCodecError('AUDIO_LOAD', 'WASM资源必须使用明确的HTTP(S) URL或字节');
  const response = await fetch(source, { credentials: 'omit' });
  if (!response.ok) {
    await response.body?.cancel();
    throw new AudioCodecError('AUDIO_LOAD', 'WASM资源加载失败');
  }
  const bytes =
    response.body &&
    (await readAtMost(
      response.body,
      MAX_ARTEFACT_BYTES,
      () => new AudioCodecError('AUDIO_LOAD', 'WASM资源超过上限'),
    ));
  if (!bytes?.length) throw new AudioCodecError('AUDIO_LOAD', 'WASM资源为空');
  return bytes;
}
