import { findPhaseRestriction } from '#main/auth/identity/phase-restriction.ts';
import { captureDataOwner } from '#main/auth/identity/scope.ts';
import { findCallerNamespace } from '#main/lib/data/chats/read-chats.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { isEcommerceTask } from '../edition.ts';
import { AgentScheduleChanges } from './agent-schedule.ts';
import { createDashboardTool } from './dashboard-tool.ts';
import { getDashboardAgentService } from './dashboards.ts';
import { ensureDashboardStoragePolicy } from './storage/policy.ts';
import { followDashboardSuite, isDashboardSuiteReady } from './storage/suite-gate.ts';

/** Lets agents make dashboards, until disposed. They schedule refreshes only where they have the tool for it. */
export function startDashboardTool(): Dispose {
  const schedules = findPhaseRestriction('mcp.cron') ? undefined : new AgentScheduleChanges();
  const tool = createDashboardTool({
    schedules,
    isVisible: ({ sourceChatId: chatId, subChatId }) =>
      isEcommerceTask({ chatId, subChatId }) && isDashboardSuiteReady(),
    prepareRoot: (assertActive) => ensureDashboardStoragePolicy(captureDataOwner(), assertActive),
    connect({ chatId, subChatId, signal }) {
      const sessionNamespace = findCallerNamespace({ chatId, subChatId });
      return getDashboardAgentService({ signal, sessionNamespace }, () => !signal.aborted);
    },
  });
  const tools = BuiltinToolRegistry.getInstance();
  const disposals = [
    tools.registerTool(tool),
    followDashboardSuite(() => tools.announceVisibilityChange()),
  ];
  if (schedules) disposals.push(schedules.start());
  return () => disposeAll(disposals);
}
