import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getChatLifecycle } from '#main/lib/chat-sessions/lifecycle/chat-lifecycle.ts';
import { agentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { createTrustEvent, desktopApiTrust } from '#main/lib/desktop/ipc/desktop-api-trust.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import { desktopControlExtensions } from './extensions.ts';
import { createControlServer } from './server/control-tool.ts';
import { DesktopControlServer } from './server/control-server.ts';
import { createIssueTools } from './server/issue-tools.ts';
import { createTaskTools } from './server/task-tools.ts';
import { createUiTools } from './server/ui-tools.ts';
import { DesktopTasks } from './tasks/desktop-tasks.ts';
import { UiControlService } from './ui/ui-control-service.ts';
import { WindowUiControlDriver } from './ui/window-driver.ts';

/**
 * Opens the control interface for the user's other programs. The result closes it and ends their control. `isAllowed`
 * says whether the user who is signed in has agreed.
 */
export async function openDesktopControl(
  directory: string,
  isAllowed: () => boolean,
): Promise<AsyncDispose> {
  const getScope = () => getAuthManagerV2().getLocalIdentityStatus().scope;
  const { submitter, sessions } = getChatSessions();
  const tasks = new DesktopTasks({
    creation: getChatLifecycle().creation,
    submitter,
    sessions,
    turnEvents: agentTurnEventStream,
    listPendingActions: (sessionId) =>
      runtimeInteractionCoordinator
        .snapshot(sessionId)
        .map(({ interactionKey, kind, toolName, surfaceDetails, questions, isWindowOnly }) => ({
          action_id: interactionKey,
          kind,
          tool_name: toolName,
          subject: isWindowOnly ? surfaceDetails?.title : surfaceDetails?.subject,
          questions,
        })),
    getIdentityKey: () => getScope()?.identityKey ?? '',
    workspaceModes: () => desktopControlExtensions.workspaceModes.all[0],
  });
  const ui = new UiControlService({
    driver: new WindowUiControlDriver({
      getWindows: () => windowManager.getAll(),
      isTrusted: (window) => desktopApiTrust.isTrusted(createTrustEvent(window)),
    }),
    identity: () => getScope()?.activationId,
  });
  const server = new DesktopControlServer({
    directory,
    platform: process.platform,
    runProgram,
    systemRoot: process.env.SystemRoot,
    createServer: (instance) =>
      createControlServer({
        instance,
        tools: [
          ...createTaskTools(tasks),
          ...createUiTools(ui),
          ...desktopControlExtensions.issueReporters.all.slice(0, 1).flatMap(createIssueTools),
        ],
        runForUser(work) {
          const scope = getScope();
          // Another user may have signed in just now.
          if (!scope || !isAllowed()) {
            const message = 'Nobody who allows control by other programs is signed in';
            throw new CodedError('IDENTITY_REQUIRED', { message });
          }
          return runWithChatIdentityScope(scope, work);
        },
      }),
    log: createCategoryLogger('DesktopControl'),
  });
  const close = async (): Promise<void> => {
    await server.stop();
    ui.dispose();
    tasks.dispose();
  };
  try {
    await server.start();
  } catch (error) {
    await close();
    throw error;
  }
  return close;
}
