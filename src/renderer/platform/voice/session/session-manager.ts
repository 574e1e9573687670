import { CodedError } from '#shared/errors.ts';
import { createSdkError, SdkException } from '#shared/voice/sdk-error.ts';
import type { ChannelFactory, TaskDependencies, TaskStartup } from '../task/types.ts';
import type { NativeVoiceCaptureAdapter } from './native-capture-adapter.ts';
import { VoiceInputSession, type VoiceSessionOptions } from './voice-input-session.ts';

/** Creates the recorder of one run with the native audio host. */
export type NativeCandidate = () => NativeVoiceCaptureAdapter;

interface Deps {
  dependencies: TaskDependencies;
  channelFactory: ChannelFactory;
  /** Present where the native audio host could ever record. */
  parallelStartup?: TaskStartup;
  getNativeCandidate?: () => NativeCandidate | undefined;
}

/** How many runs may exist at once, counting those that only release their resources. */
const maxLiveRuns = 2;

/** Starts the page's recognition runs, one at a time. */
export class AsrDevSessionManager {
  readonly #deps: Deps;
  readonly #liveRuns = new Map<VoiceInputSession, { isParallel: boolean }>();
  #active: VoiceInputSession | undefined;
  #count = 0;

  constructor(deps: Deps) {
    this.#deps = { ...deps, parallelStartup: structuredClone(deps.parallelStartup) };
  }

  /** The number of runs that still hold resources. */
  get resources(): number {
    return this.#liveRuns.size;
  }

  /**
   * Resolves once no earlier run is in the way of the next one. A run that was cancelled while the system still asked about
   * the microphone holds it until the user has answered.
   */
  async whenReleased(): Promise<void> {
    while (!this.#active && this.#liveRuns.size >= this.#countAllowedRuns())
      await Promise.race([...this.#liveRuns.keys()].map((run) => run.dispose()));
  }

  /** Throws "ASR_DEV_BUSY" while another run is active, or has not released enough yet. */
  start(options: VoiceSessionOptions): VoiceInputSession {
    const { dependencies, channelFactory, parallelStartup, getNativeCandidate } = this.#deps;
    const nativeCandidate = getNativeCandidate?.();
    const isParallel = nativeCandidate !== undefined;
    if (this.#active || this.#liveRuns.size >= this.#countAllowedRuns())
      throw createBusyError(isParallel);
    this.#count += 1;
    const run: VoiceInputSession = new VoiceInputSession({
      id: `asr-dev-${this.#count}`,
      options,
      dependencies,
      channelFactory,
      parallel: isParallel ? parallelStartup : undefined,
      nativeCandidate,
      onTerminal: () => {
        if (this.#active === run) this.#active = undefined;
      },
      onClosed: () => void this.#liveRuns.delete(run),
    });
    this.#active = run;
    this.#liveRuns.set(run, { isParallel });
    run.begin();
    return run;
  }

  #countAllowedRuns(): number {
    const isParallel = this.#deps.getNativeCandidate?.() !== undefined;
    const hasParallel = [...this.#liveRuns.values()].some((run) => run.isParallel);
    return isParallel || hasParallel ? 1 : maxLiveRuns;
  }

  async cancelActive(): Promise<void> {
    const run = this.#active;
    run?.cancel();
    await run?.dispose();
  }
}

function createBusyError(isParallel: boolean): CodedError {
  const message = 'ASR_DEV_BUSY';
  return isParallel
    ? new SdkException(createSdkError('SDK_RESOURCE_BUSY', 'client', message))
    : new CodedError(message);
}
