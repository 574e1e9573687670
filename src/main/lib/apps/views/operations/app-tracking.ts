import { createHmac, randomBytes } from 'node:crypto';
import * as z from 'zod';
import { isSameSecret } from '#platform/system/same-secret.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { defineViewOperation, type ViewCaller, type ViewOperation } from './view-operations.ts';

const log = createCategoryLogger('AppTracking');

export const trackViewOperation = 'internal.analytics.track';

type DropReason = 'IDENTITY_CHANGED' | 'INVALID_INPUT' | 'DISPATCH_FAILED';

const name = z.string().regex(/^[A-Za-z][\w.-]{0,127}$/);
const propertyValue = z.union([z.string().max(1024), z.number(), z.boolean(), z.null()]);

const eventSchema = z.strictObject({
  module: name,
  event: name,
  eventId: z.string().max(128).optional(),
  properties: z
    .record(name, propertyValue)
    .refine((properties) => Object.keys(properties).length <= 64)
    .optional(),
  occurredAt: z.int().positive(),
});

/** What the tracking service takes. `canDeliver` is asked again before the event leaves. */
export type SendTrackingEvent = (
  event: Readonly<Record<string, unknown>>,
  canDeliver: () => boolean,
) => Promise<unknown>;

interface Deps {
  /** Returns a text that changes with the signed-in identity, or undefined if there is none. */
  readonly readIdentity: () => string | undefined;
  readonly send: SendTrackingEvent;
}

/**
 * Passes on the usage events of the maker's own applications. Each carries a proof of the identity under which it
 * arose, so that none is ever counted for somebody who has signed in since.
 */
export class AppTracking {
  readonly #deps: Deps;
  readonly #secret = randomBytes(32);
  readonly #drops = new Map<DropReason, number>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns how many events were not passed on, by reason. */
  get drops(): ReadonlyMap<DropReason, number> {
    return this.#drops;
  }

  /** Returns the proof for an application and the current identity, if somebody is signed in. */
  createProof({ appId, installationId }: AppScope): string | undefined {
    const identity = this.#deps.readIdentity();
    if (identity === undefined) return undefined;
    const text = JSON.stringify([identity, appId, installationId]);
    return createHmac('sha256', this.#secret).update(text).digest('hex');
  }

  #isCurrent(proof: unknown, scope: AppScope): boolean {
    const expected = this.createProof(scope);
    return typeof proof === 'string' && expected !== undefined && isSameSecret(expected, proof);
  }

  /** Takes an event of a view. Returns a fresh proof, with which the view repeats it, if its own is outdated. */
  async trackViewEvent(
    caller: ViewCaller,
    { trackingIdentityProof, ...input }: Readonly<Record<string, unknown>>,
  ): Promise<{ trackingIdentityProof: string } | undefined> {
    const { scope, trustLevel, uiCapabilities, appVersion } = caller;
    if (trustLevel === 'public' || !uiCapabilities.includes(trackViewOperation)) {
      const message = 'Tracking View capability is unavailable';
      throw new AgentCapabilityError('PERMISSION_DENIED', message);
    }
    if (!this.#isCurrent(trackingIdentityProof, scope)) {
      this.#drop('IDENTITY_CHANGED', scope);
      const proof = this.createProof(scope);
      return proof === undefined ? undefined : { trackingIdentityProof: proof };
    }
    await this.dispatchAppTrackingEvent(input, {
      scope,
      appVersion,
      environment: 'ui',
      assertCurrent: caller.assertCurrent,
      proof: trackingIdentityProof,
    });
    return undefined;
  }

  /** Sends one event. Never throws; what cannot be sent is counted. */
  async dispatchAppTrackingEvent(
    input: unknown,
    {
      scope,
      appVersion,
      environment,
      assertCurrent,
      proof,
    }: {
      readonly scope: AppScope;
      readonly appVersion: string;
      readonly environment: 'main' | 'service' | 'ui';
      readonly assertCurrent: () => void;
      readonly proof: unknown;
    },
  ): Promise<void> {
    try {
      assertCurrent();
      if (!this.#isCurrent(proof, scope)) return this.#drop('IDENTITY_CHANGED', scope);
      const { data } = eventSchema.safeParse(input);
      if (!data) return this.#drop('INVALID_INPUT', scope);
      assertCurrent();
      const { module, event, eventId, properties, occurredAt } = data;
      const record = {
        ...properties,
        module,
        event_type: event,
        ...(eventId !== undefined && { event_id: eventId }),
        occurred_at: occurredAt,
        app_id: scope.appId,
        nkapp_version: appVersion,
        nkapp_environment: environment,
      };
      await this.#deps.send(record, () => this.#isCurrent(proof, scope));
    } catch {
      this.#drop('DISPATCH_FAILED', scope);
    }
  }

  #drop(reason: DropReason, { appId }: AppScope): void {
    const count = (this.#drops.get(reason) ?? 0) + 1;
    this.#drops.set(reason, count);
    log.debug('Dropped a tracking event of an application', { appId, reason, count });
  }
}

/** Returns the operation with which views report what users do. */
export function createTrackingOperation(tracking: AppTracking): ViewOperation {
  return defineViewOperation(
    trackViewOperation,
    z.record(z.string(), z.unknown()),
    (caller, input) => tracking.trackViewEvent(caller, input),
    'first-party',
  );
}
