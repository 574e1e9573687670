import { getAccountServices } from '#main/auth/account-services.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { withAccessToken } from '#main/auth/api/open-api.ts';
import { codeAndDataEnvelope, createServiceClient } from '#main/auth/api/service-client.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { delay } from '#shared/async/abort.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode, errorMessage, errorName } from '#shared/errors.ts';
import type {
  PromotionView,
  StartupScreenDecision,
  StartupScreenHandle,
} from '#shared/promotion/records.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { getDesktopPromotionPolicy, isPromotionActionEnabled } from './admission.ts';
import {
  announcePromotionChange,
  getDemoTasksLoader,
} from '#main/lib/demo-tasks/promotion-link.ts';
import { prefetchCases } from './prefetch-cases.ts';
import {
  bindingSessionOf,
  capturePromotionContext,
  capturePromotionOwner,
  getPromotionAccounts,
  type PromotionContext,
  type PromotionDeps,
  promotionDigest,
  PromotionPolicyPausedError,
  type PromotionRedirect,
  readDesktopPromotionIntegrationConfig,
} from './promotion-context.ts';
import { DesktopPromotionRepository, promotionRecordKey } from './promotion-repository.ts';
import { PromotionWorkflow } from './promotion-workflow.ts';

const identityAttempts = 4;
const identityRetryMs = 1000;
const knownReasons: ReadonlySet<string> = new Set([
  'Sorvel account binding status unavailable',
  'Promotion subscription status is unavailable',
]);

const inactiveCodes: ReadonlySet<unknown> = new Set([
  'PROMOTION_INACTIVE',
  'PACKAGE_DOWNLOAD_INACTIVE',
]);

const log = createCategoryLogger('DesktopPromotion');

type Unavailable = Pick<PromotionView, 'stage' | 'policyPaused'>;

/** Runs a campaign for the signed-in user. The operations of one user and campaign never overlap. */
export class DesktopPromotion {
  readonly #deps: PromotionDeps;
  readonly #runs = new KeyedMutex();
  #redirect: PromotionRedirect | undefined;

  constructor(deps: PromotionDeps) {
    this.#deps = deps;
  }

  /** Runs the task once the earlier operations have ended. A promotion that is off or interrupted is a result, no error. */
  async runCurrent<Result extends object>(
    expectedScope: LocalIdentityScope | undefined,
    task: (context: PromotionContext) => Result | Promise<Result>,
    deadline?: number,
    captureDeadline = deadline,
  ): Promise<Result | Unavailable> {
    if (this.#isDisabled) return { stage: 'disabled' };
    const deadlines = { deadline, captureDeadline };
    const context = await capturePromotionContext(this.#deps, expectedScope, deadlines);
    if (!context) return { stage: 'paused' };
    return this.#runs.run(context.digest, async () => {
      try {
        return await runInContext(context, task);
      } catch (error) {
        if (!(error instanceof PromotionPolicyPausedError)) throw error;
        return { stage: 'paused', policyPaused: true };
      }
    });
  }

  async inspectDesktopPromotion(
    expectedScope?: LocalIdentityScope,
    force = false,
    deadline?: number,
  ): Promise<PromotionView> {
    try {
      const view = await this.#takeStep(
        expectedScope,
        (workflow) => workflow.inspect(force),
        deadline,
      );
      const { stage, waitingFor, replay } = view;
      log.info('Desktop promotion inspect result', {
        stage,
        waitingFor,
        status: replay?.status,
        probeStatus: replay?.probeStatus,
      });
      return view;
    } catch (error) {
      const message = errorMessage(error);
      log.warn('Desktop promotion inspect failed', {
        errorName: errorName(error),
        reason: knownReasons.has(message) ? message : 'other',
      });
      throw error;
    }
  }

  /** Imports the chosen example as a finished task. */
  async chooseDesktopPromotion(
    { roleId, caseId }: { roleId: string; caseId: string },
    expectedScope?: LocalIdentityScope,
  ): Promise<PromotionView> {
    const view = await this.#takeStep(expectedScope, async (workflow, context) => {
      try {
        return await workflow.choose(roleId, caseId);
      } finally {
        context.replayPreparation.abort();
      }
    });
    if (view.stage === 'replay' && view.replay?.status === 'pending') {
      setImmediate(() => void this.#reconcileProbe(expectedScope));
    }
    return view;
  }

  claimDesktopPromotion(expectedScope?: LocalIdentityScope): Promise<PromotionView> {
    return this.#takeStep(expectedScope, (workflow) => workflow.claim());
  }

  /** Returns whether the user's personal identity should take part instead of the current one. */
  async prepareDesktopPromotionStartupScreen(
    expectedScope: LocalIdentityScope | undefined,
    deadline: number,
  ): Promise<{ shouldSwitch: boolean; screen?: StartupScreenHandle }> {
    const startedAt = performance.now();
    log.info('Desktop promotion startup precheck received');
    const result = await this.runCurrent(
      expectedScope,
      async (context) => {
        const queueWaitMs = Math.round(performance.now() - startedAt);
        log.info('Desktop promotion startup precheck admitted', { queueWaitMs });
        const { grant, claim, eligibility } = context.repository.read();
        const hasTakenPart = grant ?? claim ?? context.demoTasks.readReceipt(context.receiptKey);
        const isRefused =
          eligibility && !eligibility.value.eligible && !eligibility.value.personal_identity;
        if (Date.now() > deadline || !context.canPrepareStartup || hasTakenPart || isRefused) {
          return { shouldSwitch: false };
        }
        const prepareStartup = () => this.#prepareStartup(context);
        const { startupScreenId } = context.config;
        return startupScreenId && context.allowsNewParticipants
          ? context.startupScreen.prepare(startupScreenId, { prepareStartup })
          : { shouldSwitch: await prepareStartup() };
      },
      undefined,
      deadline,
    );
    const durationMs = Math.round(performance.now() - startedAt);
    log.info('Desktop promotion startup precheck finished', { durationMs });
    return 'shouldSwitch' in result ? result : { shouldSwitch: false };
  }

  /** Decides whether the window introduces the campaign when it opens. */
  async resolveDesktopPromotionStartupScreen(
    expectedScope: LocalIdentityScope | undefined,
    deadline: number,
    resumeOnboarding = false,
  ): Promise<StartupScreenDecision> {
    const { admission } = this.#deps.policy.resolveDesktopPromotionAdmission();
    const bundledRollout = admission.bundledRollout === true;
    if (!resumeOnboarding && this.hasLocalDesktopPromotionGrant()) {
      return { state: 'skip', bundledRollout };
    }
    if (admission.state === 'pending') return { state: 'wait-for-admission', bundledRollout };
    const isOpen =
      admission.state === 'admitted' || (admission.state === 'draining' && !bundledRollout);
    if (!isOpen) return { state: 'skip', bundledRollout };
    const screen = await this.#beginDesktopPromotionStartupScreen(
      expectedScope,
      bundledRollout || resumeOnboarding ? deadline : undefined,
      resumeOnboarding,
    );
    if (bundledRollout && !screen) return { state: 'skip', bundledRollout };
    return { state: 'continue', bundledRollout, ...(screen && { screen }) };
  }

  /** Records how the introduction ended. */
  async settleStartupScreen(
    token: string,
    outcome: 'complete' | 'dismissed',
    expectedScope?: LocalIdentityScope,
  ): Promise<boolean> {
    const result = await this.runCurrent(expectedScope, ({ startupScreen }) => ({
      isSettled: startupScreen.settle(token, outcome),
    }));
    return 'isSettled' in result && result.isSettled;
  }

  /** Returns whether this device knows that the user has their reward. Never throws. */
  hasLocalDesktopPromotionGrant(): boolean {
    try {
      const owner = capturePromotionOwner(this.#deps);
      if (!owner) return false;
      const { campaignId } = readDesktopPromotionIntegrationConfig(
        this.#deps.variables,
        this.#deps,
      );
      const key = promotionRecordKey(promotionDigest(owner, campaignId));
      const { grant } = new DesktopPromotionRepository(key, () => {}, owner).read();
      if (!grant?.value.granted) return false;
      log.info('[DesktopPromotion] Startup skipped for locally confirmed grant');
      return true;
    } catch (error) {
      const details = { errorName: errorName(error) };
      log.info('[DesktopPromotion] Local grant lookup unavailable', details);
      return false;
    }
  }

  /** Downloads the examples of a role while the user still chooses among them. */
  async prefetchDesktopPromotion(roleId: string): Promise<void> {
    if (this.#isDisabled) return;
    const context = await capturePromotionContext(this.#deps, undefined, {});
    if (!context || context.identity.target !== 'c') return;
    await prefetchCases(context, roleId);
  }

  /** Finds the personal identity of a member. `operationPermit` throws once the switch is no longer allowed. */
  async prepareDesktopPromotionPersonalIdentity(
    deadline?: number,
  ): Promise<{ userId: string; operationPermit: () => void }> {
    const { policy } = this.#deps;
    const accounts = this.#deps.accounts();
    if (this.#isDisabled) throw new PromotionPolicyPausedError('Promotion is disabled');
    const { config, policyKey } = policy.resolveDesktopPromotionAdmission();
    const bindingSession = bindingSessionOf(accounts);
    const isEnrolled = (): boolean =>
      policy.resolveDesktopPromotionAdmission().policyKey === policyKey &&
      bindingSessionOf(accounts) === bindingSession;
    if (!config || !isPromotionActionEnabled(config, 'identity')) {
      throw new Error('Promotion identity is unavailable');
    }
    const check = (): void => {
      if (deadline !== undefined && Date.now() > deadline) {
        throw new PromotionPolicyPausedError('Promotion preparation expired');
      }
      if (!isEnrolled()) throw new Error('Promotion identity is unavailable');
    };
    check();
    const redirect = this.#redirect;
    this.#redirect = undefined;
    if (redirect?.bindingSession !== bindingSession || redirect.expiresAt < Date.now()) {
      throw new Error('Promotion redirect is unavailable');
    }
    for (let attempt = 1; attempt <= identityAttempts; attempt++) {
      if (attempt > 1) await delay(identityRetryMs);
      check();
      const userId = await accounts.getPersonalIdentityId();
      check();
      if (userId) return { userId, operationPermit: check };
    }
    throw new Error('Promotion personal identity is unavailable');
  }

  get #isDisabled(): boolean {
    const { admission } = this.#deps.policy.resolveDesktopPromotionAdmission();
    return admission.state === 'disabled';
  }

  #takeStep(
    expectedScope: LocalIdentityScope | undefined,
    step: (workflow: PromotionWorkflow, context: PromotionContext) => Promise<PromotionView>,
    deadline?: number,
  ): Promise<PromotionView> {
    return this.runCurrent(
      expectedScope,
      async (context) => ({
        ...(await step(this.#workflow(context), context)),
        campaignId: context.campaignId,
      }),
      deadline,
    );
  }

  #workflow(context: PromotionContext): PromotionWorkflow {
    return new PromotionWorkflow(this.#deps, context);
  }

  /** Introduces the campaign only to those who can take part in it now. */
  async #beginDesktopPromotionStartupScreen(
    expectedScope: LocalIdentityScope | undefined,
    deadline: number | undefined,
    isResumed: boolean,
  ): Promise<StartupScreenHandle | undefined> {
    const result = await this.runCurrent(
      expectedScope,
      async (context) => {
        const { startupScreen, config, repository } = context;
        const { startupScreenId: id } = config;
        if (!id || (await this.#workflow(context).inspect()).stage !== 'choose') return {};
        const { completed, dismissed } = repository.read().startupScreen ?? {};
        const isOpen = isResumed && !completed && !dismissed;
        const started = isOpen ? startupScreen.getStarted(id) : undefined;
        return { screen: started ?? startupScreen.begin(id) };
      },
      deadline,
    );
    return 'screen' in result ? result.screen : undefined;
  }

  /** Remembers for a while that the user may switch to their personal identity. */
  async #prepareStartup({ data, repository, bindingSession }: PromotionContext): Promise<boolean> {
    const eligibility = await data.queryEligibility();
    repository.save({ eligibility: { value: eligibility } });
    const { personal_identity: personal } = eligibility;
    if (!personal) return false;
    this.#redirect = { bindingSession, expiresAt: personal.expires_at };
    return true;
  }

  async #reconcileProbe(expectedScope: LocalIdentityScope | undefined): Promise<void> {
    try {
      await this.runCurrent(expectedScope, (context) => this.#workflow(context).inspect());
      announcePromotionChange();
    } catch (error) {
      log.warn('Desktop promotion background probe reconciliation failed', {
        errorName: errorName(error),
      });
    }
  }
}

async function runInContext<Result extends object>(
  context: PromotionContext,
  task: (context: PromotionContext) => Result | Promise<Result>,
): Promise<Result | Unavailable> {
  try {
    context.assertCurrent();
    return await task(context);
  } catch (error) {
    // The task may have failed only because the policy or the identity has changed.
    context.assertCurrent();
    if (!inactiveCodes.has(errorCode(error))) throw error;
    context.repository.save({ eligibility: undefined });
    return { stage: 'disabled' };
  }
}

let instance: DesktopPromotion | undefined;

export function getDesktopPromotion(): DesktopPromotion {
  return (instance ??= new DesktopPromotion({
    policy: getDesktopPromotionPolicy(),
    accounts: getPromotionAccounts,
    client: createServiceClient({
      baseUrl: getOpenApiBaseUrl,
      envelope: codeAndDataEnvelope,
      errorCodes: {
        default: 'PROMOTION_REQUEST_FAILED',
        unreachable: 'PROMOTION_UNAVAILABLE',
        promotion_inactive: 'PROMOTION_INACTIVE',
        // A service without this campaign does not know its address.
        404: 'PROMOTION_INACTIVE',
      },
    }),
    readBinding: () =>
      withAccessToken(getAuthManagerV2(), (token) =>
        getAccountServices().requests.fetchSorvelAccountBinding(token),
      ),
    getService: () => ({
      environment: getServiceEndpoints().getDeploymentEnvironment(),
      origin: new URL(getOpenApiBaseUrl()).origin,
    }),
    variables: process.env,
    getDemoTasksLoader,
  }));
}
