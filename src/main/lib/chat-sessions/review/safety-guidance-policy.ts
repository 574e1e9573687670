import {
  getModelCatalogService,
  getSessionModelRouteService,
} from '#main/lib/agent-engines/engines.ts';
import { getSafetyGuidanceReminder } from '#main/lib/agent-engines/models/safety-guidance.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { TurnPolicyContributor } from '../turns/turn-extensions.ts';

const log = createCategoryLogger('SafetyGuidance');

/** Adds the safety reminder to the prompt of a model that needs one. */
export const addSafetyGuidance: TurnPolicyContributor = async (policy, { subChatId }) => {
  const modelKey = getSessionModelRouteService().getSelectedModelKey(subChatId);
  const listModels = async () => (await getModelCatalogService().listModels()).models;
  const reminder = modelKey && (await getSafetyGuidanceReminder(modelKey, { listModels, log }));
  return reminder
    ? { ...policy, systemPromptAppend: [...policy.systemPromptAppend, reminder] }
    : policy;
};
