import { isDeepStrictEqual } from 'node:util';
import type { Bounds } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import {
  LOWER_HALF_SPLIT_IPC,
  type LowerHalfSplitResult,
  type LowerHalfSplitState,
  type LowerHalfSplitTarget,
  parseLowerHalfSplitTarget,
} from '#shared/desktop-api/lower-half-split.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { NativeWindowIds } from './native-window-ids.ts';
import { resolveLowerHalfSplitPlacement, type SplitPlacement } from './split-placement.ts';
import {
  readWindowState,
  restoreWindowState,
  type SavedWindowState,
  type SplitWindow,
  waitWindowReady,
} from './split-windows.ts';
import type { HarmonyWindowBridge } from './window-bridge.ts';

export const AVAILABILITY_INTERVAL_MS = 2000;
/** A single odd reading, as the device is being unfolded, does not end the split. */
const maxFailedChecks = 2;

interface Deps {
  bridge: Pick<
    HarmonyWindowBridge,
    | 'getHarmonyFoldSnapshot'
    | 'getHarmonyActiveWindowId'
    | 'listHarmonyWindowIds'
    | 'moveHarmonyWindowToDisplayVerified'
    | 'setHarmonyNavigationBarEnabled'
    | 'setHarmonyTitleAndDockHoverShown'
    | 'waitForNewHarmonyWindowId'
  >;
  nativeIds: NativeWindowIds;
  getWindows: () => SplitWindow[];
  openLowerWindow: (bounds: Bounds) => Promise<SplitWindow>;
  /** Moves the in-app browser's tabs of the target's task from one window to the other. */
  moveBrowserTabs: (
    target: LowerHalfSplitTarget,
    from: SplitWindow,
    to: SplitWindow,
  ) => Promise<LowerHalfSplitResult>;
  log: CategoryLogger;
}

export interface ActiveSplit {
  readonly upper: SplitWindow;
  readonly upperNativeId: string;
  readonly lower: SplitWindow;
  target: LowerHalfSplitTarget;
  readonly placement: SplitPlacement;
  readonly savedState: SavedWindowState;
  readonly cleanUp: Dispose;
  invalidPlacementCount: number;
  geometryMismatchCount: number;
  isTargetQueued: boolean;
}

/**
 * Shows the modules of the current task in a second window on the lower screen of a foldable device, while the
 * workbench stays on the upper one.
 */
export class LowerHalfSplitService {
  readonly #deps: Deps;
  #active: ActiveSplit | undefined;
  #isEntering = false;
  #isChecking = false;
  #isAvailable = false;
  #monitor: NodeJS.Timeout | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getState(): LowerHalfSplitState {
    return { isAvailable: this.#isAvailable, isActive: this.#active !== undefined };
  }

  /** Returns what the lower window shows, if the page is its own. */
  getTarget(senderPageId: number): LowerHalfSplitTarget | null {
    const active = this.#active;
    return active?.lower.page.id === senderPageId ? active.target : null;
  }

  /** Follows how the device is held, for as long as there are windows. */
  startMonitor(): void {
    this.#monitor ??= setInterval(() => {
      const active = this.#active;
      void (active ? this.checkMonitorState(active) : this.refreshAvailability());
    }, AVAILABILITY_INTERVAL_MS);
    this.#monitor.unref();
  }

  stopMonitor(): void {
    clearInterval(this.#monitor);
    this.#monitor = undefined;
  }

  async refreshAvailability(): Promise<void> {
    if (this.#active || this.#isEntering || this.#isChecking) return;
    if (this.#deps.getWindows().length === 0) {
      this.stopMonitor();
      return;
    }
    this.#isChecking = true;
    try {
      const isAvailable = (await this.#resolvePlacement()) !== null;
      if (isAvailable === this.#isAvailable) return;
      this.#isAvailable = isAvailable;
      this.#announceState();
    } catch (error) {
      const data = { error: errorMessage(error) };
      this.#deps.log.warn('Refresh lower-half split availability failed', data);
    } finally {
      this.#isChecking = false;
    }
  }

  /** Opens the lower window. A step that fails leaves everything as it was. */
  async enter(payload: unknown, senderPageId: number): Promise<LowerHalfSplitResult> {
    if (this.#active || this.#isEntering) return refuse('split-active');
    const upper = this.#deps.getWindows().find(({ page }) => page.id === senderPageId);
    if (upper?.role !== 'workspace') return refuse('invalid-sender');
    const { data: target, error } = parseLowerHalfSplitTarget(payload);
    if (!target) return refuse(error.message || 'invalid-target');
    this.#isEntering = true;
    const undo: (() => unknown)[] = [];
    try {
      this.#active = await this.#open(upper, target, undo);
    } catch (failure) {
      const reason = errorMessage(failure);
      this.#deps.log.warn('Enter lower-half split failed', { reason });
      for (const step of undo.toReversed()) await step();
      return refuse(reason);
    } finally {
      this.#isEntering = false;
    }
    this.startMonitor();
    const split = this.#active;
    await this.#moveTabs(split, 'lower');
    // The user may have closed one of the windows meanwhile.
    if (split !== this.#active) return refuse('split-ended');
    this.sendTarget(split);
    this.#announceState();
    return { ok: true };
  }

  /** Leaves the split once the device has been held differently for two checks in a row. */
  async checkMonitorState(split: ActiveSplit): Promise<void> {
    if (split !== this.#active) return;
    const placement = await this.#resolvePlacement();
    if (split !== this.#active) return;
    if (!placement) {
      split.invalidPlacementCount += 1;
    } else {
      split.invalidPlacementCount = 0;
      const isSame = isDeepStrictEqual(placement, split.placement);
      split.geometryMismatchCount = isSame ? 0 : split.geometryMismatchCount + 1;
    }
    const failed = Math.max(split.invalidPlacementCount, split.geometryMismatchCount);
    if (failed >= maxFailedChecks) await this.exit('display-state-changed');
  }

  /** Shows other modules of the same conversation. */
  async updateTarget(payload: unknown, senderPageId: number): Promise<LowerHalfSplitResult> {
    const split = this.#active;
    if (!split || split.upper.isClosed || split.upper.page.id !== senderPageId) {
      return refuse('invalid-sender');
    }
    const { data: target, error } = parseLowerHalfSplitTarget(payload);
    if (!target) return refuse(error.message || 'invalid-target');
    const { layoutScopeId, chatId, subChatId } = split.target;
    const isSameTask = target.chatId === chatId && target.subChatId === subChatId;
    if (target.layoutScopeId !== layoutScopeId || !isSameTask) return refuse('scope-changed');
    if (hasBrowserTab(target) && !split.lower.isClosed) {
      const moved = await this.#deps.moveBrowserTabs(target, split.upper, split.lower);
      if (!moved.ok) return moved;
      if (split !== this.#active) return refuse('split-ended');
    }
    if (isDeepStrictEqual(target, split.target)) return { ok: true };
    split.target = target;
    this.sendTarget(split);
    return { ok: true };
  }

  /** Leaves the split if one of its two pages asks for it. */
  async requestExit(senderPageId: number): Promise<boolean> {
    const split = this.#active;
    const isUpper = split?.upper.page.id === senderPageId;
    if (!split || (!isUpper && split.lower.page.id !== senderPageId)) return false;
    const source = isUpper ? 'upper' : 'lower';
    this.#deps.log.info('Exit lower-half split requested', { source });
    await this.exit('renderer-request');
    return true;
  }

  async exit(reason: string, restore = true): Promise<void> {
    const { bridge, log } = this.#deps;
    const split = this.#active;
    if (!split) return;
    this.#active = undefined;
    const { upper, lower, upperNativeId, cleanUp, savedState } = split;
    await this.#moveTabs(split, 'upper');
    cleanUp();
    if (!lower.isClosed) await lower.close({ force: true });
    await bridge.setHarmonyTitleAndDockHoverShown(upperNativeId, true);
    if (restore && !upper.isClosed) await restoreWindowState(upper, savedState);
    log.info('Exit lower-half split', { reason });
    this.#announceState();
  }

  /** Tells the lower page what to show, once it has loaded. */
  sendTarget(split: ActiveSplit): void {
    const { lower } = split;
    if (lower.isClosed) return;
    if (!lower.page.isLoading) {
      lower.page.send(LOWER_HALF_SPLIT_IPC.targetChanged, split.target);
      return;
    }
    if (split.isTargetQueued) return;
    split.isTargetQueued = true;
    const stop = lower.page.onLoaded(() => {
      stop();
      split.isTargetQueued = false;
      if (!lower.isClosed) lower.page.send(LOWER_HALF_SPLIT_IPC.targetChanged, split.target);
    });
  }

  async #open(
    upper: SplitWindow,
    target: LowerHalfSplitTarget,
    undo: (() => unknown)[],
  ): Promise<ActiveSplit> {
    const { bridge, nativeIds, openLowerWindow } = this.#deps;
    const placement = await this.#resolvePlacement();
    if (!placement) throw new Error('placement-unavailable');
    const { upperDisplayId, upperBounds, lowerDisplayId, lowerBounds } = placement;
    const upperNativeId = nativeIds.find(upper) ?? (await bridge.getHarmonyActiveWindowId());
    if (!upperNativeId) throw new Error('upper-window-id-unavailable');
    const savedState = await readWindowState(upper);
    const known = (await bridge.listHarmonyWindowIds()) ?? [];
    const lower = await openLowerWindow(lowerBounds);
    undo.push(() => lower.close({ force: true }));
    const lowerNativeId = await bridge.waitForNewHarmonyWindowId(known);
    if (!lowerNativeId) throw new Error('lower-window-id-unavailable');
    nativeIds.remember(lower, lowerNativeId);
    await waitWindowReady(lower);
    const place = async (id: string, displayId: number, bounds: Bounds): Promise<void> => {
      const moved = await bridge.moveHarmonyWindowToDisplayVerified(id, displayId, bounds);
      if (!moved.ok) throw new Error(moved.error);
    };
    await place(lowerNativeId, lowerDisplayId, lowerBounds);
    await bridge.setHarmonyNavigationBarEnabled(lowerNativeId, false);
    undo.push(() => restoreWindowState(upper, savedState));
    if (savedState.state !== 'normal') await upper.setState('normal');
    await place(upperNativeId, upperDisplayId, upperBounds);
    undo.push(() => bridge.setHarmonyTitleAndDockHoverShown(upperNativeId, true));
    await bridge.setHarmonyTitleAndDockHoverShown(upperNativeId, false);
    if (upper.isClosed) throw new Error('upper-window-closed');
    const disposals = [
      upper.onClosed(() => void this.exit('upper-window-closed', false)),
      lower.onClosed(() => void this.exit('lower-window-closed')),
    ];
    const cleanUp = (): void => disposeAll(disposals);
    const counters = { invalidPlacementCount: 0, geometryMismatchCount: 0, isTargetQueued: false };
    return { upper, upperNativeId, lower, target, placement, savedState, cleanUp, ...counters };
  }

  async #moveTabs(split: ActiveSplit, destination: 'upper' | 'lower'): Promise<void> {
    const { target, upper, lower } = split;
    const [from, to] = destination === 'upper' ? [lower, upper] : [upper, lower];
    if (!hasBrowserTab(target) || to.isClosed) return;
    // Tabs that stay behind must not keep the windows as they are.
    const moved = await this.#deps
      .moveBrowserTabs(target, from, to)
      .catch((error: unknown) => refuse(errorMessage(error)));
    if (moved.ok) return;
    const direction = destination === 'upper' ? 'back to upper' : 'to lower';
    const message = `Transfer in-app browser session ${direction} window failed`;
    this.#deps.log.warn(message, { error: moved.error });
  }

  async #resolvePlacement(): Promise<SplitPlacement | null> {
    const snapshot = await this.#deps.bridge.getHarmonyFoldSnapshot();
    return snapshot && resolveLowerHalfSplitPlacement(snapshot);
  }

  #announceState(): void {
    for (const window of this.#deps.getWindows()) {
      if (window.role === 'workspace') {
        window.page.send(LOWER_HALF_SPLIT_IPC.stateChanged, this.getState());
      }
    }
  }
}

function hasBrowserTab({ tabs }: LowerHalfSplitTarget): boolean {
  return tabs.some(({ type }) => type === 'browser');
}

function refuse(error: string): { ok: false; error: string } {
  return { ok: false, error };
}
