import { WINDOW_HOVER_REGION_IPC } from '#shared/desktop-api/window-requests.ts';
import type { Bridge } from '../bridge.ts';

export function createWindowHoverRegionApi(bridge: Bridge) {
  return {
    subscribeWindowHoverRegion: bridge.message(WINDOW_HOVER_REGION_IPC.subscribe),
    unsubscribeWindowHoverRegion: bridge.message(WINDOW_HOVER_REGION_IPC.unsubscribe),
    onWindowHoverRegionChanged: bridge.event(WINDOW_HOVER_REGION_IPC.changed),
  };
}

export function createObservabilityApi(bridge: Bridge) {
  return {
    reportReactCrash: bridge.message('observability:report-react-crash'),
    sendRumCustomEvent: bridge.message('observability:rum-send-custom'),
  };
}
