import { randomUUID } from 'node:crypto';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ReviewModel } from '#main/lib/permissions/auto-review/auto-reviewer.ts';
import { CommandIntents } from '#main/lib/permissions/command-intent/command-intents.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { pendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import { findReviewModel, getUtilityModelClient } from '../engines.ts';
import { HostDirectUtilityModelClient } from './host-direct-client.ts';

/** Leaves room for a model that thinks before it answers. */
const maxOutputTokens = 2048;

let commandIntents: CommandIntents | undefined;

export const reviewModel: ReviewModel = {
  findModelKey: async (subChatId) => (await findReviewModel(subChatId)).choice?.model,
  async ask({ reviewId, timeoutMs, ...request }) {
    const { text } = await createClient().query({
      ...request,
      context: { invocationId: reviewId },
      credentialSessionId: request.subChatId,
      spec: {
        purpose: 'auto-review',
        modelLevel: 'standard',
        temperature: 0,
        limits: { maxOutputTokens, timeoutMs },
      },
    });
    return text;
  },
};

export function getCommandIntents(): CommandIntents {
  commandIntents ??= new CommandIntents({
    approvals: pendingApprovals,
    interactions: runtimeInteractionCoordinator,
    async askModel(request) {
      const { text } = await createClient().query({
        ...request,
        context: { invocationId: randomUUID() },
        credentialSessionId: request.subChatId,
        spec: {
          purpose: 'command-intent',
          modelLevel: 'lite',
          limits: { maxOutputTokens, timeoutMs: 20_000 },
        },
      });
      return text;
    },
    language: getLanguage,
    now: Date.now,
    log: createCategoryLogger('CommandIntent'),
  });
  return commandIntents;
}

function createClient(): HostDirectUtilityModelClient {
  return new HostDirectUtilityModelClient({ models: getUtilityModelClient() });
}
