import path from 'node:path';
import * as z from 'zod';
import type { ManagedPolicy } from '#main/lib/chat-sessions/environment/managed-policies.ts';
import { neutralizeHostTags } from '#main/lib/chat-sessions/prompt/host-tags.ts';
import type { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { projectRegisteredAgentComposerCapabilities } from '#main/lib/extensions/skill-references/registered-agent-skills.ts';
import { activeSkillDirectoryStore } from '#main/lib/extensions/skills/active-skill-directories.ts';
import { selfControlConnectorName } from '#shared/app-connectors/self-control-tools.ts';
import type { AgentConnectorFailure } from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { createAppServerName } from '../../constants.ts';
import type { AgentSpec } from '../definitions/agent-spec.ts';
import {
  type AgentProfileDeps,
  type AgentSessionIdentity,
  describeAgentCapabilities,
  resolveAgentPolicy,
  selectAgentHostSkills,
} from './agent-profile.ts';

/** A task that an application has opened for the user. */
interface TaskSession extends AgentSessionIdentity {
  /** Unset if the host's own agent answers. */
  readonly spec?: AgentSpec;
}

export interface AgentPolicyDeps extends AgentProfileDeps {
  /**
   * Returns the agent that a session has accepted, or the one that a run was accepted with. Returns undefined if the
   * session is gone.
   */
  readonly findAgent: (
    request: AgentSessionIdentity & { readonly ownerRunId?: string | undefined },
  ) => AgentSpec | undefined;
  readonly findTaskSession?: (subChatId: string) => TaskSession | undefined;
  /** Returns the application's name in the language of the interface. */
  readonly nameApp: (appId: string) => string;
  /** Tells the application that its agent has to do without a server. */
  readonly reportConnectorFailure?: (ownerRunId: string, failure: AgentConnectorFailure) => void;
  /** Asks the application what its agent should know now. */
  readonly provideContext: (
    request: AgentSessionIdentity & { readonly version: string; readonly signal: AbortSignal },
  ) => Promise<string | undefined>;
}

interface Session extends AgentSessionIdentity {
  /** Returns undefined if the host's own agent answers. Throws if the application's agent is gone. */
  readonly readSpec: (ownerRunId: string | undefined) => AgentSpec | undefined;
}

const executionOwnerSchema = z.object({
  appId: z.string().min(1),
  appSessionId: z.string().min(1),
  agent: z.discriminatedUnion('source', [
    z.object({ source: z.literal('host') }),
    z.object({ source: z.literal('app'), id: z.string().min(1) }),
  ]),
});

/**
 * Returns the skills and sub-agents that the user can mention in a conversation with an application's own agent. Returns
 * null for any other conversation, where no such limits apply.
 */
export async function readMentionableCapabilities(
  conversation: { readonly chatId: string; readonly subChatId: string },
  deps: Pick<AgentPolicyDeps, 'findAgent' | 'findTaskSession' | 'skills' | 'listInstalledSkills'>,
) {
  const session = findSession(conversation, deps);
  const spec = session?.readSpec(undefined);
  if (!session || !spec) return null;
  return projectRegisteredAgentComposerCapabilities(
    await describeAgentCapabilities(session.appId, spec, deps),
  );
}

/**
 * With these tools an agent sees and steers the user's other tasks. An application, which gets its agent's answers, would
 * read them too.
 */
const toolsForOtherTasks = ['nuvikwork_task_*', `${selfControlConnectorName}__*`].map(
  (name) => builtinToolPrefix + name,
);

/** Gives the turns in conversations of applications the agents, tools and skills that their applications declare. */
export function registerAgentPolicies(
  { managedPolicies, plugins, prepareHooks, scopes }: TurnExtensions,
  deps: AgentPolicyDeps,
): Dispose {
  const disposals = [
    managedPolicies.register({
      async resolvePolicy(request) {
        const session = findSession(request, deps);
        if (!session) return undefined;
        // Its messages stay in the history, so it steers the agent even when the user writes.
        const steeredBy = deps.nameApp(session.appId);
        const spec = session.readSpec(request.ownerRunId);
        if (!spec) return { ...(await createHostAgentPolicy(session, request, deps)), steeredBy };
        const { ownerRunId } = request;
        const policy = await resolveAgentPolicy(session, spec, deps, (failure) => {
          if (ownerRunId !== undefined) deps.reportConnectorFailure?.(ownerRunId, failure);
        });
        const disallowedTools = [...(policy.disallowedTools ?? []), ...toolsForOtherTasks];
        return { ...policy, disallowedTools, steeredBy };
      },
      resolveExecutionConstraints(request) {
        const session = findSession(request, deps);
        if (!session) return undefined;
        const { appId, appSessionId } = session;
        return {
          assertCurrent() {
            const current = findSession(request, deps);
            if (current?.appId === appId && current.appSessionId === appSessionId) return;
            const message = 'App Session execution target changed';
            throw new AgentCapabilityError('CAPABILITY_REVOKED', message);
          },
        };
      },
    }),
    plugins.register(({ policy: { application } }) => async () => {
      const skills = [...(application?.agent?.skills ?? [])];
      const isEmpty = skills.length === 0;
      return { plugins: isEmpty ? [] : [{ name: application!.serverName, skills }], errorCount: 0 };
    }),
    scopes.register(({ subChatId, policy: { application } }) => {
      for (const { file } of application?.agent?.skills ?? []) {
        activeSkillDirectoryStore.activate(subChatId, path.dirname(file));
      }
      return () => {};
    }),
    prepareHooks.register(async ({ policy: { application }, signal }) => {
      if (!application?.agent) return {};
      const { appId, sessionId: appSessionId, agent } = application;
      const { id, version } = agent;
      const context = await deps.provideContext({ appId, appSessionId, version, signal });
      if (!context) return {};
      const title = `NKAPP dynamic context for app ${JSON.stringify(appId)} and profile ${JSON.stringify(id)}`;
      return { reminderText: `${title}:\n${neutralizeHostTags(context)}` };
    }),
  ];
  return () => disposeAll(disposals);
}

/**
 * The host's agent works as usual, but not on the user's other tasks. When the application asks, it gets no more skills
 * than an agent of the application's own would.
 */
async function createHostAgentPolicy(
  { appId, appSessionId }: AgentSessionIdentity,
  { ownerRunId }: { readonly ownerRunId?: string | undefined },
  { listInstalledSkills }: Pick<AgentPolicyDeps, 'listInstalledSkills'>,
): Promise<ManagedPolicy> {
  const serverName = createAppServerName(appId);
  const policy = {
    application: { appId, sessionId: appSessionId, serverName },
    disallowedTools: toolsForOtherTasks,
  };
  if (ownerRunId === undefined) return policy;
  const skills = selectAgentHostSkills(undefined, await listInstalledSkills());
  return { ...policy, skills: [...new Set(skills.map(({ name }) => name))] };
}

function findSession(
  { chatId, subChatId }: { readonly chatId: string; readonly subChatId: string },
  { findAgent, findTaskSession }: Pick<AgentPolicyDeps, 'findAgent' | 'findTaskSession'>,
): Session | undefined {
  const stored = agentExecutionOwner.read(getChatRow(chatId));
  if (stored === undefined) {
    const session = findTaskSession?.(subChatId);
    return session && { ...session, readSpec: () => session.spec };
  }
  const { data: owner } = executionOwnerSchema.safeParse(stored);
  if (!owner) {
    throw new AgentCapabilityError('STORAGE_CORRUPTED', 'AGENT_EXECUTION_IDENTITY_INVALID');
  }
  const { appId, appSessionId, agent } = owner;
  return {
    appId,
    appSessionId,
    readSpec(ownerRunId) {
      if (agent.source === 'host') return undefined;
      const spec = findAgent({ appId, appSessionId, ownerRunId });
      if (spec?.id === agent.id) return spec;
      throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Session not found');
    },
  };
}
