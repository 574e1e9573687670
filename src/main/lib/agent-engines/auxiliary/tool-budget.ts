import { getLanguage } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { getUtilityModelClient } from '../engines.ts';
import type { UtilityModelClient } from '../model-gateway/utility-model-client.ts';
import { runAuxiliaryQuery } from './auxiliary-work.ts';
import { getHostDirectAuxiliaryErrorDiagnostics } from './host-direct.ts';
import { hasUtilityModel } from './tool-models.ts';

/**
 * Assesses a turn whose question about its tool-call budget is open. Returns "" once that has been answered, and
 * while only the practice model is there.
 */
export async function assessOpenToolBudget({
  toolUseId,
  subChatId,
}: {
  /** The `interactionKey` of the question. */
  toolUseId: string;
  subChatId: string;
}): Promise<string> {
  const { budget } =
    runtimeInteractionCoordinator
      .snapshot(subChatId)
      .find(({ interactionKey }) => interactionKey === toolUseId) ?? {};
  if (!budget || !(await hasUtilityModel('tool-budget', subChatId))) return '';
  const { limit, recentTools } = budget;
  return evaluateToolBudget(limit, limit, recentTools, getLanguage(), subChatId);
}

/** Returns a short assessment of a turn that has reached its tool-call budget, or "" if the model gives none. */
export async function evaluateToolBudget(
  toolCallCount: number,
  threshold: number,
  recentToolNames: readonly string[],
  language = 'zh',
  subChatId?: string,
  models?: Pick<UtilityModelClient, 'query'>,
): Promise<string> {
  const log = createCategoryLogger('ToolBudget');
  try {
    const { assistantText } = await runAuxiliaryQuery(({ signal }, scope) =>
      (models ?? getUtilityModelClient()).query({
        purpose: 'tool-budget',
        level: 'lite',
        systemPrompt: buildSystemPrompt(language),
        prompt: [
          `Tool calls in this turn: ${toolCallCount}`,
          `Threshold: ${threshold}`,
          `Recent tools, oldest first: ${recentToolNames.join(', ')}`,
        ].join('\n'),
        maxTokens: 300,
        maxRounds: 1,
        timeoutMs: 20_000,
        owner: { scope, sessionId: subChatId ?? 'tool-budget' },
        subChatId,
        signal,
      }),
    );
    const assessment = assistantText.trim();
    if (!assessment)
      log.warn('Tool budget evaluation returned empty result', { toolCallCount, threshold });
    return assessment;
  } catch (error) {
    log.error('Tool budget evaluation failed', getHostDirectAuxiliaryErrorDiagnostics(error));
    return '';
  }
}

function buildSystemPrompt(language: string): string {
  const names = new Intl.DisplayNames('en', { type: 'language' });
  const languageName = language === 'zh' ? 'Chinese (简体中文)' : names.of(language);
  return `You are an AI assistant execution state analyzer. The user has configured a tool call budget. The current turn has reached the threshold, and execution is paused before this tool call runs.

# Rules
1. Output a brief assessment in 1-3 sentences
2. Output language: strictly use ${languageName}
3. Focus on:
   - Whether there is a repetitive pattern (e.g., the same tool called consecutively)
   - Whether execution is making normal progress (diverse tool types = healthy progress)
   - Whether it might be stuck in a loop
4. State facts and observations objectively; do not give directive advice
5. Do not call tools, do not output greetings, code fences, or extra explanation`;
}
