import { readAsrAssetBytes } from '../assets.ts';
import type { loadAudioCodecs } from '../load-codecs.ts';
import type { AudioWorkerCommand, AudioWorkerDiagnostic } from '../types.ts';
import type { createWorkerHandler } from './handler.ts';

interface Deps {
  /** The address of the worker's script, which the codecs lie beside. */
  url: URL;
  post: (message: unknown, transfer?: ArrayBuffer[]) => void;
  loadModules: () => Promise<{
    createWorkerHandler: typeof createWorkerHandler;
    loadAudioCodecs: typeof loadAudioCodecs;
  }>;
}

type Command = AudioWorkerCommand & { readonly id: number; readonly diagnostics?: boolean };

/** Returns the message listener of a page's audio worker. The first message loads the code and the codecs. */
export function createPageWorker({ url, post, loadModules }: Deps) {
  let handler: ReturnType<typeof createWorkerHandler> | undefined;
  let isLoading = false;

  async function load(first: Command): Promise<void> {
    const report = (
      stage: AudioWorkerDiagnostic['stage'],
      status: AudioWorkerDiagnostic['status'],
    ): void => {
      if (first.type !== 'start' || first.diagnostics !== true) return;
      post({ type: 'diagnostic', schemaVersion: 1, id: first.id, stage, status });
    };
    report('worker_entry', 'ok');
    report('worker_modules', 'started');
    let modules;
    try {
      modules = await loadModules();
    } catch {
      report('worker_modules', 'failed');
      post({ id: first.id, ok: false, error: 'AUDIO_LOAD' });
      return;
    }
    report('worker_modules', 'ok');
    const loadCodecs = async () => {
      report('worker_codecs', 'started');
      try {
        const [opus, resample] = await Promise.all(
          ['opus-ogg', 'resample'].map(async (name) => {
            const asset = new URL(`../assets/${name}.wasm`, url);
            return url.searchParams.get('loading') === 'bytes' ? readAsrAssetBytes(asset) : asset;
          }),
        );
        const codecs = await modules.loadAudioCodecs({ opus: opus!, resample: resample! });
        report('worker_codecs', 'ok');
        return codecs;
      } catch (error) {
        report('worker_codecs', 'failed');
        throw error;
      }
    };
    handler = modules.createWorkerHandler(loadCodecs, post);
  }

  return async ({ data }: { data: Command }): Promise<void> => {
    if (isLoading) {
      post({ id: data.id, ok: false, error: 'AUDIO_BACKPRESSURE' });
      return;
    }
    if (!handler) {
      isLoading = true;
      await load(data);
      isLoading = false;
    }
    await handler?.(data);
  };
}
