import { listMessagesBySubChat } from '#main/lib/data/messages/history-pages.ts';
import type { ContextEntry } from '#main/lib/permissions/auto-review/review-context.ts';
import type { AutoReviewRegistry } from '#main/lib/permissions/auto-review/review-registry.ts';
import { isRecord } from '#shared/json.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';
import { executionEnvironmentOf } from '../engine-turns/engine-mode.ts';
import { hasPassedPromptChecks } from '../executor/prompt-approval.ts';
import type { TurnExtensions } from '../turn-extensions.ts';

const maxMessages = 60;

/** Shows automatic review what the user asked for and what the agent has done since, on every engine. */
export function registerReviewFeed(
  { scopes, consumers }: TurnExtensions,
  registry: AutoReviewRegistry,
): void {
  scopes.register(({ subChatId, hostTurnId: turnId, policy, signal }) =>
    registry.beginTurn(subChatId, {
      turnId,
      signal,
      environment: executionEnvironmentOf(policy),
      readUserEntries: () => readUserEntries(subChatId),
    }),
  );
  consumers.register({
    onSegmentStart: ({ subChatId }) => registry.noteUserInput(subChatId),
    onEvent({ subChatId }, event) {
      const block =
        'toolCallId' in event && registry.isAutoReviewActive(subChatId) && toBlock(event);
      if (!block) return;
      const type = block.type === 'tool_use' ? 'assistant' : 'user';
      registry.observeAutoReviewMessage(subChatId, { type, content: [block] });
    },
  });
}

function readUserEntries(subChatId: string): ContextEntry[] {
  return listMessagesBySubChat({ subChatId, limit: maxMessages })
    .messages.filter(({ role, metadata }) => role === 'user' && hasPassedPromptChecks(metadata))
    .map(({ id, parts }) => ({
      id: `user:${id}`,
      role: 'user',
      text: getUserMessageText(parts, 'markdown'),
    }));
}

function toBlock(event: SessionEvent): ContentBlock | undefined {
  if (event.type === 'tool-output-available') {
    return {
      type: 'tool_result',
      tool_use_id: event.toolCallId,
      content: JSON.stringify(event.output ?? ''),
    };
  }
  if (event.type === 'tool-output-error') {
    return {
      type: 'tool_result',
      tool_use_id: event.toolCallId,
      content: event.errorText,
      is_error: true,
    };
  }
  if (event.type !== 'tool-input-available' || event.toolName === 'Thinking') return undefined;
  const { toolCallId: id, toolName: name, input } = event;
  return { type: 'tool_use', id, name, input: isRecord(input) ? input : {} };
}
