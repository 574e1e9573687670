import type { AgentExecutionConversations } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { hasKeptText } from '#main/lib/data/drafts/kept-texts.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { nameOfAgentInputEdit } from '#shared/chats/kept-texts.ts';
import type { AppSkillPackageStore } from '../../host/app-skill-store.ts';
import { runWithHostIdentityLease } from '../../identity/host-identity.ts';
import type { AppAgentDatabaseManager } from '../database/database-manager.ts';
import type { AgentDefinitionRepository } from '../definitions/definition-repository.ts';
import type { AgentOwner } from '../owner/agent-owner.ts';
import type { RequestLimit } from '../request-limit.ts';
import type { AgentBinding } from '../response-model.ts';
import { AgentResponseService } from '../responses/response-service.ts';
import { isScheduledRunBinding } from '../schedules/scheduled-runs.ts';
import { readSessionTitle } from '../sessions/management/session-management.ts';
import type { AgentDeps } from './environment.ts';

interface Sources {
  readonly databases: AppAgentDatabaseManager;
  readonly definitions: AgentDefinitionRepository;
  readonly conversations: AgentExecutionConversations;
  readonly skills: AppSkillPackageStore;
  readonly owner: AgentOwner;
  readonly limit: RequestLimit;
  /** Throws once the worker that has asked is gone. */
  readonly assertBindingUsable: (binding: AgentBinding) => void;
}

/** Returns what the agents of an identity's applications answer. */
export function openResponses(
  { host, lease, log }: AgentDeps,
  { databases, definitions, conversations, skills, owner, limit, assertBindingUsable }: Sources,
): AgentResponseService {
  return new AgentResponseService({
    databases: { forApp: (appId) => databases.forApp(appId) },
    owner,
    limit,
    ensureConversation({ appId, appSessionId, agent }) {
      const title = readSessionTitle(databases.forApp(appId), appSessionId);
      return conversations.ensure({ appId, appSessionId, agent, title });
    },
    readAgentSpec(appId, { id: agentId, version: agentVersion, digest: agentDigest }) {
      const definition = definitions.resolve({ appId, agentId, agentVersion, agentDigest });
      if (definition) return definition.spec;
      throw new AgentCapabilityError('AGENT_HANDLE_REVOKED', 'The agent is no longer known');
    },
    async resolveSkills(appId, agentId, capabilities) {
      const resolved = await skills.resolve(appId, agentId, capabilities as never);
      return { skills: resolved.skills, hostSkills: resolved.hostSkills };
    },
    assertBindingUsable(binding) {
      if (!isScheduledRunBinding(binding)) assertBindingUsable(binding);
    },
    assertAppActive(appId) {
      if (host.findInstalled(appId)) return;
      throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The application is not available');
    },
    isCorrected(inputId) {
      try {
        const name = nameOfAgentInputEdit(inputId);
        return runWithHostIdentityLease(lease, () => hasKeptText(name));
      } catch {
        // The user has left, or is switching accounts. What started now would be cut off.
        return true;
      }
    },
    log,
  });
}
