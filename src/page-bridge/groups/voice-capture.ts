import { NATIVE_VOICE_CAPTURE_IPC } from '#shared/desktop-api/channels.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { NativeCaptureEvent, NativeCaptureOptions } from '#shared/voice/native-capture.ts';
import type { Bridge } from '../bridge.ts';

export function createNativeVoiceCaptureApi(bridge: Bridge) {
  const open = bridge.request(NATIVE_VOICE_CAPTURE_IPC.open);
  const onAnyEvent = bridge.event(NATIVE_VOICE_CAPTURE_IPC.event);
  return {
    available: bridge.request(NATIVE_VOICE_CAPTURE_IPC.available),
    openAndStart: bridge.request(NATIVE_VOICE_CAPTURE_IPC.openAndStart),
    open: (operationId: string, options: NativeCaptureOptions, extra?: { clockSample: true }) =>
      extra === undefined ? open(operationId, options) : open(operationId, options, extra),
    readClock: bridge.request(NATIVE_VOICE_CAPTURE_IPC.readClock),
    start: bridge.request(NATIVE_VOICE_CAPTURE_IPC.start),
    finish: bridge.request(NATIVE_VOICE_CAPTURE_IPC.finish),
    cancel: bridge.request(NATIVE_VOICE_CAPTURE_IPC.cancel),
    ack: bridge.request(NATIVE_VOICE_CAPTURE_IPC.ack),
    /** Subscribes to the events of one capture operation. */
    onEvent: (operationId: string, listener: (event: NativeCaptureEvent) => void): Dispose =>
      onAnyEvent((event) => {
        if (event.operationId === operationId) listener(event);
      }),
  };
}
