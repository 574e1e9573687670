import { registerCapabilityFamily } from '#main/lib/capabilities/capability-families.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { publishTaskEvents } from '#main/lib/chat-sessions/turn-events/publish-task-events.ts';
import { agentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { getChatLifecycle } from '#main/lib/chat-sessions/lifecycle/chat-lifecycle.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { provideShellServices } from '#main/lib/host-tools/shell-output/shell-options.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { pendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import { permissionModeService } from '#main/lib/permissions/permission-mode-service.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { BackgroundNotices, keepWindowPolicy } from './background-notices.ts';
import { applyDelegation } from './delegation.ts';
import { TaskCapabilities } from './task-capabilities.ts';
import { McpTaskManager } from './task-manager.ts';
import { createTaskTools } from './task-tools.ts';

let manager: McpTaskManager | undefined;

export function getMcpTaskManager(): McpTaskManager {
  if (manager) return manager;
  const { submitter, sessions } = getChatSessions();
  manager = new McpTaskManager({
    creation: getChatLifecycle().creation,
    submitter,
    sessions,
    interactions: runtimeInteractionCoordinator,
    approvals: pendingApprovals,
    getPermissionMode: () => permissionModeService.getState().mode,
  });
  return manager;
}

/** Applies the rules for turns that tasks and background commands submit, until disposed. */
export function startDelegationRules(): Dispose {
  const { policies } = getChatSessions().extensions;
  const disposals = [policies.register(applyDelegation), policies.register(keepWindowPolicy)];
  return () => disposeAll(disposals);
}

/** Offers the task tools and reports finished background commands until disposed. */
export function startTaskTools(): Dispose {
  const { submitter, sessions } = getChatSessions();
  const mcpTaskManager = getMcpTaskManager();
  const notices = new BackgroundNotices({
    submitter,
    getRunningTurn: (subChatId) => sessions.getRunningTurn(subChatId),
    log: createCategoryLogger('BackgroundNotices'),
  });
  const registry = BuiltinToolRegistry.getInstance();
  const disposals = [
    publishTaskEvents({
      turnEvents: agentTurnEventStream,
      interactions: runtimeInteractionCoordinator,
    }),
    mcpTaskManager.subscribeToTaskEvents(),
    ...createTaskTools(mcpTaskManager).map((tool) => registry.registerTool(tool)),
    provideShellServices({ findNoticeReceiver: notices.findReceiver }),
    registerCapabilityFamily(async () => new TaskCapabilities({ manager: getMcpTaskManager })),
  ];
  return () => disposeAll(disposals);
}
