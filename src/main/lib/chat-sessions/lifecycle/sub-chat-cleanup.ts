import { clearSandboxSession } from '#main/lib/host-tools/sandbox/sandbox.ts';
import { executionEnvironmentStore } from '#main/lib/host-tools/shell/execution-environment-store.ts';
import { getAutoReviewRegistry } from '#main/lib/permissions/auto-review/auto-review.ts';

type Release = (subChatId: string) => unknown;

/** These steps withdraw what the user has granted a conversation, and what it has loaded. */
export const hostReleases: readonly Release[] = [
  (subChatId) => getAutoReviewRegistry().closeAutoReviewSession(subChatId),
  clearSandboxSession,
  (subChatId) => executionEnvironmentStore.clear(subChatId),
];
