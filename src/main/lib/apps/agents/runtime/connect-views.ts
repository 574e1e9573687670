import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { deskComponentBinding } from '#main/lib/data/chats/managed-conversations.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import type { AppLinks } from '#main/lib/desktop/deep-links/routes.ts';
import type { OpenedTask } from '#shared/apps/alerts.ts';
import type { SessionReference } from '#shared/apps/errors.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import { createInstallationRevision } from '../../constants.ts';
import { AppAgentAccess } from '../../host/app-agent-access.ts';
import type { CaptureSession } from '../../host/desk-component-runtime.ts';
import type { InstalledApp } from '../../host/installed-app.ts';
import { runWithHostIdentityLease } from '../../identity/host-identity.ts';
import { provideFormSessions } from '../../views/form-owners.ts';
import { provideViewSessions } from '../../views/operations/app-sessions.ts';
import { captureNkappSessionContext } from '../../views/session-views.ts';
import { type AgentPolicyDeps, readMentionableCapabilities } from '../policy/agent-policies.ts';
import { followActiveSession } from '../presentation/active-session.ts';
import { provideAgentConversationView } from '../presentation/conversation-view.ts';
import type { AgentDeps } from './environment.ts';
import type { OpenAgents } from './open-agents.ts';

const linkTimeoutMs = 30_000;

/** Connects windows, the views in them and links with the sessions of applications, which `open` opens when needed. */
export function connectViews(
  deps: AgentDeps,
  policyDeps: AgentPolicyDeps,
  open: () => OpenAgents,
): {
  readonly links: AppLinks;
  readonly captureSession: CaptureSession;
  readonly dispose: Dispose;
} {
  const { host, lease } = deps;
  const access = new AppAgentAccess(deps);
  const findTask = (appId: string, sessionId: string): OpenedTask | undefined =>
    runWithHostIdentityLease(lease, () => {
      const { reference, target } = open().tasks.bindings.findBinding(sessionId, false) ?? {};
      if (!target || reference?.appId !== appId || reference.kind === 'native') return undefined;
      return { chatId: target.chatId, kind: reference.kind };
    });
  const disposals = [
    announceActiveSession(deps, access, open),
    provideAgentConversationView({
      watchInputs: (...view) => open().inputQueues.watch(...view),
      changeInputs: (...change) => open().inputQueues.change(...change),
      readMentionable: (conversation) => readMentionableCapabilities(conversation, policyDeps),
    }),
    provideViewSessions({
      findTask,
      findSession: (appId, subChatId) =>
        runWithHostIdentityLease(lease, () => {
          const session = open().tasks.bindings.fromNative(subChatId);
          if (session?.appId !== appId) return undefined;
          return { kind: session.kind, sessionId: session.sessionId };
        }),
    }),
    provideFormSessions(({ sessionId: appSessionId, ...owner }) =>
      open().runtime.assertSessionAvailableForPresentation({ ...owner, appSessionId }),
    ),
  ];
  return {
    links: {
      findTaskId: (appId, sessionId) =>
        host.findInstalled(appId) && findTask(appId, sessionId)?.chatId,
      async open({ appId, sessionId, ...request }) {
        const app = host.findInstalled(appId);
        if (!app) return;
        host.assertUserEntry(appId);
        const { installationId } = app;
        const target = { ...describeRevision(app), installationId, request, sessionId };
        try {
          await access.openInstalled(target, AbortSignal.timeout(linkTimeoutMs));
        } catch (error) {
          // Most applications have nothing to add to what the window shows.
          if (!hasErrorCode(error, 'TARGET_NOT_FOUND')) throw error;
        }
      },
    },
    async captureSession(appId, context) {
      if (!belongsToApplication(context.chat.id)) return {};
      const { bindings } = open().tasks;
      return captureNkappSessionContext(appId, context, {
        findBoundSession: (subChatId) => bindings.findByChat(subChatId),
        async resolveIdentity(caller, session) {
          const known = session && bindings.reference(session.sessionId);
          if (known?.appId !== caller) return undefined;
          const { kind, sessionId } = known;
          return { kind, sessionId, boundSubChatId: bindings.identity(known)?.subChatId };
        },
      });
    },
    dispose: () => disposeAll(disposals),
  };
}

/** Tells applications which of their sessions the user has open. */
function announceActiveSession(
  { host, lease, environment, log }: AgentDeps,
  access: AppAgentAccess,
  open: () => OpenAgents,
): Dispose {
  return followActiveSession({
    viewed: environment.viewedConversation,
    findSession: (subChatId) =>
      runWithHostIdentityLease(lease, () => {
        if (!belongsToApplication(subChatId)) return undefined;
        const { appId, ...session } = open().tasks.bindings.fromNative(subChatId) ?? {};
        return appId === undefined ? undefined : { ...(session as SessionReference), appId };
      }),
    onMainStarted: (listener) =>
      host.onWorkerEvent(({ event }) => {
        if (event.type !== 'worker.ready' || event.identity.role !== 'app') return;
        listener(event.identity.appId);
      }),
    notify(appId, session) {
      const app = host.findInstalled(appId);
      if (!app) return;
      const snapshot = { session };
      access.notifyActiveAgentSession(describeRevision(app), snapshot).catch((error: unknown) => {
        log.debug('Failed to name the open session', { appId, error: errorMessage(error) });
      });
    },
  });
}

/** Tells from the task alone whether an application has opened it, or works there with its agent. */
function belongsToApplication(subChatId: string): boolean {
  const chat = getSubChatById(subChatId)?.chat;
  return (agentExecutionOwner.read(chat) ?? deskComponentBinding.read(chat)) !== undefined;
}

function describeRevision({ appId, operationId }: InstalledApp) {
  return { appId, installationRevision: createInstallationRevision(operationId) };
}
