import { desktopApiEvents, desktopApiRequests } from '#shared/desktop-api.ts';
import type { Bridge, EventMember, RequestMember } from './bridge.ts';
import { createDeeplinkDesktopApi, createSkillExampleDesktopApi } from './groups/deep-links.ts';
import {
  createAppUpdateDesktopApi,
  createNotificationPermissionDesktopApi,
  createQuickPickDesktopApi,
  createTrayDesktopApi,
} from './groups/desktop-integration.ts';
import {
  createClipboardDesktopApi,
  createHarmonyShareDesktopApi,
  createMaterialObservationDesktopApi,
  createShellFileDesktopApi,
} from './groups/files.ts';
import { createIdentityClaimDesktopApi } from './groups/identity-claim.ts';
import { createDesktopPerformanceApi } from './groups/performance.ts';
import { createNativeVoiceCaptureApi } from './groups/voice-capture.ts';
import { createAsrSdkDevApi } from './groups/voice-recognition.ts';
import { createObservabilityApi, createWindowHoverRegionApi } from './groups/windows.ts';

export type DesktopApi = Readonly<ReturnType<typeof createDesktopApi>>;

declare global {
  interface Window {
    /** Absent in frames and in documents that are not the application's own. */
    readonly desktopApi?: DesktopApi;
  }
}

export function createDesktopApi(bridge: Bridge) {
  return {
    ...createTabledMembers(bridge),
    ...createIdentityClaimDesktopApi(bridge),
    ...createClipboardDesktopApi(bridge),
    ...createDeeplinkDesktopApi(bridge),
    ...createShellFileDesktopApi(bridge),
    ...createDesktopPerformanceApi(bridge),
    ...createHarmonyShareDesktopApi(bridge),
    ...createQuickPickDesktopApi(bridge),
    ...createSkillExampleDesktopApi(bridge),
    ...createTrayDesktopApi(bridge),
    ...createAppUpdateDesktopApi(bridge),
    ...createMaterialObservationDesktopApi(bridge),
    ...createNotificationPermissionDesktopApi(bridge),
    ...createWindowHoverRegionApi(bridge),
    ...createObservabilityApi(bridge),
    writeDeskLog: bridge.message('vadavor:log'),
    reportHeader: bridge.message('caption-buttons:header'),
    setVoiceRecordingState: bridge.message('voiceInput:recording-state'),
    asrSdkDev: createAsrSdkDevApi(bridge),
    nativeVoiceCapture: createNativeVoiceCaptureApi(bridge),
  };
}

type Requests = typeof desktopApiRequests;
type Events = typeof desktopApiEvents;
type TabledMembers = { [Name in keyof Requests]: RequestMember<Requests[Name]> } & {
  [Name in keyof Events]: EventMember<Events[Name]>;
};

/** Builds the members that features declare in the two shared tables. */
function createTabledMembers(bridge: Bridge): TabledMembers {
  return Object.fromEntries([
    ...Object.entries(desktopApiRequests).map(([name, channel]) => [name, bridge.request(channel)]),
    ...Object.entries(desktopApiEvents).map(([name, channel]) => [name, bridge.event(channel)]),
  ]) as TabledMembers;
}
