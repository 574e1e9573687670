import type { AuxiliaryAnswer } from '#main/lib/agent-engines/model-gateway/utility-query.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { MEMORY_WRITE_TOOL_NAME, type MemoryTarget } from '#shared/memory/memory-records.ts';
import type { CoreEntries } from '../store/reflection-backup.ts';

export interface ReflectionToolCall {
  action: 'add' | 'replace' | 'remove';
  target: MemoryTarget;
  content?: string;
  oldText?: string;
  success: boolean;
  errorMessage?: string;
}

export interface ReflectionActionSummary {
  added: number;
  merged: number;
  removed: number;
  movedToUser: number;
  movedToMemory: number;
  deduplicated: number;
  failed: number;
}

interface ModelToolCall extends Pick<AuxiliaryAnswer['toolCalls'][number], 'name' | 'input'> {
  resultText?: string;
}

/** A move often rewords the end of an entry, so only its beginning is compared. */
const movePrefixLength = 20;
const loggedErrorLength = 100;

const log = createCategoryLogger('Reflection');

/** Returns the calls with which the model has changed memory. */
export function toReflectionToolCalls(calls: readonly ModelToolCall[]): ReflectionToolCall[] {
  return calls
    .filter(({ name }) => name === MEMORY_WRITE_TOOL_NAME)
    .map(({ input, resultText = '' }) => {
      const action = toAction(input.action);
      const target = input.target === 'user' ? 'user' : 'memory';
      const success = isMemoryToolCallSuccess(resultText);
      if (success) log.info('[Reflection:memory] Tool call succeeded', { action, target });
      else {
        const error = resultText.slice(0, loggedErrorLength);
        log.warn('[Reflection:memory] Tool call failed', { action, target, error });
      }
      return {
        action,
        target,
        ...(typeof input.content === 'string' && { content: input.content }),
        ...(typeof input.old_text === 'string' && { oldText: input.old_text }),
        success,
        ...(!success && { errorMessage: resultText }),
      };
    });
}

/** Counts what the calls have done. Removing an entry that was added to the other file counts as a move. */
export function summarizeReflectionActions(
  calls: readonly ReflectionToolCall[],
): ReflectionActionSummary {
  const succeeded = calls.filter(({ success }) => success);
  const count = (action: ReflectionToolCall['action']): number =>
    succeeded.filter((call) => call.action === action).length;
  const moves = succeeded.filter(
    ({ action, target, oldText }) =>
      action === 'remove' &&
      oldText &&
      succeeded.some(
        (other) =>
          other.action === 'add' &&
          other.target !== target &&
          other.content?.includes(oldText.slice(0, movePrefixLength)),
      ),
  );
  const movedToUser = moves.filter(({ target }) => target === 'memory').length;
  return {
    added: count('add'),
    merged: count('replace'),
    removed: count('remove') - moves.length,
    movedToUser,
    movedToMemory: moves.length - movedToUser,
    deduplicated: 0,
    failed: calls.length - succeeded.length,
  };
}

/** Returns the entries as they are after the calls alone, without what others have written meanwhile. */
export function applyReflectionCalls(
  before: CoreEntries,
  calls: readonly ReflectionToolCall[],
): CoreEntries {
  const after: Record<MemoryTarget, string[]> = {
    memory: [...before.memory],
    user: [...before.user],
  };
  for (const { action, target, content = '', oldText = '', success } of calls) {
    if (!success) continue;
    const entries = after[target];
    if (action === 'add') {
      entries.push(content.trim());
      continue;
    }
    const index = entries.findIndex((entry) => entry.includes(oldText.trim()));
    if (index === -1) continue;
    entries.splice(index, 1, ...(action === 'replace' ? [content.trim()] : []));
  }
  return after;
}

function toAction(action: unknown): ReflectionToolCall['action'] {
  return action === 'replace' || action === 'remove' ? action : 'add';
}

function isMemoryToolCallSuccess(resultText: string): boolean {
  const result = parseJson(resultText);
  return isRecord(result) && result.success === true;
}
