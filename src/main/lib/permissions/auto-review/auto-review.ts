import { randomUUID } from 'node:crypto';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { redactKnownTokens } from '../command-intent/command-secrets.ts';
import type { SettledInteraction } from '../interactions/interaction-settlement.ts';
import { readInteractionDenial } from '../interactions/tool-denial.ts';
import { permissionModeService } from '../permission-mode-service.ts';
import { AutoReviewer, type FinishedReview, type ReviewModel } from './auto-reviewer.ts';
import { withEscalation } from './escalation-text.ts';
import { createAutoReviewDenial } from './review-answer.ts';
import { AutoReviewRegistry } from './review-registry.ts';

const log = createCategoryLogger('AutoReview');
const shared = {
  isAutoReviewMode: () => permissionModeService.getState().mode === 'auto_review',
  redact: (text: string) => redactKnownTokens(redactProtected?.(text) ?? text),
};

let registry: AutoReviewRegistry | undefined;
let reviewer: AutoReviewer | undefined;
let reviewModel: ReviewModel | undefined;
let redactProtected: ((text: string) => string) | undefined;

/** Keeps the secrets that the user has protected out of what the review model reads. */
export function registerReviewRedaction(redact: (text: string) => string): Dispose {
  redactProtected = redact;
  return () => {
    if (redactProtected === redact) redactProtected = undefined;
  };
}

/** Connects the reviewer to a model. Without one, every action that needs a review goes to the user. */
export function registerReviewModel(model: ReviewModel): Dispose {
  reviewModel = model;
  return () => {
    if (reviewModel === model) reviewModel = undefined;
  };
}

export function getAutoReviewRegistry(): AutoReviewRegistry {
  registry ??= new AutoReviewRegistry(shared);
  return registry;
}

export function getAutoReviewer(): AutoReviewer {
  if (reviewer) return reviewer;
  reviewer = new AutoReviewer({
    ...shared,
    registry: getAutoReviewRegistry(),
    model: {
      findModelKey: async (subChatId) => reviewModel?.findModelKey(subChatId),
      ask: async (request) => reviewModel?.ask(request) ?? '',
    },
    getSettings: () => AppProfile.agent.autoReview(),
    onEvent(event) {
      log.info('Auto review event', { ...event });
      trackingService.track({
        event_type: 'auto_review_event',
        review_event: event.type,
        review_id: event.reviewId,
      });
    },
    log,
  });
  reviewer.onReviewed(logReview);
  return reviewer;
}

/** Decides a request for more access: by automatic review in that mode, otherwise by `ask`. */
export async function reviewAccessRequest(
  question: {
    subChatId: string;
    toolName: string;
    input: Record<string, unknown>;
    description: ApprovalDescription;
  },
  ask: (description: ApprovalDescription) => Promise<SettledInteraction>,
  signal: AbortSignal,
): Promise<SettledInteraction> {
  const { subChatId, toolName, input, description } = question;
  let resolution: SettledInteraction | undefined;
  const answer = await getAutoReviewer().reviewAutoModeAction({
    subChatId,
    id: randomUUID(),
    kind: 'permission',
    payload: { toolName, arguments: input },
    permissionExpansion: true,
    signal,
    async askUser(escalation) {
      resolution = await ask(withEscalation(description, escalation, t));
      return readInteractionDenial(resolution);
    },
  });
  if (resolution) return resolution;
  if (answer.allowed)
    return { approved: true, settlementReason: 'resolved', resolutionSource: 'system' };
  return {
    approved: false,
    settlementReason: 'policy-blocked',
    denial: createAutoReviewDenial(answer),
  };
}

function logReview({ answer, measurement }: FinishedReview): void {
  const { outcome = answer?.allowed ? 'allow' : 'unavailable' } = measurement;
  const errorCode = answer?.result?.errorCode;
  log.info('Auto review measurement', { ...measurement, outcome, errorCode });
}
