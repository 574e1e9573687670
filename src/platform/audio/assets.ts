import { CodedError } from '#shared/errors.ts';
import { readAtMost } from './read-at-most.ts';
import type { AsrAssetUrls } from './types.ts';

const MAX_ASSET_BYTES = 8 * 1024 * 1024;

/** Returns the addresses of the audio layer's files, which lie beside the page. */
export function resolveAsrSdkAssetUrls(baseUri: string | URL = document.baseURI): AsrAssetUrls {
  const root = new URL('./asr-sdk-source/', baseUri);
  const worker = new URL('audio/worker/browser-worker', root);
  if (root.protocol === 'file:') worker.searchParams.set('loading', 'bytes');
  return {
    opus: new URL('audio/assets/opus-ogg.wasm', root),
    resample: new URL('audio/assets/resample.wasm', root),
    worker,
    worklet: new URL('web/worklet/capture-processor', root),
  };
}

/** Returns the bytes behind a file URL, which the codec loader does not take, and any other URL as it is. */
export async function readAsrAssetBytes(url: URL): Promise<URL | Uint8Array> {
  if (url.protocol !== 'file:') return url;
  const response = await fetch(url).catch((cause: unknown) => {
    throw new CodedError('ASR_AUDIO_ASSET_UNAVAILABLE', { cause });
  });
  if (!response.ok || !response.body) throw new CodedError('ASR_AUDIO_ASSET_UNAVAILABLE');
  return readAtMost(
    response.body,
    MAX_ASSET_BYTES,
    () => new CodedError('ASR_AUDIO_ASSET_TOO_LARGE'),
  );
}
