import { randomUUID } from 'node:crypto';
import type { Bounds } from '#platform/shell/api.ts';
import { errorCode } from '#shared/errors.ts';
import { DesktopControlError } from '../desktop-control-error.ts';
import { isSettled, type Operation, type OperationReceipt, transition } from './operations.ts';
import { pageErrorCodes } from './page-protocol.ts';
import { type CapturedImage, ScreenshotAssets } from './screenshot-assets.ts';
import { describeInput, performAction, type UiAction } from './ui-actions.ts';
import type { WindowUiControlDriver } from './window-driver.ts';

interface Deps {
  driver: WindowUiControlDriver;
  /** Returns a value that changes with each sign-in, or undefined while nobody is signed in. */
  identity: () => string | undefined;
  now?: () => number;
}

interface ControlSession {
  id: string;
  /** The run of the control interface that the session belongs to. */
  instance: string;
  identity: string;
  expires: number;
}

const sessionMs = 30 * 60_000;
const observationMs = 5 * 60_000;
const assetMs = 5 * 60_000;
const operationMs = 10 * 60_000;
const maxElements = 300;

/** Lets one program at a time look at the application's windows and operate them. */
export class UiControlService {
  readonly #deps: Deps;
  readonly #now: () => number;
  readonly #assets = new ScreenshotAssets();
  readonly #observations = new Map<string, { expires: number }>();
  readonly #operations = new Map<string, Operation>();
  #session: ControlSession | undefined;
  #isDisposed = false;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#closeSession();
    this.#deps.driver.dispose();
  }

  /** Opens a session, which takes the place of the one before. */
  openSession(instance: string): { session_id: string; expires_at: string } {
    const identity = this.#deps.identity();
    if (this.#isDisposed || !identity) throw expired();
    this.#closeSession();
    const session = { id: randomUUID(), instance, identity, expires: this.#now() + sessionMs };
    this.#session = session;
    return { session_id: session.id, expires_at: new Date(session.expires).toISOString() };
  }

  /** Returns the current session. Throws if it has expired or the user has changed. */
  requireSession(sessionId: string, instance: string): ControlSession {
    const session = this.#session;
    if (session && session.expires <= this.#now()) this.#closeSession();
    const isCurrent =
      !this.#isDisposed &&
      session !== undefined &&
      session === this.#session &&
      session.id === sessionId &&
      session.instance === instance &&
      session.identity === this.#deps.identity();
    if (!isCurrent) throw expired();
    return session;
  }

  surfaces(sessionId: string, instance: string) {
    this.#enter(sessionId, instance);
    return this.#deps.driver.surfaces();
  }

  async observe(sessionId: string, instance: string, surfaceId: string) {
    const check = this.#enter(sessionId, instance);
    const observation = await this.#deps.driver.observe(surfaceId, maxElements, check);
    const expires = this.#now() + observationMs;
    this.#observations.set(observation.driver_ref, { expires });
    return observation;
  }

  async screenshot(
    sessionId: string,
    instance: string,
    request: { surfaceId: string; crop?: Bounds },
  ) {
    const check = this.#enter(sessionId, instance);
    const { surfaceId, crop } = request;
    const image = await this.#deps.driver.screenshot(surfaceId, crop, check);
    return this.storeImage(image, sessionId, this.#now() + assetMs);
  }

  storeImage(image: CapturedImage, sessionId: string, expires: number) {
    return this.#assets.storeImage(image, sessionId, expires);
  }

  readImage(sessionId: string, instance: string, assetId: string): Uint8Array {
    this.#enter(sessionId, instance);
    return this.#assets.read(assetId, sessionId);
  }

  stopMedia(sessionId: string, instance: string, surfaceId: string): Promise<void> {
    const check = this.#enter(sessionId, instance);
    return this.#deps.driver.stopMedia(surfaceId, check);
  }

  /** Carries out an action once. A repeated request gets the receipt of the first one. */
  async act(
    sessionId: string,
    instance: string,
    request: { observation: string; action: UiAction; operationId?: string },
  ): Promise<OperationReceipt> {
    const check = this.#enter(sessionId, instance);
    const { observation, action, operationId = randomUUID() } = request;
    const known = this.#operations.get(operationId);
    const fingerprint = JSON.stringify([this.#session?.identity, observation, action]);
    if (known?.fingerprint === fingerprint) return known.receipt;
    if (known) {
      const message = 'Operation ID is already in use for another action';
      throw new DesktopControlError('REQUEST_ID_CONFLICT', message);
    }
    const operation: Operation = {
      fingerprint,
      expires: this.#now() + operationMs,
      receipt: {
        operation_id: operationId,
        ...describeInput(action),
        business_verified: false,
        state: 'accepted',
        reason: null,
        retry_safe: false,
      },
    };
    this.#operations.set(operationId, operation);
    let hasStarted = false;
    const onDispatch = (): void => {
      hasStarted = true;
      transition(operation, 'dispatching');
    };
    try {
      const { driver } = this.#deps;
      await performAction(action, { driver, observation, check, onDispatch, operation });
      transition(operation, 'dispatched');
    } catch (error) {
      const code = errorCode(error);
      // The page has reported that it did nothing, or that it has kept the click from another element.
      const hasRefused = pageErrorCodes.some((known) => known === code);
      const hadNoEffect = !hasStarted || hasRefused;
      transition(operation, hadNoEffect ? 'not_dispatched' : 'unknown', code);
    }
    return operation.receipt;
  }

  readOperation(sessionId: string, instance: string, operationId: string): OperationReceipt {
    this.#enter(sessionId, instance);
    const operation = this.#operations.get(operationId);
    if (operation) return operation.receipt;
    throw new DesktopControlError('INVALID_INPUT', 'Unknown operation');
  }

  /** Drops what has expired. */
  prune(): void {
    const now = this.#now();
    if (this.#session && this.#session.expires <= now) this.#closeSession();
    for (const [id, { expires }] of this.#observations) {
      if (expires <= now) this.#dropObservation(id);
    }
    this.#assets.prune(now);
    for (const [id, operation] of this.#operations) {
      if (operation.expires <= now && isSettled(operation)) this.#operations.delete(id);
    }
  }

  /** Returns the check that each later step of the call repeats. */
  #enter(sessionId: string, instance: string): () => void {
    this.requireSession(sessionId, instance);
    this.prune();
    return () => void this.requireSession(sessionId, instance);
  }

  #closeSession(): void {
    this.#session = undefined;
    for (const id of this.#observations.keys()) this.#dropObservation(id);
    this.#assets.clear();
  }

  #dropObservation(id: string): void {
    this.#observations.delete(id);
    void this.#deps.driver.releaseObservation(id);
  }
}

function expired(): DesktopControlError {
  const message = 'UI controller expired or identity changed; read current state';
  return new DesktopControlError('UI_CONTROL_EXPIRED', message);
}
