import { isDeepStrictEqual } from 'node:util';
import { loadSecurityGuardNative } from '#main/auth/device-token/client-security-context.ts';
import { ZuvoService } from '#main/auth/device-token/zuvo-service.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import {
  type ActivityDeps,
  activityDeps,
  type ActivityIdentity,
  captureMivatroIdentity,
  trustedMivatroEntry,
} from './activity-identity.ts';

const refreshTimeoutMs = 10_000;

/** The place in the window where the page of an activity is shown. */
export interface ActivityFrame {
  /** The document that it shows now. Each one has an id of its own. */
  document: { id: string; address: string } | undefined;
}

/** The time from the opening of an activity's page until another document takes its place. */
export interface MivatroSession {
  identity: ActivityIdentity;
  document: string;
  /** Whether the page belongs to the referral programme, which must know the device. */
  referralShare: boolean;
}

interface ActivityToken {
  token: string;
  nativeZuvo?: string;
}

/** Returns the id of the document that the frame shows, or undefined for one that may not act for the user. */
export function identifyMivatroFrame({ document }: ActivityFrame): string | undefined {
  return document && trustedMivatroEntry(document.address) ? document.id : undefined;
}

/** Returns the token by which the product's services recognise this device, if it has one. */
export function readReferralNativeZuvo(): string | undefined {
  const service = new ZuvoService({
    module: loadSecurityGuardNative(),
    track: (event) => trackingService.track(event),
    log: createCategoryLogger('DeviceToken'),
  });
  return service.getToken() ?? undefined;
}

/** Returns the access token with which the page of an activity acts for the user. */
export async function getMivatroToken(
  frame: ActivityFrame,
  session: MivatroSession,
  deps: ActivityDeps = activityDeps,
  readDeviceToken = readReferralNativeZuvo,
): Promise<ActivityToken> {
  const { manager, identity, assertCurrent } = captureMivatroIdentity(deps);
  const assertSession = (): void => {
    assertCurrent();
    const isSame =
      isDeepStrictEqual(identity, session.identity) &&
      identifyMivatroFrame(frame) === session.document;
    if (isSame) return;
    throw new CodedError('ACTIVITY_SESSION_CHANGED', { message: 'Mivatro session changed' });
  };
  assertSession();
  const token = await withDeadline(
    refreshTimeoutMs,
    (signal) => manager.ensureFreshAccessToken({ signal }),
    { what: 'Refreshing the token of an activity' },
  );
  assertSession();
  if (!token) {
    const message = 'Activity identity unavailable';
    throw new CodedError('ACTIVITY_IDENTITY_UNAVAILABLE', { message });
  }
  const nativeZuvo = session.referralShare ? readDeviceToken() : undefined;
  return nativeZuvo ? { token, nativeZuvo } : { token };
}
