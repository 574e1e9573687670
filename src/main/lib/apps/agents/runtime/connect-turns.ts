import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { AppSkillPackageStore } from '../../host/app-skill-store.ts';
import { runWithHostIdentityLease } from '../../identity/host-identity.ts';
import type { AgentSpec } from '../definitions/agent-spec.ts';
import { AppTaskForks } from '../forks/task-forks.ts';
import { createInstalledAgentHooks, registerAgentHooks } from '../policy/agent-hooks.ts';
import { type AgentPolicyDeps, registerAgentPolicies } from '../policy/agent-policies.ts';
import { connectAgentPresentation } from '../presentation/connect-presentation.ts';
import { recordUserTurns } from '../presentation/user-turns.ts';
import { connectTaskSessions } from '../sessions/tasks/connect-tasks.ts';
import { nameInstalledApp } from '../../views/app-catalogs.ts';
import type { AgentDeps } from './environment.ts';
import type { OpenAgents } from './open-agents.ts';

/** Connects the turns in the conversations of applications with their agents, which `open` opens when needed. */
export function connectTurns(
  { host, lease, environment, log }: AgentDeps,
  skills: AppSkillPackageStore,
  open: () => OpenAgents,
): { readonly policyDeps: AgentPolicyDeps; readonly dispose: Dispose } {
  const { forks, chats } = environment;
  const { extensions } = chats;
  const isInstalled = (appId: string): boolean => host.findInstalled(appId) !== undefined;
  const assertContribution = (appId: string): void => {
    if (isInstalled(appId)) return;
    const message = 'The application of this task is not available';
    throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
  };
  const tasks = connectTaskSessions({ extensions, assertContribution }, () => open().tasks);
  const policyDeps: AgentPolicyDeps = {
    findTaskSession: tasks.findTaskSession,
    findAgent({ ownerRunId, ...session }) {
      const { owner, sessions } = open();
      const reference = { kind: 'agentDock', sessionId: session.appSessionId } as const;
      const accepted = owner.toolScopes.resolveActive(reference, ownerRunId)?.spec;
      return (accepted as AgentSpec | undefined) ?? sessions.definitionFor(session)?.spec;
    },
    nameApp(appId) {
      const app = host.findInstalled(appId);
      return app ? nameInstalledApp(appId, app.manifest) : appId;
    },
    provideContext: (request) => open().access.provideAssistantAgentContext(request),
    reportConnectorFailure: (...failure) => open().owner.reportConnectorFailure(...failure),
    skills,
    listInstalledSkills: environment.listInstalledSkills,
    findApplicationTools: environment.findApplicationTools,
    ...(environment.findConnectorTools && {
      findConnectorTools: environment.findConnectorTools,
    }),
  };
  const disposals = [
    recordUserTurns({
      ...environment,
      isInstalled,
      runAsOwner(work) {
        const fail = (error: unknown): void => {
          const fields = { error: errorMessage(error) };
          log.warn("Failed to keep the record of an agent's conversation", fields);
        };
        runWithHostIdentityLease(lease, async () => work()).catch(fail);
      },
      openAgents: open,
    }),
    connectAgentPresentation({ extensions, forks, isInstalled, log }, () => open().presentation),
    tasks.dispose,
    forks.registerDeskForks(
      new AppTaskForks(() => ({ ...open().tasks, chats: forks }), isInstalled),
    ),
    registerAgentPolicies(extensions, policyDeps),
    registerAgentHooks(extensions, createInstalledAgentHooks(host)),
  ];
  return { policyDeps, dispose: () => disposeAll(disposals) };
}
