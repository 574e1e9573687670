import * as z from 'zod';
import { getDeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { parseJson } from '#shared/json.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getAuthModule } from './auth-module.ts';
import type { HttpdnsAccount } from './httpdns-client.ts';

export type CredentialProfile = 'legacy' | 'nuvikwork';

/** Says which HTTP-DNS account to use and where that decision came from. */
export interface HttpdnsAccountPolicy {
  readonly requestedProfile: CredentialProfile;
  readonly source: 'profile' | 'mirt' | 'default';
  readonly revision: string;
  readonly decisionReason: string;
  readonly remoteStatus: string;
  readonly receivedAtMs?: number;
}

/** A policy together with the result of applying it. */
export interface AppliedHttpdnsPolicy extends HttpdnsAccountPolicy {
  /** Undefined when no credentials are available. */
  readonly effectiveProfile?: CredentialProfile;
  readonly errorCode?: string;
}

/** The remote configuration's decision, which is valid only for the identity that it was fetched for. */
export interface RemoteHttpdnsDecision {
  value: RemoteValue | undefined;
  decisionReason: string;
  status: string;
  receivedAtMs: number;
  isScopeCurrent: () => boolean;
}

interface RemoteValue {
  credentialProfile: CredentialProfile;
  revision: string;
}

interface AccountPolicyOptions {
  getProfileChoice: () => CredentialProfile | undefined;
  onProfileChange: (listener: () => void) => Dispose;
  /** Returns the deployment's account as "accountId:secretKey". */
  readCredentials: () => string | undefined;
  /** Returns the "legacy" account in the same form. It may throw. */
  readLegacyCredentials: () => string | undefined;
}

interface ResolvedCredentials extends Pick<AppliedHttpdnsPolicy, 'effectiveProfile' | 'errorCode'> {
  credentials?: HttpdnsAccount;
}

interface PolicyTarget {
  configureHTTPDNS: (accountId: string, secretKey: string, policy: AppliedHttpdnsPolicy) => void;
  clearHTTPDNSCredentials: (policy: AppliedHttpdnsPolicy) => void;
}

export const defaultHttpdnsPolicy: HttpdnsAccountPolicy = Object.freeze({
  requestedProfile: 'legacy',
  source: 'default',
  revision: 'default',
  decisionReason: 'default',
  remoteStatus: 'unconfirmed',
});

const credentialForm = /^(\d{1,20}):([A-Za-z0-9]{16,128})$/;

export class HttpdnsAccountPolicyKeeper {
  readonly #options: AccountPolicyOptions;
  #remote: RemoteHttpdnsDecision | undefined;
  readonly #remoteChanged = new Emitter<void>();

  constructor(options: AccountPolicyOptions) {
    this.#options = options;
  }

  setRemoteDecision(remote: RemoteHttpdnsDecision | undefined): void {
    this.#remote = remote;
    this.#remoteChanged.emit();
  }

  /** Calls `listener` whenever the profile or the remote decision changes the policy. */
  onHttpdnsAccountPolicyChange(listener: () => void): Dispose {
    let last = JSON.stringify(this.getHttpdnsAccountPolicy());
    const compare = (): void => {
      const previous = last;
      last = JSON.stringify(this.getHttpdnsAccountPolicy());
      if (last !== previous) listener();
    };
    const stops = [this.#options.onProfileChange(compare), this.#remoteChanged.on(compare)];
    return () => disposeAll(stops);
  }

  getHttpdnsAccountPolicy(): HttpdnsAccountPolicy {
    const remote = this.#remote;
    const isCurrent = remote?.isScopeCurrent() ?? false;
    const status = {
      remoteStatus: isCurrent && remote ? remote.status : 'unconfirmed',
      receivedAtMs: isCurrent ? remote?.receivedAtMs : undefined,
    };
    const chosen = this.#options.getProfileChoice();
    if (chosen) {
      const decisionReason = 'profile_override';
      return {
        requestedProfile: chosen,
        source: 'profile',
        revision: 'profile',
        decisionReason,
        ...status,
      };
    }
    if (!remote) return defaultHttpdnsPolicy;
    if (!isCurrent) return { ...defaultHttpdnsPolicy, decisionReason: 'identity_reset' };
    const { value, decisionReason } = remote;
    return {
      requestedProfile: value?.credentialProfile ?? 'legacy',
      source: value ? 'mirt' : 'default',
      revision: value?.revision ?? 'default',
      decisionReason,
      ...status,
    };
  }

  /** Installs the policy's account in the runtime, now and after each change. */
  applyHTTPDNSAccountPolicy(runtime: PolicyTarget): Dispose {
    const apply = (): void => {
      const policy = this.getHttpdnsAccountPolicy();
      const { credentials, ...outcome } = this.resolveHttpdnsCredentials(policy.requestedProfile);
      const applied = { ...policy, ...outcome };
      if (credentials)
        runtime.configureHTTPDNS(credentials.accountId, credentials.secretKey, applied);
      else runtime.clearHTTPDNSCredentials(applied);
    };
    apply();
    return this.onHttpdnsAccountPolicyChange(apply);
  }

  /** Returns the account of a profile. The product's own falls back to the "legacy" one. */
  resolveHttpdnsCredentials(profile: CredentialProfile): ResolvedCredentials {
    const { readCredentials, readLegacyCredentials } = this.#options;
    const own = profile === 'nuvikwork' ? parseAccount(readCredentials()) : undefined;
    if (own) return { credentials: own, effectiveProfile: 'nuvikwork' };
    const credentials = parseAccount(readSafely(readLegacyCredentials));
    if (!credentials) return { errorCode: 'credentials_unavailable' };
    const errorCode = profile === 'nuvikwork' ? 'nuvikwork_credentials_unavailable' : undefined;
    return { credentials, effectiveProfile: 'legacy', errorCode };
  }
}

function readSafely(read: () => string | undefined): string | undefined {
  try {
    return read();
  } catch {
    // The module has logged its failure, and counts as having no account.
    return undefined;
  }
}

function parseAccount(text = ''): HttpdnsAccount | undefined {
  const [, accountId, secretKey] = credentialForm.exec(text) ?? [];
  return accountId && secretKey ? { accountId, secretKey } : undefined;
}

/** Parses the remote value from an object or from JSON text. Returns undefined if it is invalid. */
export function parseRemoteValue(value: unknown): RemoteValue | undefined {
  const schema = z.object({
    credentialProfile: z.enum(['legacy', 'nuvikwork']),
    revision: z.string().regex(/^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/),
  });
  return schema.safeParse(typeof value === 'string' ? parseJson(value) : value).data;
}

let keeper: HttpdnsAccountPolicyKeeper | undefined;

export function getHttpdnsAccountPolicyKeeper(): HttpdnsAccountPolicyKeeper {
  keeper ??= new HttpdnsAccountPolicyKeeper({
    getProfileChoice: () => AppProfile.effective?.network?.policy?.httpdnsCredentialProfile,
    onProfileChange: AppProfile.onRuntimeChange,
    readCredentials: () => getDeviceEnvironment().read().NUVIKWORK_HTTPDNS_CREDENTIALS,
    readLegacyCredentials: () =>
      getDeviceEnvironment().read().NUVIKWORK_HTTPDNS_LEGACY_CREDENTIALS ??
      getAuthModule().readAccount(),
  });
  return keeper;
}
