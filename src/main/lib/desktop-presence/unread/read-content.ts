import { captureSharedChatIdentityOwner } from '#main/auth/accounts.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { isUnreadPerfFixDisabled } from '#main/lib/desktop/unread/perf-fix-gate.ts';
import {
  createDesktopUnreadRepository,
  type DesktopUnreadRepository,
} from '#main/lib/desktop/unread/unread-repository.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { VisibleContent } from '#shared/desktop-api/presence.ts';

interface Deps {
  repository: Pick<DesktopUnreadRepository, 'visibleAssistantIds' | 'localRead'>;
  captureOwner: () => string;
}

const log = createCategoryLogger('SessionUnread');

/** Marks the answers that the user has in view as read. Returns whether anything was unread. */
export function markLocalContentRead(
  { chatId, subChatId, messageIds }: VisibleContent,
  { repository, captureOwner }: Deps = {
    repository: createDesktopUnreadRepository(),
    captureOwner: () => captureSharedChatIdentityOwner({ bypassCache: isUnreadPerfFixDisabled() }),
  },
): boolean {
  log.debug('Local content read received', { chatId, subChatId, messages: messageIds.length });
  assertSubChatIdentityAccess(subChatId, undefined, chatId);
  const validated = repository.visibleAssistantIds({ chatId, subChatId, messageIds });
  const isMissing = messageIds.length > 0 && validated.length === 0;
  log[isMissing ? 'warn' : 'debug']('visible_content', {
    status: validated.length > 0 ? 'validated' : 'no_visible_assistant',
    requested: messageIds,
    validated,
  });
  return repository.localRead(chatId, captureOwner(), validated, 'visible_content');
}
