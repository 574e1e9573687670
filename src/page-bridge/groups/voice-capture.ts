import { NATIVE_VOICE_CAPTURE_IPC } from '#shared/desktop-api/channels.ts';
import { isRecord } from '#shared/json.ts';
import type { Bridge } from '../bridge.ts';

export function createNativeVoiceCaptureApi(bridge: Bridge) {
  const open = bridge.request(NATIVE_VOICE_CAPTURE_IPC.open);
  const onAnyEvent = bridge.event(NATIVE_VOICE_CAPTURE_IPC.event);
  return {
    available: bridge.request(NATIVE_VOICE_CAPTURE_IPC.available),
    openAndStart: bridge.request(NATIVE_VOICE_CAPTURE_IPC.openAndStart),
    open: (first: unknown, second: unknown, third?: unknown) =>
      third === undefined ? open(first, second) : open(first, second, third),
    readClock: bridge.request(NATIVE_VOICE_CAPTURE_IPC.readClock),
    start: bridge.request(NATIVE_VOICE_CAPTURE_IPC.start),
    finish: bridge.request(NATIVE_VOICE_CAPTURE_IPC.finish),
    cancel: bridge.request(NATIVE_VOICE_CAPTURE_IPC.cancel),
    ack: bridge.request(NATIVE_VOICE_CAPTURE_IPC.ack),
    /** Subscribes to the events of one capture operation. */
    onEvent: (operationId: string, listener: (event: Record<string, unknown>) => void) =>
      onAnyEvent((event) => {
        if (isRecord(event) && event.operationId === operationId) listener(event);
      }),
  };
}
