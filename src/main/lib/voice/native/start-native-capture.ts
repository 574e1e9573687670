import { voiceNativeCaptureGate } from '#main/lib/config/gates/catalogue.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { trusted } from '../sync/asr-documents.ts';
import { getVoiceSync } from '../sync/voice-sync.ts';
import { registerKxaudioNativeCapture } from './capture-handlers.ts';
import { getNativeCaptureCapability, isMicrophoneGranted } from './native-capture.ts';

/** Tells pages to ask again whether they can use the native audio host. */
const changedFlag: string = 'voiceNativeCaptureRolloutChanged';

/** Lets pages record with the native audio host, until disposed. The host is loaded when a page asks for it. */
export function startNativeCapture(): Dispose {
  const capability = getNativeCaptureCapability();
  const capture = {
    ipc: desktopApiIpc,
    captureDocument: trusted,
    microphoneGranted: isMicrophoneGranted,
    getVoiceSync,
  };
  const disposals = [
    registerKxaudioNativeCapture(capture, capability.module, capability.isEnabled),
    voiceNativeCaptureGate.onChange(() =>
      desktopApiIpc.broadcast('feature-flags:updated', { [changedFlag]: true }),
    ),
  ];
  return () => disposeAll(disposals);
}
