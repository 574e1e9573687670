import { captureDataOwner } from '#main/auth/identity/scope.ts';
import { findCallerNamespace } from '#main/lib/data/chats/read-chats.ts';
import { t } from '#main/lib/desktop/language.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { confirmCall } from '#main/lib/host-tools/registry/self-confirming-tools.ts';
import { describeChange } from '#main/lib/permissions/approval-description.ts';
import { describeTask } from '#main/lib/scheduled-tasks/tool/describe-task.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { isEcommerceTask } from '#main/lib/industry-editions/ecommerce.ts';
import { createDashboardTool, dashboardToolName } from './dashboard-tool.ts';
import { type Dashboards, getDashboardAgentService, getInstance } from './dashboards.ts';
import { scheduleRefresh } from './refreshes.ts';
import { ensureDashboardStoragePolicy } from './storage/policy.ts';
import { followDashboardSuite, isDashboardSuiteReady } from './storage/suite-gate.ts';

/** Scheduled tasks belong to the edition that is open. Throws "disabled" in another one. */
function openEdition(): Dashboards {
  const dashboards = getInstance();
  dashboards.service.assertEnabled();
  return dashboards;
}

/** Lets agents make dashboards and plan their refreshes, until disposed. */
export function startDashboardTool(): Dispose {
  const tool = createDashboardTool({
    scheduleRefresh: (plan, call) =>
      scheduleRefresh(openEdition(), plan, (task, instructions) => {
        const title = t('cron.confirm.add', { name: task.name });
        const shown = describeTask(title, task, { taskDirectory: call.cwd });
        const subject = [shown.subject, instructions].filter(Boolean).join('\n\n');
        const surfaceDetails = { ...shown, subject };
        return confirmCall(call, { toolName: dashboardToolName, input: plan, surfaceDetails });
      }),
    confirmRefresh: ({ name, before, after }, call) =>
      confirmCall(call, {
        toolName: dashboardToolName,
        input: { name },
        surfaceDetails: {
          icon: 'clock',
          title: t('dashboards.refresh.change', { name }),
          ...describeChange(before, after),
        },
      }),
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
  return () => disposeAll(disposals);
}
