import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import { canonicalJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { evaluateApprovalRequirement, type RequirementInput } from './approval-requirement.ts';
import {
  AutoModeSession,
  type ReviewEvent,
  type ReviewOutcome,
  type SessionConfig,
} from './auto-mode-session.ts';
import {
  categorizeTool,
  type Escalation,
  type ReviewAnswer,
  type ReviewMeasurement,
  type ReviewRequest,
} from './review-answer.ts';
import { reviewPolicyPrompt } from './review-prompt.ts';
import {
  type AutoReviewRegistry,
  historyVersion,
  type ObservedCall,
  reviewDispatchField,
  type ReviewState,
} from './review-registry.ts';
import { ReviewSlots } from './review-slots.ts';

/** Reaches the model that reviews a conversation's actions. */
export interface ReviewModel {
  findModelKey(subChatId: string): Promise<string | undefined>;
  ask(request: {
    subChatId: string;
    modelKey: string;
    reviewId: string;
    systemPrompt: string;
    prompt: string;
    timeoutMs: number;
    signal: AbortSignal;
  }): Promise<string>;
}

export interface ReviewSettings extends Omit<SessionConfig, 'model'> {
  triggerStrategy: RequirementInput['strategy'];
  rulesEnabled: boolean;
  preparationEnabled: boolean;
  maxConcurrentReviews: number;
}

export interface FinishedReview {
  request: ReviewRequest;
  /** Absent if the request failed. */
  answer?: ReviewAnswer;
  measurement: ReviewMeasurement;
  startedAt: number;
}

interface Deps {
  registry: AutoReviewRegistry;
  model: ReviewModel;
  getSettings: () => ReviewSettings;
  isAutoReviewMode: () => boolean;
  redact: (text: string) => string;
  onEvent: (event: ReviewEvent) => void;
  log: CategoryLogger;
}

const unreviewed: Escalation = { kind: 'unreviewed' };
/** Web pages and connector tools have no boundary, so their review is never wasted. */
const alwaysReviewed = /^(?:WebFetch$|mcp__.+__.+__)/;

/** Lets a model decide on guarded actions in place of the user. Whatever it cannot decide goes to the user. */
export class AutoReviewer {
  readonly #deps: Deps;
  readonly #slots: ReviewSlots;
  readonly #reviewed = new Emitter<FinishedReview>();
  /** Fires once for each request in automatic review, whoever decided it. */
  readonly onReviewed = this.#reviewed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#slots = new ReviewSlots(() => deps.getSettings().maxConcurrentReviews);
    deps.registry.onCallObserved((call) => {
      this.#prepare(call).catch((error: unknown) => {
        deps.log.warn('Auto review preparation unavailable; execution will review normally', {
          error: errorMessage(error),
        });
      });
    });
  }

  get settings(): ReviewSettings {
    return this.#deps.getSettings();
  }

  async reviewAutoModeAction(request: ReviewRequest): Promise<ReviewAnswer> {
    if (!this.#deps.isAutoReviewMode()) return askUser(request);
    const startedAt = performance.now();
    const state = this.#deps.registry.read(request.subChatId);
    const environment = state?.turn?.environment ?? 'unknown';
    const measurement: ReviewMeasurement = {
      path: 'context_invalid',
      environment,
      toolCategory: categorizeTool(request),
    };
    let answer: ReviewAnswer | undefined;
    try {
      answer = await this.#decide(request, state, measurement);
      return answer;
    } finally {
      const fallback = measurement.path === 'context_invalid' ? 'context_changed' : undefined;
      measurement.outcome =
        answer?.requestOutcome ?? (request.signal.aborted ? 'cancelled' : fallback);
      measurement.timeoutStage = answer?.result?.timeoutStage;
      measurement.userWait = answer?.userWait;
      this.#reviewed.emit({ request, answer, measurement, startedAt });
    }
  }

  async #decide(
    request: ReviewRequest,
    state: ReviewState | undefined,
    measurement: ReviewMeasurement,
  ): Promise<ReviewAnswer> {
    const { triggerStrategy: strategy, deadlineMs } = this.settings;
    // A turn that started before the sandbox was switched on has no boundary that a review could rely on.
    const contextValid = state?.turn?.environment === 'vzx';
    const { decision, reason } = evaluateApprovalRequirement({
      ...request,
      contextValid,
      strategy,
    });
    if (!state?.turn || decision === 'deny') return degradeContextUnavailable(request);
    measurement.path = reason;
    if (decision === 'skip') return { allowed: true, reason };

    measurement.budgetMs = deadlineMs;
    const result = await this.#review(request, state, state.turn.turnId);
    if (request.signal.aborted) return { allowed: false, requestOutcome: 'cancelled', result };
    return { ...(await this.#conclude(request, result)), result };
  }

  /** Returns undefined if no review can be had, or if its context changed while it ran. */
  async #review(
    request: ReviewRequest,
    state: ReviewState,
    turnId: string,
  ): Promise<ReviewOutcome | undefined> {
    const { registry } = this.#deps;
    const { subChatId, id, payload, place, recipient, shown, access, signal } = request;
    state.receipts.add(id);
    const session = await this.#openSession(subChatId, state);
    if (!session || session.isUnavailable(turnId)) return undefined;
    const token = registry.prepareAutoReviewDispatch(subChatId, id, payload.arguments)?.[
      reviewDispatchField
    ];
    if (!token) return undefined;

    const scripts = await request.readScripts?.();
    const action = this.#describe(payload, { place, recipient, shown, access, scripts });
    const candidate = state.candidates.get(id);
    state.candidates.delete(id);
    const prepared = candidate?.action === action ? await candidate.outcome : undefined;
    const outcome =
      prepared && prepared.status !== 'error'
        ? { ...prepared, preparedReused: true }
        : {
            ...(await session.review(action, signal, 'foreground')),
            preparedDiscarded: candidate !== undefined,
          };
    const { valid } = registry.consumeAutoReviewDispatch(subChatId, payload.arguments, token);
    // Another call may have rewritten a script meanwhile.
    const isSame = canonicalJson(await request.readScripts?.()) === canonicalJson(scripts);
    return valid && isSame && !signal.aborted ? session.applyOutcome(outcome, turnId) : undefined;
  }

  async #conclude(
    request: ReviewRequest,
    result: ReviewOutcome | undefined,
  ): Promise<ReviewAnswer> {
    if (!result?.assessment) {
      const isHarmless = !request.dangerous && !request.permissionExpansion && !request.required;
      const isWaived =
        result?.status === 'timeout' && this.settings.timeoutPolicy === 'allow' && isHarmless;
      return isWaived ? { allowed: true, requestOutcome: 'timeout' } : askUser(request, unreviewed);
    }
    const { outcome, riskLevel, rationale } = result.assessment;
    if (outcome === 'deny') {
      const reason = `Automatic review refused this call. ${rationale} Do not try another way to the same end; tell the user instead.`;
      return { allowed: false, reason };
    }
    const isSafe = outcome === 'allow' && (riskLevel === 'low' || riskLevel === 'medium');
    return isSafe
      ? { allowed: true, reason: rationale }
      : askUser(request, { kind: 'doubt', rationale });
  }

  async #prepare({ subChatId, id, toolName, input }: ObservedCall): Promise<void> {
    const state = this.#deps.registry.read(subChatId);
    if (!this.settings.preparationEnabled || !alwaysReviewed.test(toolName) || !state) return;
    const session = await this.#openSession(subChatId, state);
    if (!session || !state.turn || state.receipts.has(id)) return;
    const action = this.#describe({ toolName, arguments: input });
    state.candidates.set(id, {
      action,
      outcome: session.review(action, state.turn.signal, 'prepared'),
    });
  }

  #describe(
    call: { toolName: string; arguments: unknown },
    circumstances: Pick<ReviewRequest, 'place' | 'recipient' | 'shown' | 'access'> & {
      scripts?: unknown;
    } = {},
  ): string {
    return this.#deps.redact(canonicalJson({ ...call, ...circumstances }));
  }

  /** Returns the conversation's session. A changed model or setting replaces it and keeps the context. */
  async #openSession(subChatId: string, state: ReviewState): Promise<AutoModeSession | undefined> {
    const { model, onEvent } = this.#deps;
    const modelKey = await model.findModelKey(subChatId).catch(() => undefined);
    if (modelKey === undefined) return undefined;
    const { deadlineMs, failurePolicy, timeoutPolicy } = this.settings;
    const config = { model: modelKey, deadlineMs, failurePolicy, timeoutPolicy };
    if (state.session && canonicalJson(state.session.config) === canonicalJson(config))
      return state.session;
    const session = new AutoModeSession({
      config,
      prompt: reviewPolicyPrompt,
      slots: this.#slots,
      askModel: (review) => model.ask({ ...review, subChatId, modelKey, timeoutMs: deadlineMs }),
      onEvent,
    });
    session.appendContext({
      historyVersion,
      entries: state.session?.listEntries() ?? state.entries.splice(0),
    });
    state.session?.close();
    state.session = session;
    return session;
  }
}

/** Hands an action whose execution context is unknown to the user, so that it never runs unreviewed. */
function degradeContextUnavailable(request: ReviewRequest): Promise<ReviewAnswer> | ReviewAnswer {
  if (!request.signal.aborted) return askUser(request, unreviewed);
  const reason = 'Auto Mode requires a known execution context.';
  return { allowed: false, reason, requestOutcome: 'cancelled' };
}

async function askUser(request: ReviewRequest, escalation?: Escalation): Promise<ReviewAnswer> {
  const start = performance.now();
  const denial = await request.askUser(escalation);
  const userWait = { start, end: performance.now() };
  if (!denial) return { allowed: true, requestOutcome: 'allow', userWait };
  const unanswered = request.signal.aborted ? 'cancelled' : 'unavailable';
  const requestOutcome = denial.kind === 'user-rejected' ? 'user_denied' : unanswered;
  return { allowed: false, requestOutcome, denial, userWait };
}
