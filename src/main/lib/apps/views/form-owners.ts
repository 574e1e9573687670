import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { deskComponentBinding } from '#main/lib/data/chats/managed-conversations.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import type { McpClientPool } from '#main/lib/mcp/servers/client-pool.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { agentAcceptanceSchema } from '../agents/response-model.ts';
import { A2uiOwners } from './a2ui-owners.ts';

const executionOwner = z.object({
  appId: z.string().min(1),
  appSessionId: z.string().min(1),
  agent: agentAcceptanceSchema,
});
const componentBinding = z.object({ appId: z.string().min(1) });

type SessionCheck = ConstructorParameters<typeof A2uiOwners>[0]['assertSessionAvailable'];

const refuseSession: SessionCheck = () => {
  const message = 'The session of the application is not available';
  throw new AgentCapabilityError('CAPABILITY_REVOKED', message);
};
let assertSessionAvailable = refuseSession;

/** Sets who knows whether a session of an application's agent still shows what it sends. */
export function provideFormSessions(check: SessionCheck): Dispose {
  assertSessionAvailable = check;
  return () => {
    if (assertSessionAvailable === check) assertSessionAvailable = refuseSession;
  };
}

/** Finds the application of a task by the marks that the task carries. */
export function createFormOwners(pool: Pick<McpClientPool, 'getConnected'>): A2uiOwners {
  return new A2uiOwners({
    findClient: (name) =>
      pool.getConnected(requireChatIdentityScope()).find((client) => client.name === name),
    assertSessionAvailable: (owner) => assertSessionAvailable(owner),
    findConversationOwner(subChatId) {
      const mark = agentExecutionOwner.read(getSubChatById(subChatId)?.chat);
      if (mark === undefined) return undefined;
      const { appSessionId: sessionId, ...owner } = executionOwner.parse(mark);
      return { ...owner, sessionId };
    },
    findDeskBinding(subChatId, { appId }) {
      const read = (): unknown => {
        const chat = getSubChatById(subChatId)?.chat;
        return chat && !chat.deletedAt ? deskComponentBinding.read(chat) : undefined;
      };
      const binding = read();
      if (componentBinding.safeParse(binding).data?.appId !== appId) return undefined;
      return {
        assertCurrent() {
          if (isDeepStrictEqual(read(), binding)) return;
          throw new Error('A2UI application conversation is no longer available');
        },
      };
    },
  });
}
