import {
  FILE_SELECTION_WINDOW_IPC,
  WINDOW_HOVER_REGION_IPC,
} from '#shared/desktop-api/window-requests.ts';
import type { Bridge } from '../bridge.ts';

export function createWindowHoverRegionApi(bridge: Bridge) {
  return {
    subscribeWindowHoverRegion: bridge.message(WINDOW_HOVER_REGION_IPC.subscribe),
    unsubscribeWindowHoverRegion: bridge.message(WINDOW_HOVER_REGION_IPC.unsubscribe),
    onWindowHoverRegionChanged: bridge.event(WINDOW_HOVER_REGION_IPC.changed),
  };
}

export function createFileSelectionWindowApi(bridge: Bridge) {
  return {
    prepareFileSelection: bridge.request(FILE_SELECTION_WINDOW_IPC.prepare),
    commitFileSelection: bridge.request(FILE_SELECTION_WINDOW_IPC.commit),
    claimFileSelection: bridge.request(FILE_SELECTION_WINDOW_IPC.claim),
    cancelFileSelection: bridge.request(FILE_SELECTION_WINDOW_IPC.cancel),
    respondFileSelection: bridge.request(FILE_SELECTION_WINDOW_IPC.response),
    invalidateFileSelectionTargets: bridge.request(FILE_SELECTION_WINDOW_IPC.invalidate),
    onFileSelectionMessage: bridge.event(FILE_SELECTION_WINDOW_IPC.message),
  };
}

export function createObservabilityApi(bridge: Bridge) {
  return {
    reportReactCrash: bridge.message('observability:report-react-crash'),
    sendRumCustomEvent: bridge.message('observability:rum-send-custom'),
  };
}
