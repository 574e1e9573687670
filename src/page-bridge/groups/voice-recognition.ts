import type { Dispose } from '#shared/async/disposable.ts';
import { ASR_SDK_DEV_IPC, type AsrDevEvent } from '#shared/voice/asr-sdk-dev.ts';
import type { Bridge } from '../bridge.ts';

export function createAsrSdkDevApi(bridge: Bridge) {
  const onAnyEvent = bridge.event(ASR_SDK_DEV_IPC.event);
  return {
    enabled: bridge.request(ASR_SDK_DEV_IPC.enabled),
    nativeCaptureEnabled: bridge.request(ASR_SDK_DEV_IPC.nativeCaptureEnabled),
    open: bridge.request(ASR_SDK_DEV_IPC.open),
    send: bridge.request(ASR_SDK_DEV_IPC.send),
    confirm: bridge.request(ASR_SDK_DEV_IPC.confirm),
    close: bridge.request(ASR_SDK_DEV_IPC.close),
    sync: bridge.request(ASR_SDK_DEV_IPC.sync),
    /** Subscribes to the events of one task. */
    onEvent: (token: string, listener: (event: AsrDevEvent) => void): Dispose =>
      onAnyEvent((event) => {
        if (event.token === token) listener(event);
      }),
  };
}
