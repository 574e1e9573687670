import { agentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { isTaskCenterEntryEnabled } from '#main/lib/config/gates/catalogue.ts';
import { marketingTask } from '#main/lib/data/chats/core/chat-fields.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { reportTurns } from '#main/lib/device-sync/session-reports/report-turns.ts';
import { DesktopSessionReporter } from '#main/lib/device-sync/session-reports/session-reporter.ts';
import { isSessionReportEnabled } from '#main/lib/device-sync/session-reports/start.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';

/** Reports the conversations that carry out a campaign's task, unless all conversations are reported anyway. */
export function reportMarketingTasks(): Dispose {
  const log = createCategoryLogger('TaskCenter');
  return reportTurns({
    reporter: new DesktopSessionReporter({
      isEnabled: () => isTaskCenterEntryEnabled() && !isSessionReportEnabled(),
      log,
    }),
    isReported: (subChatId) => marketingTask.read(getSubChatById(subChatId)?.chat) !== undefined,
    turnEvents: agentTurnEventStream,
    log,
  });
}
