import { CodedError } from '#shared/errors.ts';
import type { PromotionView } from '#shared/promotion/records.ts';
import {
  type PromotionBenefit,
  promotionBenefitSchema,
  type PromotionCase,
  type PromotionCatalogue,
  promotionPaths,
  type PromotionRewardKind,
} from '#shared/promotion/service-api.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { DemoSessionReceipt } from '#main/lib/demo-tasks/types.ts';
import { isPromotionActionEnabled } from './admission.ts';
import { parseBenefit, resolveDesktopPromotionBindingRewardKind } from './benefits.ts';
import {
  type PromotionContext,
  type PromotionDeps,
  PromotionPolicyPausedError,
} from './promotion-context.ts';

type MaterialCase = PromotionCase & Required<Pick<PromotionCase, 'material'>>;

export const isOfferedCase = (one: PromotionCase | undefined): one is MaterialCase =>
  one?.material !== undefined && one.available !== false;

/** Names a package that is downloaded before the user has chosen it. */
export function prefetchKeyOf(context: PromotionContext, caseId: string): string {
  return sha256Hex(JSON.stringify([context.digest, context.bindingSession, caseId]));
}

/** Leads one user through the campaign: eligibility, example, cloud account, reward. */
export class PromotionWorkflow {
  readonly #deps: PromotionDeps;
  readonly #context: PromotionContext;

  constructor(deps: PromotionDeps, context: PromotionContext) {
    this.#deps = deps;
    this.#context = context;
  }

  /** Returns the next step. The service is asked again for what `force` does not allow to be remembered. */
  async inspect(force = false): Promise<PromotionView> {
    const { config, repository, identity, data, demoTasks, receiptKey } = this.#context;
    const record = repository.read();
    if (record.grant?.value.granted) {
      return { stage: 'granted', benefit: record.claim?.value.benefit };
    }
    let eligibility = record.eligibility?.value;
    // A refusal is not remembered, because the campaign may open for the user later.
    if (force || !eligibility?.eligible) {
      eligibility = await data.queryEligibility();
      repository.save({ eligibility: { value: eligibility } });
    }
    if (identity.target !== 'c') {
      return eligibility.personal_identity && isPromotionActionEnabled(config, 'identity')
        ? { stage: 'identity', waitingFor: 'identity' }
        : { stage: 'ineligible' };
    }
    if (!eligibility.eligible) return { stage: 'ineligible' };
    const receipt = demoTasks.readReceipt(receiptKey);
    if (receipt) return this.#continueReplay(receipt);
    if (!this.#context.allowsNewParticipants) return { stage: 'ineligible' };
    const roles = describeRoles(await data.queryPrefetchCatalog());
    return roles.length > 0
      ? { stage: 'choose', waitingFor: 'choice', roles }
      : { stage: 'ineligible' };
  }

  /** Imports the example, unless the user has chosen one before. */
  async choose(roleId: string, caseId: string): Promise<PromotionView> {
    const context = this.#context;
    const { assertCurrent, data, demoTasks, receiptKey, replayPreparation } = context;
    const view = await this.inspect();
    if (view.stage !== 'choose') return view;
    const { roles, cases } = await data.queryPrefetchCatalog();
    const offered = roles.find(({ id }) => id === roleId)?.caseIds ?? [];
    const selected = offered.includes(caseId) ? cases.find(({ id }) => id === caseId) : undefined;
    if (!isOfferedCase(selected)) throw new CodedError('PROMOTION_CASE_UNAVAILABLE');
    const { caseUrl, size, sha256 } = selected.material;
    const { targets } = await demoTasks.importTaskPackage(
      { kind: 'url', url: caseUrl },
      {
        beforeImport: assertCurrent,
        independentIdentity: true,
        expectedIntegrity: { size, sha256 },
        prefetchKey: prefetchKeyOf(context, caseId),
        signal: replayPreparation.signal,
      },
    );
    const choice = {
      cases: cases.filter(({ id }) => offered.includes(id)).map(({ id, title }) => ({ id, title })),
      selectedCaseId: caseId,
    };
    const sessions = targets
      .slice(0, 1)
      .map(({ chatId, subChatId }) => ({ caseId, chatId, subChatId }));
    return describeReplay(
      await demoTasks.importDemoSessions(receiptKey, choice, assertCurrent, sessions),
    );
  }

  /** Claims the reward if the user has come that far. */
  async claim(): Promise<PromotionView> {
    const view = await this.inspect();
    if (view.waitingFor !== 'claim') return view;
    const response = await this.#requestBenefit('POST', view.rewardKind);
    if (response.claim_status === 'unclaimed') throw new CodedError('PROMOTION_REQUEST_FAILED');
    this.#context.repository.save({ claim: { value: response } });
    return this.#confirmClaim(response);
  }

  async #continueReplay(known: DemoSessionReceipt): Promise<PromotionView> {
    // A failed probe is repeated, and an outcome whose report failed is sent again.
    const { probeStatus, probeExecution } = known.replay ?? {};
    const isSettled = probeStatus === 'succeeded' && probeExecution?.reported === true;
    const receipt = isSettled ? known : await this.#qualify(known);
    const view = describeReplay(receipt);
    if (receipt.replay?.status !== 'completed') return view;
    if (receipt.replay.probeStatus !== 'succeeded') return { ...view, waitingFor: 'probe' };
    return this.#inspectReward();
  }

  async #qualify(receipt: DemoSessionReceipt): Promise<DemoSessionReceipt> {
    const { campaignId, config, data, demoTasks, receiptKey, assertCurrent } = this.#context;
    if (!isPromotionActionEnabled(config, 'probe')) {
      // The user can watch the example in the meantime.
      if (receipt.replay?.status === 'pending') return receipt;
      throw new PromotionPolicyPausedError('Promotion probes are paused');
    }
    const { cases } = await data.queryPrefetchCatalog();
    const selected = cases.find(({ id }) => id === receipt.choice.selectedCaseId);
    // The outcome of a probe is reported also after the operator has withdrawn the example.
    if (!selected && receipt.replay?.probeStatus !== 'succeeded') return receipt;
    const casePrompt = selected?.prompt ?? '';
    return demoTasks.qualify({ key: receiptKey, campaignId, casePrompt, assertCurrent });
  }

  /** Asks the service first, because another device, or a request without an answer, may have claimed the reward. */
  async #inspectReward(): Promise<PromotionView> {
    const { config, repository } = this.#context;
    const known = await this.#requestBenefit('GET');
    if (known.claim_status !== 'unclaimed') {
      repository.save({ claim: { value: known } });
      return this.#confirmClaim(known);
    }
    if (!isPromotionActionEnabled(config, 'grant')) {
      throw new PromotionPolicyPausedError('Promotion rewards are paused');
    }
    const [{ isAuthenticated }, rewardKind] = await Promise.all([
      this.#readBinding(),
      this.#resolveRewardKind(),
    ]);
    return isAuthenticated
      ? { stage: 'claim', waitingFor: 'claim', rewardKind }
      : { stage: 'binding', waitingFor: 'binding', rewardKind };
  }

  #confirmClaim({ claim_status: status, benefit }: PromotionBenefit): PromotionView {
    if (status !== 'granted') return { stage: 'claim', waitingFor: 'grant', benefit };
    this.#context.repository.save({ grant: { value: { granted: true } } });
    return { stage: 'granted', benefit };
  }

  async #requestBenefit(
    method: 'GET' | 'POST',
    rewardKind?: PromotionRewardKind,
  ): Promise<PromotionBenefit> {
    const { campaignId, assertCurrent } = this.#context;
    const { data } = await this.#deps.client.send({
      method,
      path: promotionPaths.benefit(campaignId),
      assertCurrent,
      ...(rewardKind && { json: { reward_kind: rewardKind } }),
    });
    const operation = method === 'GET' ? 'status' : 'claim';
    const benefit = parseBenefit(promotionBenefitSchema, data, operation);
    if (benefit.campaign_id === campaignId) return benefit;
    const message = 'The benefit belongs to another campaign';
    throw new CodedError('PROMOTION_REQUEST_FAILED', { message });
  }

  async #readBinding(): Promise<{ isAuthenticated: boolean }> {
    try {
      return await this.#deps.readBinding();
    } catch (cause) {
      this.#context.assertCurrent();
      throw new Error('Sorvel account binding status unavailable', { cause });
    }
  }

  async #resolveRewardKind(): Promise<PromotionRewardKind> {
    const plan = await this.#deps.accounts().ensureUserPlan();
    this.#context.assertCurrent();
    if (!plan) throw new Error('Promotion subscription status is unavailable');
    const { tier: planTier, expiresAt } = plan;
    const nextDueDate =
      typeof expiresAt === 'number' ? new Date(expiresAt).toISOString() : expiresAt;
    return resolveDesktopPromotionBindingRewardKind({ planTier, nextDueDate });
  }
}

function describeRoles({ roles, cases }: PromotionCatalogue) {
  return roles
    .map(({ id, title, caseIds }) => ({
      id,
      title,
      cases: caseIds
        .map((caseId) => cases.find((one) => one.id === caseId))
        .filter(isOfferedCase)
        .map(({ id, title, summary }) => ({ id, title, ...(summary && { summary }) })),
    }))
    .filter((role) => role.cases.length > 0);
}

/** Turns the receipt of an import into what the window shows of it. */
function describeReplay({ choice, targets, replay }: DemoSessionReceipt): PromotionView {
  const { selectedCaseId, cases } = choice;
  const target = targets.find(({ caseId }) => caseId === selectedCaseId);
  if (!target || !replay) throw new Error('Promotion replay is missing');
  const { status, probeStatus } = replay;
  const { chatId, subChatId } = target;
  const title = cases.find(({ id }) => id === selectedCaseId)?.title ?? '';
  return {
    stage: 'replay',
    waitingFor: 'replay',
    replay: { status, ...(probeStatus && { probeStatus }), title, chatId, subChatId },
  };
}
