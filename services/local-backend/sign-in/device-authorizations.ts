import { randomUUID } from 'node:crypto';
import { premiumOrigins } from '#shared/profile/origins.ts';
import { type Reply, type Call, formOf, json, languageOf, type Route } from '../core/call.ts';
import type { Accounts } from './accounts.ts';
import { ExpiringMap } from './expiring-map.ts';
import type { Identity } from './identities.ts';
import { brokenLinkPage, returnToApplicationPage, signInPage } from './sign-in-page.ts';

/** The user's choice, or the error that polling returns. */
type Outcome = Identity | 'authorization_pending' | 'access_denied';

const lifetimeSeconds = 10 * 60;
const pollIntervalSeconds = 0.5;
const origins = Object.values(premiumOrigins);
const pagePath = '/oauth2/device';

/** The device authorisation grant (RFC 8628) of the premium edition. */
export class DeviceAuthorizations {
  readonly #accounts: Accounts;
  readonly #byDeviceCode = new ExpiringMap<{ outcome: Outcome }>(lifetimeSeconds * 1000);
  readonly #byUserCode = new ExpiringMap<{ outcome: Outcome }>(lifetimeSeconds * 1000);

  constructor(accounts: Accounts) {
    this.#accounts = accounts;
  }

  get routes(): Route[] {
    const page = { path: pagePath, origins, isPage: true };
    return [
      { method: 'POST', path: `${pagePath}/code`, origins, handle: (call) => this.#start(call) },
      { ...page, method: 'GET', handle: (call) => this.#showPage(call) },
      { ...page, method: 'POST', handle: (call) => this.#decide(call) },
    ];
  }

  poll(deviceCode: string): Outcome | 'expired_token' {
    const outcome = this.#byDeviceCode.get(deviceCode)?.outcome ?? 'expired_token';
    if (outcome !== 'authorization_pending') this.#byDeviceCode.take(deviceCode);
    return outcome;
  }

  #start({ url }: Call): Reply {
    const [deviceCode, userCode] = [randomUUID(), randomUUID()];
    const authorization = { outcome: 'authorization_pending' } as const;
    this.#byDeviceCode.set(deviceCode, authorization);
    this.#byUserCode.set(userCode, authorization);
    return json({
      device_code: deviceCode,
      user_code: userCode,
      verification_uri: url.origin + pagePath,
      verification_uri_complete: `${url.origin}${pagePath}?user_code=${userCode}`,
      expires_in: lifetimeSeconds,
      interval: pollIntervalSeconds,
    });
  }

  #showPage(call: Call): Reply {
    const language = languageOf(call);
    if (!this.#byUserCode.get(userCodeOf(call))) return brokenLinkPage(language);
    return signInPage({ language, identities: this.#accounts.offeredIdentities });
  }

  #decide(call: Call): Reply {
    const authorization = this.#byUserCode.take(userCodeOf(call));
    if (!authorization) return brokenLinkPage(languageOf(call));
    const identity = this.#accounts.findOffered(formOf(call).get('identity'));
    authorization.outcome = identity ?? 'access_denied';
    return returnToApplicationPage(languageOf(call));
  }
}

function userCodeOf({ url }: Call): string {
  return url.searchParams.get('user_code') ?? '';
}
