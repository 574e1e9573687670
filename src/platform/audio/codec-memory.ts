import { AudioCodecError } from './codec-error.ts';
import type { CodecMemory, OpusModule } from './types.ts';

/** Reserves memory inside a codec module. The caller frees it with `_free`. */
export function allocate(module: CodecMemory, size: number): number {
  const pointer = module._malloc(size);
  if (pointer === 0) throw new AudioCodecError('AUDIO_CODEC', '音频固定内存分配失败');
  return pointer;
}

/** Returns how many 16 kHz samples an Opus packet decodes to, or a negative number if it is malformed. */
export function countPacketSamples(module: OpusModule, packet: Uint8Array): number {
  const pointer = allocate(module, packet.length);
  try {
    module.HEAPU8.set(packet, pointer);
    return module._codec_packet_samples(pointer, packet.length);
  } finally {
    module._free(pointer);
  }
}
