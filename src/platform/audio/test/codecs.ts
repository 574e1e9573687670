import { readFileSync } from 'node:fs';
import path from 'node:path';
import { loadAudioCodecs } from '../load-codecs.ts';

export const readCodec = (name: 'opus-ogg' | 'resample'): Uint8Array =>
  readFileSync(path.join(import.meta.dirname, `../codecs/${name}.wasm`));

export const loadTestCodecs = () =>
  loadAudioCodecs({ opus: readCodec('opus-ogg'), resample: readCodec('resample') });

/** Returns a tone that rises and falls in volume, as speech does. */
export function makeTone(seconds: number, rate: number): Float32Array {
  return new Float32Array(Math.round(seconds * rate)).map((_, i) => {
    const time = i / rate;
    return 0.5 * Math.sin(2 * Math.PI * 440 * time) * Math.sin(2 * Math.PI * 3 * time);
  });
}
