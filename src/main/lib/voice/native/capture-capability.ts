import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import type { KxaudioModule } from './kxaudio-module.ts';

interface Options {
  /** Whether the native audio host exists for this system. */
  supported: boolean;
  /** Whether the user's configuration allows it now. */
  readEnabled: () => boolean;
  load: (signal: AbortSignal) => Promise<KxaudioModule | undefined>;
  timeoutMs: number;
  /** Called once if the module cannot be loaded, so that pages use their own capture. */
  fallback?: (reason: 'timeout' | 'failed') => void;
  microphoneGranted: () => Promise<boolean>;
}

/** Decides whether pages may capture with the native audio host, and loads it once, when somebody first asks. */
export function createNativeVoiceCaptureCapability(options: Options) {
  let loading: Promise<KxaudioModule | undefined> | undefined;
  let module: KxaudioModule | undefined;
  let isPrepared = false;

  const isEnabled = (): boolean => options.supported && options.readEnabled();

  const prepare = async (loaded: KxaudioModule): Promise<void> => {
    if (loaded.prepare && (await options.microphoneGranted())) await loaded.prepare();
  };

  return {
    module: () => module,
    isEnabled,

    /** Returns whether the host can be used now. A load that has failed is not repeated. */
    async resolve(): Promise<boolean> {
      if (!isEnabled()) return false;
      loading ??= loadWithin(options);
      module = await loading;
      if (!module || !isEnabled()) return false;
      if (!isPrepared) {
        isPrepared = true;
        // It only makes the first capture faster.
        prepare(module).catch(() => {});
      }
      return true;
    },
  };
}

async function loadWithin({
  load,
  timeoutMs,
  fallback,
}: Options): Promise<KxaudioModule | undefined> {
  try {
    return await withDeadline(timeoutMs, load);
  } catch (error) {
    fallback?.(error instanceof DeadlineError ? 'timeout' : 'failed');
    return undefined;
  }
}
