import { isDeepStrictEqual } from 'node:util';
import {
  type AccessSwitches,
  accessSwitchesSchema,
  ENTERPRISE_INDUSTRY_ACCESS_MODULE_KEY,
} from '#shared/industry-editions/records.ts';
import type { RuntimeMode } from '#shared/profile/runtime-modes.ts';
import type { ModuleRegistration } from '../client-config/adapter-registry.ts';
import { readClientConfigModuleCacheValue } from '../client-config/module-cache.ts';
import { ENTERPRISE_INDUSTRY_ACCESS_SOURCE_ID } from '../client-config/module-keys.ts';

export interface PolicyScope {
  accountId: string;
  orgId?: string;
  /** Absent if the account has no source of an access policy. */
  sourceAuthorityKey?: string;
}

export interface PolicyAdoption {
  policy: AccessSwitches | undefined;
  /** True if the server refused the organisation's settings to this account. */
  rejected: boolean;
}

/** Decides which modes an organisation admits. The policy changes only when it is seeded or adopted. */
export class AppModePolicyService {
  #state: (PolicyAdoption & { scope: PolicyScope; epoch: number }) | undefined;

  get switches(): AccessSwitches {
    return this.#state?.policy ?? {};
  }

  get isRejected(): boolean {
    return this.#state?.rejected === true;
  }

  seedAdopted(scope: PolicyScope, policy: AccessSwitches | undefined, epoch: number): void {
    this.#state = { scope, policy, rejected: false, epoch };
  }

  /** Returns false and changes nothing if the result belongs to another identity. */
  adopt(scope: PolicyScope, result: PolicyAdoption, epoch: number): boolean {
    if (this.#state?.epoch !== epoch || !isDeepStrictEqual(scope, this.#state.scope)) return false;
    this.#state = { ...result, scope, epoch };
    return true;
  }

  /** A mode that an organisation can switch off stays closed until its policy is known. */
  isModeAllowed(mode: RuntimeMode): boolean {
    if (!mode.industryAccessField || !this.#state?.scope.sourceAuthorityKey) return true;
    return this.#state.policy !== undefined && !this.isModeSwitchedOff(mode);
  }

  isModeSwitchedOff({ industryAccessField }: RuntimeMode): boolean {
    return industryAccessField !== undefined && this.switches[industryAccessField] === false;
  }
}

export function parseOrganizationIndustryEditionPolicy(value: unknown): AccessSwitches | undefined {
  return accessSwitchesSchema.safeParse(value).data;
}

const lane = {
  sourceId: ENTERPRISE_INDUSTRY_ACCESS_SOURCE_ID,
  moduleKey: ENTERPRISE_INDUSTRY_ACCESS_MODULE_KEY,
};

/** Fetches and stores the access policy. Checkpoints decide when it takes effect. */
export const industryAccessModule: ModuleRegistration<AccessSwitches> = {
  ...lane,
  syncMode: 'pull-primary',
  refreshPolicy: { requestTimeoutMs: 5000, failureRetryDelaysMs: [2000, 10_000, 60_000] },
  cachePolicy: { persistence: 'module-table' },
  prepare(raw) {
    const value = parseOrganizationIndustryEditionPolicy(raw ?? {});
    return value ? { ok: true, value } : { ok: false, reason: 'the policy is not a record' };
  },
  onState() {},
};

/** Returns the policy that was last stored for the scope. */
export function peekPersistedIndustryEditionPolicy(
  { accountId, orgId, sourceAuthorityKey = '' }: PolicyScope,
  options?: { throwOnError?: boolean },
): AccessSwitches | undefined {
  const scope = { sourceId: lane.sourceId, accountId, ...(orgId && { orgId }), sourceAuthorityKey };
  const record = readClientConfigModuleCacheValue({ ...lane, scope }, options);
  return parseOrganizationIndustryEditionPolicy(record?.payload);
}
