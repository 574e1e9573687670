import * as z from 'zod';
import type { ExecutionIdentity } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import type { SessionReference } from '#shared/apps/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { type AgentAcceptanceSnapshot, agentAcceptanceSchema } from '../../response-model.ts';

const ownerSchema = z.strictObject({
  appId: z.string().min(1),
  agent: agentAcceptanceSchema,
  appSessionId: z.string().min(1),
});

/** A session of an application's own agent, as the application's code and the windows name it. */
interface OwnAgentSession extends SessionReference {
  readonly kind: 'agentDock';
  readonly appId: string;
  readonly agent: AgentAcceptanceSnapshot;
}

/**
 * Returns the session whose agent works in a chat, or null for any other chat. `resolveTarget` returns the conversation
 * in which the session runs, so that a copied mark does not open a second one.
 */
export function readAgentDockChatBinding(
  { ext, chatId, subChatId }: ExecutionIdentity & { readonly ext: string | null },
  resolveTarget: (session: OwnAgentSession) => ExecutionIdentity | undefined,
): { readonly session: OwnAgentSession } | null {
  const fields = ext === null ? undefined : parseJson(ext);
  if (!isRecord(fields) || fields.awarenessDisabled !== true) return null;
  const { data } = ownerSchema.safeParse(fields.agentExecutionOwner);
  if (!data) return null;
  const { appId, agent, appSessionId: sessionId } = data;
  const session: OwnAgentSession = { kind: 'agentDock', appId, sessionId, agent };
  try {
    const target = resolveTarget(session);
    return target?.chatId === chatId && target.subChatId === subChatId ? { session } : null;
  } catch {
    return null;
  }
}
