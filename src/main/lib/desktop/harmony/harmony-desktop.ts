import path from 'node:path';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { callHarmonyBridge } from '#main/lib/system/platform/arkts-bridge.ts';
import { IS_HARMONY } from '#main/lib/system/platform/runtime-platform.ts';
import { HARMONY_SHARE_IPC } from '#shared/desktop-api/channels.ts';
import type {
  LowerHalfSplitResult,
  LowerHalfSplitTarget,
} from '#shared/desktop-api/lower-half-split.ts';
import { desktopApiIpc } from '../ipc/desktop-api-ipc.ts';
import { relaunchOnExit } from '../relaunch.ts';
import { windowManager } from '../window-manager.ts';
import { HarmonyPermissionFlow } from './permission-flow.ts';
import { ArkTsHarmonyShareBridge } from './share/share-bridge.ts';
import { HarmonyShareService } from './share/share-service.ts';
import { HarmonyCaptionButtons } from './windows/caption-buttons.ts';
import { LowerHalfSplitService } from './windows/lower-half-split.ts';
import { NativeWindowIds } from './windows/native-window-ids.ts';
import type { SplitWindow } from './windows/split-windows.ts';
import { HarmonyWindowBridge } from './windows/window-bridge.ts';

type MoveBrowserTabs = (
  target: LowerHalfSplitTarget,
  from: SplitWindow,
  to: SplitWindow,
) => Promise<LowerHalfSplitResult>;

let desktop: ReturnType<typeof createHarmonyDesktop> | undefined;

/** Returns the services for HarmonyOS. Elsewhere they answer that their feature is not available. */
export function getHarmonyDesktop() {
  return (desktop ??= createHarmonyDesktop());
}

function createHarmonyDesktop() {
  const log = createCategoryLogger('Harmony');
  const host = { isHarmony: IS_HARMONY, callBridge: callHarmonyBridge, log };
  const bridge = new HarmonyWindowBridge(host);
  const nativeIds = new NativeWindowIds();
  /** Set by the owner of the in-app browser. */
  const browserTabs: { move: MoveBrowserTabs } = { move: async () => ({ ok: true }) };
  return {
    bridge,
    nativeIds,
    browserTabs,
    share: new HarmonyShareService({
      isHarmony: IS_HARMONY,
      bridge: new ArkTsHarmonyShareBridge(host),
      emit: (event) => desktopApiIpc.broadcast(HARMONY_SHARE_IPC.EVENT, event),
      directory: path.join(getDeviceUserDataDir(), 'harmony-share'),
      log,
    }),
    captions: new HarmonyCaptionButtons({
      callBridge: callHarmonyBridge,
      getNativeWindowId: (window) => Number(nativeIds.find(window) ?? -1),
      // The shell's pages are always shown in their original size.
      getZoomFactor: () => 1,
      log,
    }),
    split: new LowerHalfSplitService({
      bridge,
      nativeIds,
      getWindows: () => windowManager.getAll(),
      openLowerWindow: (bounds) =>
        windowManager.createWindow({ role: 'lower-half', address: '/lower-half.html', bounds }),
      moveBrowserTabs: (target, from, to) => browserTabs.move(target, from, to),
      log,
    }),
    permissions: new HarmonyPermissionFlow({
      callBridge: callHarmonyBridge,
      getMainWindow: () => windowManager.getMainWindow(),
      relaunch: () => relaunchOnExit(),
      log,
    }),
  };
}
