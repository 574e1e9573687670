import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { build } from 'rolldown';
import type { Plugin } from 'vite';

const root = path.resolve(import.meta.dirname, '..');
const audio = path.join(root, 'src/platform/audio');

/** The scripts of the audio layer's page side, which run outside the page. */
const scripts = {
  'audio/worker/browser-worker': path.join(audio, 'worker/browser-worker.ts'),
  'web/worklet/capture-processor': path.join(
    root,
    'src/renderer/platform/voice/capture/capture-processor.ts',
  ),
};

/** Returns the files that `resolveAsrSdkAssetUrls` names, and those that they load, by their paths. */
export async function buildAudioFiles(): Promise<Map<string, string | Uint8Array>> {
  const files = new Map<string, string | Uint8Array>();
  for (const [name, input] of Object.entries(scripts)) {
    const { output } = await build({
      input,
      write: false,
      platform: 'browser',
      transform: { target: 'chrome130' },
      output: {
        entryFileNames: name,
        chunkFileNames: `${path.posix.dirname(name)}/[name]-[hash].js`,
        minify: true,
      },
    });
    for (const file of output)
      files.set(file.fileName, file.type === 'chunk' ? file.code : file.source);
  }
  for (const name of ['opus-ogg.wasm', 'resample.wasm', 'licences.txt'])
    files.set(`audio/assets/${name}`, await readFile(path.join(audio, 'codecs', name)));
  return files;
}

/** Puts the audio worker, the capture worklet and the codecs beside the pages. */
export function audioAssets(): Plugin {
  return {
    name: 'audio-assets',
    apply: 'build',
    async generateBundle() {
      for (const [name, source] of await buildAudioFiles())
        this.emitFile({ type: 'asset', fileName: `asr-sdk-source/${name}`, source });
    },
  };
}
