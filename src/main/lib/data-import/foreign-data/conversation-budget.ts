import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';

// A conversation is read as a whole, so a larger one could end the process.
const TASK_IMPORT_CONVERSATION_MAX_SOURCE_BYTES = 256 * 1024 * 1024;
const TASK_IMPORT_CONVERSATION_MAX_ITEM_BYTES = 32 * 1024 * 1024;
const TASK_IMPORT_CONVERSATION_MAX_ITEMS = 500_000;

export interface ConversationFootprint {
  sourceBytes: number;
  itemCount: number;
  largestItemBytes: number;
}

type Excess = 'source-bytes' | 'item-bytes' | 'item-count';

class TaskImportConversationBudgetExceededError extends CodedError {
  readonly reason: Excess;
  readonly footprint: ConversationFootprint;

  constructor(reason: Excess, footprint: ConversationFootprint) {
    super('IMPORT_CONVERSATION_TOO_LARGE', { details: { reason } });
    this.reason = reason;
    this.footprint = footprint;
  }
}

/** Throws if the conversation is too large to be imported. */
export function assertTaskImportConversationBudget(footprint: ConversationFootprint): void {
  const { sourceBytes, itemCount, largestItemBytes } = footprint;
  const isValid = [sourceBytes, itemCount, largestItemBytes].every(
    (value) => Number.isSafeInteger(value) && value >= 0,
  );
  if (!isValid) throw new Error('Task import conversation footprint is invalid');
  const excess = findExcess(footprint);
  if (excess) throw new TaskImportConversationBudgetExceededError(excess, footprint);
}

/** Returns the issue of a conversation that could not be read. `code` is for those that are not too large. */
export function toReadIssue(
  error: unknown,
  item: string,
  code: ImportItemIssue['code'],
): ImportItemIssue {
  if (error instanceof TaskImportConversationBudgetExceededError) {
    return { code: 'CONVERSATION_TOO_LARGE', item };
  }
  return { code, item, reason: errorMessage(error) };
}

function findExcess(footprint: ConversationFootprint): Excess | undefined {
  if (footprint.sourceBytes > TASK_IMPORT_CONVERSATION_MAX_SOURCE_BYTES) return 'source-bytes';
  if (footprint.largestItemBytes > TASK_IMPORT_CONVERSATION_MAX_ITEM_BYTES) return 'item-bytes';
  if (footprint.itemCount > TASK_IMPORT_CONVERSATION_MAX_ITEMS) return 'item-count';
  return undefined;
}
