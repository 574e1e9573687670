import * as z from 'zod';
import { getDeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { parseJson } from '#shared/json.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { HttpdnsAccount } from './httpdns-client.ts';

export type CredentialProfile = 'legacy' | 'nuvikwork';

/** Whose account at the HTTP-DNS service is to be used, and who said so. */
export interface HttpdnsAccountPolicy {
  readonly requestedProfile: CredentialProfile;
  readonly source: 'profile' | 'mirt' | 'default';
  readonly revision: string;
  readonly decisionReason: string;
  readonly remoteStatus: string;
  readonly receivedAtMs?: number;
}

/** The policy and what came of it. */
export interface AppliedHttpdnsPolicy extends HttpdnsAccountPolicy {
  /** Undefined when there is no account to work with. */
  readonly effectiveProfile?: CredentialProfile;
  readonly errorCode?: string;
}

/** What the remote configuration says. It holds for the identity it was fetched for. */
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
  /** "accountId:secretKey", from the configuration of the deployment. */
  readCredentials: () => string | undefined;
}

interface PolicyTarget {
  configureHTTPDNS: (account: HttpdnsAccount, policy: AppliedHttpdnsPolicy) => void;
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
  #reapply = (): void => {};

  constructor(options: AccountPolicyOptions) {
    this.#options = options;
  }

  setRemoteDecision(remote: RemoteHttpdnsDecision | undefined): void {
    this.#remote = remote;
    this.#reapply();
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

  /** Keeps the runtime on the account of the policy, now and after each change. */
  applyHTTPDNSAccountPolicy(runtime: PolicyTarget): Dispose {
    this.#reapply = () => {
      const policy = this.getHttpdnsAccountPolicy();
      const account = this.#findAccount(policy.requestedProfile);
      if (account) {
        runtime.configureHTTPDNS(account, { ...policy, effectiveProfile: 'nuvikwork' });
        return;
      }
      const errorCode = 'credentials_unavailable';
      runtime.clearHTTPDNSCredentials({ ...policy, errorCode });
    };
    this.#reapply();
    return this.#options.onProfileChange(() => this.#reapply());
  }

  /** Only the product's own account is known; the "legacy" one belongs to a component that is not here. */
  #findAccount(profile: CredentialProfile): HttpdnsAccount | undefined {
    if (profile !== 'nuvikwork') return undefined;
    const [, accountId, secretKey] =
      credentialForm.exec(this.#options.readCredentials() ?? '') ?? [];
    return accountId && secretKey ? { accountId, secretKey } : undefined;
  }
}

/** The remote value, given as a record or as its JSON text; undefined when it is no good. */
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
  });
  return keeper;
}
