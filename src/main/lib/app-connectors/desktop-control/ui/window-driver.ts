import { randomUUID } from 'node:crypto';
import type { Bounds, PageInput, ShellWindow } from '#platform/shell/api.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { DesktopControlError } from '../desktop-control-error.ts';
import { createInspectionScript, inspectionWorld } from './inspect-page.ts';
import {
  type PageRequest,
  type PageResult,
  type PageResultOf,
  pageResultSchema,
} from './page-protocol.ts';

interface Deps {
  getWindows: () => readonly ShellWindow[];
  /** Returns whether the window shows one of the application's own pages. */
  isTrusted: (window: ShellWindow) => boolean;
}

interface Target {
  id: string;
  /** Grows with each document, so that what was seen in an earlier one cannot be acted on. */
  epoch: number;
  window: ShellWindow;
  release: Dispose;
}

interface ObservedDocument {
  target: Target;
  epoch: number;
  signature: string;
}

/** Throws if the caller may no longer control the application. */
type Check = () => void;

const pageTimeoutMs = 10_000;

/** Looks at the application's windows and acts on them. Each step checks that the window still shows the same document. */
export class WindowUiControlDriver {
  readonly #deps: Deps;
  readonly #targets = new Map<string, Target>();
  readonly #observed = new Map<string, ObservedDocument>();
  #isDisposed = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const target of this.#targets.values()) target.release();
    this.#targets.clear();
    this.#observed.clear();
  }

  /** Describes the windows that can be controlled. */
  async surfaces() {
    return Promise.all(this.#updateTargets().map(describe));
  }

  /** Lists what can be operated in a window. At most `referenceCount` elements are returned. */
  async observe(surfaceId: string, referenceCount: number, assertCurrent: Check) {
    assertCurrent();
    const target = this.#resolve(surfaceId);
    const { epoch } = target;
    const startedAt = new Date().toISOString();
    const observation = randomUUID();
    try {
      const refs = Array.from({ length: referenceCount }, () => randomUUID());
      const request = { kind: 'observe', observation, refs } as const;
      const result = await this.run(target, epoch, request, assertCurrent);
      if (result.kind !== 'observation') {
        const message = 'UI collector did not return an observation';
        throw new DesktopControlError('UI_OBSERVATION_FAILED', message);
      }
      const { signature, elements, viewport, truncated } = result;
      const zoom = await this.#readZoom(target, viewport.width);
      this.#observed.set(observation, { target, epoch, signature });
      return {
        driver_ref: observation,
        surface: await describe(target),
        elements,
        viewport: { ...viewport, zoom },
        truncated,
        unsupported_regions: result.unsupported_regions,
        capture_started_at: startedAt,
        capture_finished_at: new Date().toISOString(),
      };
    } catch (error) {
      await this.#releaseInPage(target, epoch, observation);
      throw error;
    }
  }

  /** Forgets an observation, also in its page. */
  async releaseObservation(observation: string): Promise<void> {
    const observed = this.#observed.get(observation);
    this.#observed.delete(observation);
    if (observed) await this.#releaseInPage(observed.target, observed.epoch, observation);
  }

  /** Asks the page about an element of an observation. */
  async runOnObserved(
    observation: string,
    request: PageRequest,
    check: Check,
  ): Promise<PageResult> {
    const { target, epoch } = this.#requireObserved(observation);
    return this.run(target, epoch, request, check);
  }

  /** Sends input to the window. `onDispatch` is called right before it could have an effect. */
  async sendInput(
    observation: string,
    input: PageInput,
    check: Check,
    onDispatch: () => void,
  ): Promise<void> {
    const { target, epoch } = this.#requireObserved(observation);
    this.assertCurrent(target, epoch, check);
    onDispatch();
    await target.window.page.sendInput(input);
  }

  /** Returns a picture of the window, or of a part of it. Throws if it could show a secret. */
  async screenshot(surfaceId: string, crop: Bounds | undefined, check: Check) {
    check();
    const target = this.#resolve(surfaceId);
    const { epoch } = target;
    const read = () => this.run(target, epoch, { kind: 'metadata' }, check);
    const startedAt = new Date().toISOString();
    const before = this.assertScreenshotSafe(await read());
    const bytes = await target.window.page.capture(crop);
    // A secret may have appeared while the picture was taken.
    const after = this.assertScreenshotSafe(await read());
    const isSame = JSON.stringify(before) === JSON.stringify(after);
    return {
      bytes,
      cssWidth: crop?.width ?? after.viewport.width,
      cssHeight: crop?.height ?? after.viewport.height,
      consistency: isSame ? ('stable' as const) : ('changed' as const),
      crop,
      captureStartedAt: startedAt,
      captureFinishedAt: new Date().toISOString(),
    };
  }

  async stopMedia(surfaceId: string, check: Check): Promise<void> {
    const target = this.#resolve(surfaceId);
    await this.run(target, target.epoch, { kind: 'media_stop' }, check);
  }

  assertScreenshotSafe(metadata: PageResult): PageResultOf<'metadata'> {
    if (metadata.kind !== 'metadata') {
      throw new DesktopControlError('UI_STALE_ELEMENT', 'Observation document is unavailable');
    }
    if (metadata.sensitive) {
      const message = 'Screenshot contains a sensitive field';
      throw new DesktopControlError('UI_SENSITIVE_SCREENSHOT', message);
    }
    if (metadata.uninspected_frames > 0) {
      const message = 'An embedded frame or shadow root is not inspected for sensitive fields';
      throw new DesktopControlError('UI_UNINSPECTED_SCREENSHOT', message);
    }
    return metadata;
  }

  /** Throws unless the target still shows the document of that epoch, by default in a visible window. */
  assertCurrent(
    target: Target,
    epoch: number,
    check: Check,
    { requireVisible = true }: { requireVisible?: boolean } = {},
  ): void {
    check();
    const { window } = target;
    const isCurrent =
      !this.#isDisposed &&
      !window.isClosed &&
      target.epoch === epoch &&
      this.#updateTargets().includes(target);
    if (!isCurrent)
      throw new DesktopControlError('UI_STALE_TARGET', 'Application document changed');
    if (requireVisible && !window.isVisible) {
      throw new DesktopControlError('UI_SURFACE_NOT_VISIBLE', 'Target window is not visible');
    }
  }

  /** Runs a request in the page, apart from the page's own scripts. `deadline` is in epoch milliseconds. */
  async run(
    target: Target,
    epoch: number,
    request: PageRequest,
    check: Check,
    deadline = Date.now() + pageTimeoutMs,
  ): Promise<PageResult> {
    const requireVisible = request.kind !== 'release' && request.kind !== 'media_stop';
    this.assertCurrent(target, epoch, check, { requireVisible });
    const { page } = target.window;
    const script = createInspectionScript(request);
    const value = await withDeadline(Math.max(0, deadline - Date.now()), () =>
      page.evaluateIsolated(inspectionWorld, script),
    );
    this.assertCurrent(target, epoch, check, { requireVisible });
    const result = pageResultSchema.parse(value);
    if (result.kind !== 'error') return result;
    throw new DesktopControlError(result.code, 'Target element is no longer safely actionable');
  }

  #requireObserved(observation: string): ObservedDocument {
    const observed = this.#observed.get(observation);
    if (observed) return observed;
    throw new DesktopControlError('UI_STALE_ELEMENT', 'Observe the window again');
  }

  #resolve(surfaceId: string): Target {
    const target = this.#updateTargets().find(({ id }) => id === surfaceId);
    if (target) return target;
    throw new DesktopControlError('UI_STALE_TARGET', 'Application document changed');
  }

  /** Returns the target of each window that can be controlled now. */
  #updateTargets(): Target[] {
    if (this.#isDisposed) return [];
    const { getWindows, isTrusted } = this.#deps;
    const windows = getWindows().filter((window) => !window.isClosed && isTrusted(window));
    for (const target of this.#targets.values()) {
      if (windows.includes(target.window)) continue;
      target.release();
      this.#targets.delete(target.id);
    }
    const known = Array.from(this.#targets.values(), ({ window }) => window);
    for (const window of windows) {
      if (!known.includes(window)) this.#addTarget(window);
    }
    return [...this.#targets.values()];
  }

  #addTarget(window: ShellWindow): void {
    const target: Target = { id: randomUUID(), epoch: 0, window, release: () => {} };
    const raise = (): void => {
      target.epoch += 1;
    };
    const disposals = [window.page.onUnloaded(raise), window.page.onCrashed(raise)];
    target.release = () => disposeAll(disposals);
    this.#targets.set(target.id, target);
  }

  async #releaseInPage(target: Target, epoch: number, observation: string): Promise<void> {
    await this.run(target, epoch, { kind: 'release', observation }, () => {}).catch(() => {
      // The document has gone, and the observation with it.
    });
  }

  async #readZoom({ window }: Target, cssWidth: number): Promise<number> {
    const { width } = await window.getBounds();
    return cssWidth > 0 ? Math.round((width / cssWidth) * 100) / 100 : 1;
  }
}

async function describe({ id, window }: Target) {
  return {
    surface_id: id,
    kind: window.role,
    address: window.page.address,
    bounds: await window.getBounds(),
    visible: window.isVisible,
    focused: window.isFocused,
  };
}
