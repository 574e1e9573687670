import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorName } from '#shared/errors.ts';
import { awarenessActivityCommitted, memoryChanged } from '../memory-events.ts';
import { insertMemorySavedLog, toPreview } from '../nudges/nudge-log.ts';
import { MemorySearchService } from '../search/memory-search-service.ts';
import type { MemoryMutation, MemoryWriteContext } from './mutation.ts';

const maxTitleLength = 100;

const log = createCategoryLogger('MemoryTool');

/** Announces an applied write. Nothing here can fail it: the model would otherwise write the same again. */
export function completeAppliedMutation(
  mutation: MemoryMutation,
  context: MemoryWriteContext,
  displayName: string,
): void {
  const { writer, subChatId, correlationId, operationId = null } = context;
  const { action, target } = mutation;
  MemorySearchService.getInstance().markDirty(displayName);
  memoryChanged.emit({ subChatId: subChatId ?? '', files: [{ displayName }] });
  try {
    writeActivity(mutation, context);
  } catch (error) {
    const details = { writer, correlationId, operationId, action, target };
    const message = 'Failed to persist memory saved activity';
    log.error(message, { ...details, error: errorName(error) });
    return;
  }
  awarenessActivityCommitted.emit({ type: 'memory_saved' });
}

function writeActivity(mutation: MemoryMutation, context: MemoryWriteContext): void {
  const { action, target, content, oldText, title } = mutation;
  const text = ((action === 'remove' ? oldText : content) ?? '').trim();
  const shown = target === 'daily' && title !== undefined ? title.trim() : text;
  const short = shown.length > maxTitleLength ? `${cutText(shown, maxTitleLength)}…` : shown;
  insertMemorySavedLog({
    title: short === '' ? `[${action}]` : `[${action}] ${short}`,
    preview: toPreview(text),
    awarenessTarget: target,
    subChatId: context.subChatId ?? null,
    reviewId: context.correlationId ?? null,
  });
}
