import {
  getCentralUpgradeBaseUrl,
  getUpgradeQueryUrl,
} from '#main/lib/config/endpoints/service-urls.ts';
import { createApiConfigFor, noReadRetry } from '#main/lib/config/product-api/api-config.ts';
import { sendApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { createExtensionPoint } from '#shared/profile/extension-point.ts';
import type { ProfileState } from '#shared/profile/profile-state.ts';
import { normalizeHttpsOrigin } from '#shared/profile/urls.ts';
import { BIZ_UPDATE_PATH, NO_UPDATE_SOURCE } from '#shared/updates/update-query.ts';
import type { InstallationInfo } from '../install-info.ts';
import type { DeviceFacts } from './device-facts.ts';
import {
  interpretBizUpdateResponse,
  interpretUpgradeResponse,
  normalizeUpdateCheckFailure,
  summarizeBizUpdateResponseForLog,
  type UpdateDecision,
  type UpdatePlan,
  validateCommonFields,
} from './update-decision.ts';
import {
  BIZ_SCHEMA_VERSION,
  type BizRequestBinding,
  buildCentralRequestBody,
  buildRequestBody,
  captureRequestBinding,
  isBizRequestBindingCurrent,
  requestWithAuthRecovery,
  type UpdateAuthManager,
} from './update-request.ts';

interface Deps {
  profile: AppProfileFacade;
  getAuthManager: () => UpdateAuthManager;
  installation: Pick<InstallationInfo, 'getInstallType' | 'readDistributionChannels'>;
  facts: Pick<
    DeviceFacts,
    'getWindowsHardwareInfo' | 'getWindowsComputerDistributorProfileId' | 'readLinuxDistroId'
  >;
  getCurrentVersion: () => string;
  getDeviceId: () => string;
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
  platform?: string;
  arch?: string;
}

interface CheckRequest {
  url: URL;
  body: object;
  /** True if an offer without the release line counts as invalid. */
  requireReleaseLineEcho: boolean;
}

interface CheckContext {
  deps: Deps;
  binding: BizRequestBinding;
  facts: Parameters<typeof buildCentralRequestBody>[0];
}

interface InterpretedAnswer {
  decision: UpdateDecision;
  plan: UpdatePlan;
}

interface UpdateDecisionSource {
  /** Returns undefined if the profile names no usable address. */
  createRequest: (context: CheckContext) => Promise<CheckRequest | undefined>;
  interpret: (answer: Record<string, unknown>, currentVersion: string) => InterpretedAnswer;
  summarize: (answer: Record<string, unknown>) => unknown;
}

export type UpdateCheckResult =
  | ({ kind: 'decision'; sourceId: string } & InterpretedAnswer)
  /** `code` is one of `normalizeUpdateCheckFailure` or `validateCommonFields`, or `NO_UPDATE_SOURCE`. */
  | { kind: 'unavailable' | 'rejected'; sourceId: string; code: string; message: string };

interface AutoCheckPolicy {
  peakDelayStartHour?: number;
  peakDelayEndHour?: number;
  peakDelayStepSecs?: number;
}

/** The service of the product's public releases. */
const clientUpgradeSource: UpdateDecisionSource = {
  async createRequest({ deps, binding, facts }) {
    const { platform = process.platform } = deps;
    const body = buildCentralRequestBody(facts);
    const isWindows = platform === 'win32';
    const distribution = platform === 'linux' ? await deps.facts.readLinuxDistroId() : undefined;
    const hardware = isWindows ? await deps.facts.getWindowsHardwareInfo() : {};
    const distributorProfileId = isWindows
      ? await deps.facts.getWindowsComputerDistributorProfileId()
      : undefined;
    return {
      url: new URL(getUpgradeQueryUrl()),
      requireReleaseLineEcho: false,
      body: {
        ...body,
        arch: distribution ? `${body.arch}_${distribution}` : body.arch,
        releaseLine: binding.releaseLine,
        installType: await deps.installation.getInstallType(),
        hardwareInfo: { ...body.hardwareInfo, ...hardware },
        ext: { ...body.ext, computerDistributorProfileId: distributorProfileId },
      },
    };
  },
  interpret(answer) {
    const decision = interpretUpgradeResponse(answer);
    const { planId, silenceDays, planRevision, releaseLine } = decision.upgradeInfo ?? {};
    return { decision, plan: { planId, silenceDays, planRevision, releaseLine } };
  },
  summarize: ({ upgradeAction, resultCode, resultMessage, nextReqInterval }) => ({
    upgradeAction,
    resultCode,
    resultMessage,
    nextReqInterval,
  }),
};

/** The premium edition's services: the central one, or those of an organisation's own deployment. */
const premiumBizSource: UpdateDecisionSource = {
  async createRequest({ deps, binding, facts }) {
    const { deployment, updateEndpointPolicy, packagedUpdateOrigin } = deps.profile;
    const hasOwnOrigin = updateEndpointPolicy !== 'productDefault';
    if (!hasOwnOrigin && deployment === 'saas') {
      const url = new URL(BIZ_UPDATE_PATH, getCentralUpgradeBaseUrl());
      return { url, requireReleaseLineEcho: false, body: buildCentralRequestBody(facts) };
    }
    const origin = hasOwnOrigin ? normalizeHttpsOrigin(packagedUpdateOrigin) : binding.apiOrigin;
    if (!origin) return undefined;
    const installType = await deps.installation.getInstallType();
    const body = buildRequestBody(
      {
        ...facts,
        releaseLine: binding.releaseLine,
        installType,
        isDedicated: deployment === 'dedicated',
      },
      BIZ_SCHEMA_VERSION,
    );
    return { url: new URL(BIZ_UPDATE_PATH, origin), requireReleaseLineEcho: true, body };
  },
  interpret(answer, currentVersion) {
    const update = isRecord(answer.update) ? answer.update : {};
    return {
      decision: interpretBizUpdateResponse(answer, currentVersion),
      plan: {
        planId: update.plan_id,
        silenceDays: update.silence_days,
        planRevision: update.plan_revision,
        releaseLine: update.release_line,
      },
    };
  },
  summarize: summarizeBizUpdateResponseForLog,
};

/** Lets the packaged profile choose who decides about updates. */
export function createUpdateDecisionSourceExtension(profile: ProfileState) {
  return createExtensionPoint<UpdateDecisionSource>(
    {
      key: 'update.decisionSource',
      configPath: 'static.packaging.updateDecisionSourceId',
      strategies: { clientupgrade: clientUpgradeSource, premiumBiz: premiumBizSource },
      defaultId: 'clientupgrade',
      readConfigValue: ({ packaged }) => packaged?.static.packaging.updateDecisionSourceId,
    },
    profile,
  );
}

/** Asks the profile's decision source whether this installation should move to another version. */
export class UpdateChecks {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Never rejects. `appliedPlanRevision` is the last one that this installation has applied. */
  async check(appliedPlanRevision?: string): Promise<UpdateCheckResult> {
    const { profile, log, getAuthManager } = this.#deps;
    const sourceId = profile.updateDecisionSourceId;
    const fail = (kind: 'unavailable' | 'rejected', message: string): UpdateCheckResult => {
      const code = normalizeUpdateCheckFailure(kind, message);
      log.warn('[UpdateCheck] Check failed', { sourceId, kind, code, message });
      return { kind, sourceId, code, message };
    };
    const authManager = getAuthManager();
    const auth = captureRequestBinding(authManager);
    if (!auth) return fail('unavailable', 'missing_endpoint_or_session');
    const binding = { ...auth, profileId: profile.id, releaseLine: profile.updateReleaseLine };
    const source = createUpdateDecisionSourceExtension(profile).resolve();
    const request = await source.createRequest({
      deps: this.#deps,
      binding,
      facts: this.#collectFacts(binding, appliedPlanRevision),
    });
    if (!request) return fail('unavailable', 'missing_endpoint_or_session');

    const result = await requestWithAuthRecovery(
      {
        send: (token) => this.#send(request, token),
        isBindingCurrent: () => isBizRequestBindingCurrent(authManager, binding, profile),
      },
      authManager,
      binding,
    );
    if (result.kind !== 'answer') return fail(result.kind, result.message);
    log.info('[UpdateCheck] Answer received', {
      sourceId,
      answer: source.summarize(result.answer),
    });
    const interpreted = source.interpret(result.answer, this.#deps.getCurrentVersion());
    const { decision, plan } = interpreted;
    if (decision.resultCode === NO_UPDATE_SOURCE) {
      const message = 'The deployment names no source of releases';
      return { kind: 'unavailable', sourceId, code: NO_UPDATE_SOURCE, message };
    }
    const code = validateCommonFields(decision, plan, {
      requireReleaseLineEcho: request.requireReleaseLineEcho,
      localReleaseLine: binding.releaseLine,
    });
    if (code === null) return { kind: 'decision', sourceId, ...interpreted };
    log.warn('[UpdateCheck] Invalid answer', { sourceId, code });
    return { kind: 'rejected', sourceId, code, message: 'The answer is invalid' };
  }

  #collectFacts({ auth }: BizRequestBinding, appliedPlanRevision: string | undefined) {
    const { profile, installation, getCurrentVersion, getDeviceId } = this.#deps;
    const { platform = process.platform, arch = process.arch } = this.#deps;
    return {
      currentVersion: getCurrentVersion(),
      platform,
      arch,
      appliedPlanRevision,
      appName: profile.identity.productNameBase,
      channel: installation.readDistributionChannels().effective,
      deviceId: getDeviceId(),
      orgId: auth.orgId,
      userId: auth.accountId,
    };
  }

  #send({ url, body }: CheckRequest, token: string) {
    const config = { ...createApiConfigFor(new URL('.', url).href), readRetry: noReadRetry };
    return sendApiRequest(
      {
        method: 'POST',
        path: url.pathname.split('/').at(-1) ?? '',
        query: Object.fromEntries(url.searchParams),
        json: body,
        headers: { Authorization: `Bearer ${token}` },
      },
      config,
      this.#deps.fetch,
    );
  }
}

/**
 * Returns by how many seconds to delay an automatic check, so that not every device asks in the same minute of the
 * peak hours. `randomBelow` returns a whole number below its argument.
 */
export function computePeakDelaySecs(
  { peakDelayStartHour: start, peakDelayEndHour: end, peakDelayStepSecs: step }: AutoCheckPolicy,
  now: Date,
  randomBelow: (limit: number) => number,
): number {
  if (start === undefined || end === undefined || step === undefined || step <= 0) return 0;
  const hour = now.getHours();
  if (hour < start || hour >= end) return 0;
  const remaining = end * 3600 - (hour * 3600 + now.getMinutes() * 60 + now.getSeconds());
  const slots = Math.floor(remaining / step);
  return slots > 0 ? Math.min(randomBelow(slots), slots - 1) * step : 0;
}
