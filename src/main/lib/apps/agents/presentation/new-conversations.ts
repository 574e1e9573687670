import type {
  AgentExecutionConversations,
  ExecutionIdentity,
} from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { listAgentTasks } from '#main/lib/data/sidebar/sidebar-tasks.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { AssembledAgentDefinition } from '../definitions/assemble-spec.ts';
import type { AppAgentSession } from '../sessions/own-agent/agent-sessions.ts';
import type { SessionCreationRepository } from '../sessions/own-agent/session-store.ts';

interface Deps {
  readonly findInstalled: (appId: string) => { readonly installationId: string } | undefined;
  /** Describes the main agents of applications by asking their code. */
  readonly source: {
    /** Returns undefined if the host's agent answers for the application. */
    readonly resolveDefinition: (
      appId: string,
      request: { readonly purpose: 'create'; readonly kind: 'agentDock'; readonly state: null },
    ) => Promise<AssembledAgentDefinition | undefined>;
    readonly assertDefinitionCurrent: (definition: AssembledAgentDefinition) => void;
  };
  readonly sessions: Pick<SessionCreationRepository, 'createBound'>;
  readonly conversations: Pick<AgentExecutionConversations, 'ensure'>;
}

/** Opens conversations with the agents of applications for the user. */
export class NewAgentConversations {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns an empty conversation with the application's main agent. A repeated request gets the same one. */
  async start(appId: string, clientRequestId: string): Promise<Pick<ExecutionIdentity, 'chatId'>> {
    // A conversation is named after its first message.
    const unused = listAgentTasks()
      .get(appId)
      ?.find(({ name }) => name === null);
    if (unused) return { chatId: unused.id };
    const { chatId } = await this.open(appId, { clientRequestId, startedBy: 'user' });
    return { chatId };
  }

  /** Creates a session of the application's main agent, and its conversation. `title` names the conversation. */
  async open(
    appId: string,
    {
      clientRequestId,
      startedBy,
      title,
    }: {
      readonly clientRequestId: string;
      readonly startedBy: 'user' | 'schedule';
      readonly title?: string;
    },
  ): Promise<ExecutionIdentity & { readonly session: AppAgentSession }> {
    const { findInstalled, source, sessions, conversations } = this.#deps;
    const app = findInstalled(appId);
    if (!app) {
      const message = 'The application is not available';
      throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
    }
    const request = { purpose: 'create', kind: 'agentDock', state: null } as const;
    const definition = await source.resolveDefinition(appId, request);
    const assertCurrent = (): void => {
      if (definition) source.assertDefinitionCurrent(definition);
    };
    const session = sessions.createBound(
      { clientRequestId, state: null },
      { appId, assertCurrent },
      {
        requestDigest: canonicalJsonDigest({ appId, startedBy }),
        installationId: app.installationId,
        ...(definition && { definition }),
      },
    );
    const { id: appSessionId, agent } = session;
    const target = await conversations.ensure({ appId, agent, appSessionId, title });
    return { chatId: target.chatId, subChatId: target.subChatId, session };
  }
}

let provided: { readonly get: () => NewAgentConversations } | undefined;

/** Lets the user start conversations with the applications of the signed-in identity. */
export function provideAgentConversations(get: () => NewAgentConversations): Dispose {
  const registration = { get };
  provided = registration;
  return () => {
    if (provided === registration) provided = undefined;
  };
}

export function getAgentConversations(): NewAgentConversations {
  if (provided) return provided.get();
  throw new AgentCapabilityError('RUNTIME_UNAVAILABLE', 'The applications have not started');
}
