import type { HarmonyBridge } from '#main/lib/system/platform/arkts-bridge.ts';
import type { Bounds } from '#platform/shell/api.ts';
import { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { callWithAnswer } from '../bridge-call.ts';
import { type FoldSnapshot, foldSnapshotSchema } from './split-placement.ts';

export const CALLBACK_TIMEOUT_MS = 3000;
export const MOVE_DISPLAY_RETRY_ATTEMPTS = 3;
export const MOVE_DISPLAY_VERIFY_ATTEMPTS = 5;
export const MOVE_DISPLAY_VERIFY_INTERVAL_MS = 100;
const newWindowPollMs = 100;

interface Deps {
  isHarmony: boolean;
  callBridge: HarmonyBridge;
  wait?: (milliseconds: number) => Promise<void>;
  now?: () => number;
  log: Pick<CategoryLogger, 'warn'>;
}

export type BridgeResult = { ok: true } | { ok: false; error: string };

/** Places windows on the displays of a HarmonyOS device. No call rejects. */
export class HarmonyWindowBridge {
  readonly #deps: Deps;
  readonly #wait: (milliseconds: number) => Promise<void>;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#wait = deps.wait ?? delay;
  }

  /** Returns how the device is folded, or null if the system does not say. */
  getHarmonyFoldSnapshot(): Promise<FoldSnapshot | null> {
    const { log } = this.#deps;
    return this.#query(
      'OhosDisplayAdapter.GetFoldSnapshot',
      [],
      (text) => readSnapshot(text, log),
      {
        timeout: 'Fold display snapshot bridge timed out',
        failure: 'Fold display snapshot bridge call failed',
      },
    );
  }

  listHarmonyWindowIds(): Promise<string[] | null> {
    return this.#query('AppWindow.ListWindowIds', [], toTexts, {
      failure: 'List harmony window ids failed',
    });
  }

  getHarmonyLastCreatedWindowId(): Promise<string | null> {
    return this.#query('AppWindow.GetLastCreatedWindowId', [], toText, {
      failure: 'Get last created harmony window id failed',
    });
  }

  getHarmonyActiveWindowId(): Promise<string | null> {
    return this.#query('AppWindow.GetActiveWindowId', [], toText, {
      failure: 'Get active harmony window id failed',
    });
  }

  getHarmonyWindowDisplayId(windowId: string): Promise<number | null> {
    return this.#query('AppWindow.GetWindowDisplayId', [windowId], toDisplayId, {
      failure: 'Get window display id failed',
    });
  }

  /** Returns the id of a window that is not among the known ones, once there is one. */
  async waitForNewHarmonyWindowId(
    known?: readonly string[],
    limitMs = 2000,
  ): Promise<string | null> {
    const { isHarmony, now = Date.now } = this.#deps;
    if (!isHarmony) return null;
    const end = now() + limitMs;
    while (now() < end) {
      const ids = (await this.listHarmonyWindowIds()) ?? [];
      const id = ids.findLast((candidate) => !known?.includes(candidate));
      if (id !== undefined) return id;
      await this.#wait(newWindowPollMs);
    }
    return null;
  }

  moveHarmonyWindowToDisplay(
    windowId: string,
    displayId: number,
    bounds: Bounds,
  ): Promise<BridgeResult> {
    const request = JSON.stringify({ id: windowId, displayId, bounds });
    return this.#act('AppWindow.MoveWindowToDisplay', [request], 'move-window');
  }

  setHarmonyNavigationBarEnabled(windowId: string, enabled: boolean): Promise<BridgeResult> {
    const args = [windowId, enabled];
    return this.#act('AppWindow.SetNavigationBarEnabled', args, 'set-navigation-bar');
  }

  /** Shows or hides a window's title bar and the dock that appears when the pointer touches the edge. */
  setHarmonyTitleAndDockHoverShown(windowId: string, isShown: boolean): Promise<BridgeResult> {
    const args = [windowId, isShown];
    return this.#act('AppWindow.SetTitleAndDockHoverShown', args, 'set-title-and-dock-hover');
  }

  /** Returns the display that the window is on, which is the expected one unless the move did not take effect. */
  async waitForExpectedWindowDisplayId(
    windowId: string,
    expectedDisplayId: number,
  ): Promise<number | null> {
    let seen: number | null = null;
    for (let attempt = 1; attempt <= MOVE_DISPLAY_VERIFY_ATTEMPTS; attempt += 1) {
      seen = await this.getHarmonyWindowDisplayId(windowId);
      if (seen === expectedDisplayId) break;
      if (attempt < MOVE_DISPLAY_VERIFY_ATTEMPTS) await this.#wait(MOVE_DISPLAY_VERIFY_INTERVAL_MS);
    }
    return seen;
  }

  /** Moves a window and repeats that until the window is on the display. */
  async moveHarmonyWindowToDisplayVerified(
    windowId: string,
    displayId: number,
    bounds: Bounds,
  ): Promise<BridgeResult> {
    let error = '';
    for (let attempt = 1; attempt <= MOVE_DISPLAY_RETRY_ATTEMPTS; attempt += 1) {
      if (attempt > 1) await this.#wait(MOVE_DISPLAY_VERIFY_INTERVAL_MS);
      const moved = await this.moveHarmonyWindowToDisplay(windowId, displayId, bounds);
      if (!moved.ok) return moved;
      const seen = await this.waitForExpectedWindowDisplayId(windowId, displayId);
      if (seen === displayId) return { ok: true };
      error = seen === null ? 'display-verification-timeout' : `display-mismatch:${seen}`;
    }
    return { ok: false, error };
  }

  async #query<Answer>(
    name: string,
    args: readonly unknown[],
    toAnswer: (value: unknown) => Answer | null,
    warnings: { timeout?: string; failure: string },
  ): Promise<Answer | null> {
    const { isHarmony, callBridge, log } = this.#deps;
    if (!isHarmony) return null;
    return callWithAnswer<Answer | null>({
      callBridge,
      name,
      args,
      timeoutMs: CALLBACK_TIMEOUT_MS,
      toAnswer,
      onTimeout() {
        if (warnings.timeout) log.warn(warnings.timeout);
        return null;
      },
      onFailure(error) {
        log.warn(warnings.failure, { error: errorMessage(error) });
        return null;
      },
    });
  }

  async #act(name: string, args: readonly unknown[], action: string): Promise<BridgeResult> {
    const { isHarmony, callBridge } = this.#deps;
    if (!isHarmony) return { ok: false, error: 'not-harmony' };
    const failed = (error: string): BridgeResult => ({ ok: false, error });
    return callWithAnswer<BridgeResult>({
      callBridge,
      name,
      args,
      timeoutMs: CALLBACK_TIMEOUT_MS,
      toAnswer: (isDone, error) =>
        isDone === true ? { ok: true } : failed(toText(error) ?? `${action}-failed`),
      onTimeout: () => failed(`${action}-timeout`),
      onFailure: (error) => failed(errorMessage(error)),
    });
  }
}

function readSnapshot(text: unknown, log: Pick<CategoryLogger, 'warn'>): FoldSnapshot | null {
  if (typeof text !== 'string' || text === '') {
    log.warn('Fold display snapshot bridge returned no data');
    return null;
  }
  const value = parseJson(text);
  if (value === undefined) {
    log.warn('Fold display snapshot bridge returned invalid JSON');
    return null;
  }
  const { data = null, error } = foldSnapshotSchema.safeParse(value);
  if (error) log.warn('Fold display snapshot schema validation failed', { error: error.message });
  return data;
}

function toText(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}

function toTexts(value: unknown): string[] | null {
  const list = typeof value === 'string' ? parseJson(value) : undefined;
  const isList = Array.isArray(list) && list.every((item) => typeof item === 'string');
  return isList ? (list as string[]) : null;
}

function toDisplayId(value: unknown): number | null {
  return Number.isInteger(value) && (value as number) >= 0 ? (value as number) : null;
}
