import type { Dispose } from '#shared/async/disposable.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { isMac } from '../../design/key-hint.tsx';
import { getDesktopApi } from '../../desktop/desktop-api.ts';
import { createBridgeChannelFactory } from '../task/bridge-channel.ts';
import { loadSdkDependencies, parallelStartup } from '../task/sdk-client.ts';
import { NativeVoiceCaptureAdapter } from './native-capture-adapter.ts';
import { AsrDevSessionManager, type NativeCandidate } from './session-manager.ts';
import { asrSdkVoiceRuntime, type VoiceRuntime } from './voice-runtime.ts';

const nativeAnswerTimeoutMs = 2000;

interface Environment {
  desktop?: ReturnType<typeof getDesktopApi>;
  runtime?: VoiceRuntime;
  /** Whether the system has a native audio host. */
  hasNativeHost?: boolean;
  loadDependencies?: typeof loadSdkDependencies;
}

/** Finds out whether the page can recognise speech with tasks of its own, and prepares that. */
export async function installVoiceRuntime({
  desktop = getDesktopApi(),
  runtime = asrSdkVoiceRuntime,
  hasNativeHost = isMac,
  loadDependencies = loadSdkDependencies,
}: Environment = {}): Promise<void> {
  runtime.beginInstall();
  const { asrSdkDev } = desktop;
  if ((await asrSdkDev?.enabled()) !== true) return runtime.disable();
  const dependencies = await loadDependencies();
  const native = hasNativeHost ? followNativeCandidate(desktop, dependencies.clock) : undefined;
  await native?.firstAnswer;
  const manager = new AsrDevSessionManager({
    dependencies,
    channelFactory: createBridgeChannelFactory(asrSdkDev!),
    ...(native && { parallelStartup, getNativeCandidate: native.get }),
  });
  runtime.install(manager);
  const leave = (): void => {
    native?.end();
    void manager.cancelActive();
  };
  window.addEventListener('pagehide', leave, { once: true });
}

/** Asks again whether the native audio host may record, each time that this may have changed. */
function followNativeCandidate(
  desktop: NonNullable<Environment['desktop']>,
  clock: ConstructorParameters<typeof NativeVoiceCaptureAdapter>[0]['clock'],
):
  | { get: () => NativeCandidate | undefined; firstAnswer: Promise<void>; end: Dispose }
  | undefined {
  const { asrSdkDev, nativeVoiceCapture: api } = desktop;
  if (!api || !asrSdkDev?.nativeCaptureEnabled) return undefined;
  let candidate: NativeCandidate | undefined;
  let generation = 0;
  const refresh = async (): Promise<void> => {
    const own = (generation += 1);
    candidate = undefined;
    const ask = () => asrSdkDev.nativeCaptureEnabled();
    const isEnabled = await withDeadline(nativeAnswerTimeoutMs, ask).catch(() => false);
    if (isEnabled && own === generation) {
      candidate = () => new NativeVoiceCaptureAdapter({ api, clock });
    }
  };
  const stop = desktop.onFeatureFlagsUpdated?.((flags) => {
    if ('voiceNativeCaptureRolloutChanged' in flags) void refresh();
  });
  return {
    get: () => candidate,
    firstAnswer: refresh(),
    end: () => {
      generation += 1;
      stop?.();
    },
  };
}
