import * as z from 'zod';
import type { ExecutionIdentity } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import type { SessionReference } from '#shared/apps/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import {
  type AgentAcceptanceSnapshot,
  agentAcceptanceSchema,
  type AgentInputItem,
  agentInputItemSchema,
} from '../../response-model.ts';

const maxAttachments = 32;

const ownerSchema = z.strictObject({
  appId: z.string().min(1),
  agent: agentAcceptanceSchema,
  appSessionId: z.string().min(1),
});

/** A session of an application's own agent, as the application's code and the windows name it. */
interface AgentDockSession extends SessionReference {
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
  resolveTarget: (session: AgentDockSession) => ExecutionIdentity | undefined,
): { readonly session: AgentDockSession } | null {
  const fields = ext === null ? undefined : parseJson(ext);
  if (!isRecord(fields) || fields.awarenessDisabled !== true) return null;
  const { data } = ownerSchema.safeParse(fields.agentExecutionOwner);
  if (!data) return null;
  const { appId, agent, appSessionId: sessionId } = data;
  const session: AgentDockSession = { kind: 'agentDock', appId, sessionId, agent };
  try {
    const target = resolveTarget(session);
    return target?.chatId === chatId && target.subChatId === subChatId ? { session } : null;
  } catch {
    return null;
  }
}

interface ConversationAttachment {
  readonly kind: string;
  readonly mediaType: string;
  readonly base64Data: string;
  readonly filename: string;
}

/** Adds the files that the user has attached to what an agent is asked. */
export function appendConversationAttachments({
  input,
  attachments = [],
}: {
  readonly input: string | readonly AgentInputItem[];
  readonly attachments?: readonly ConversationAttachment[];
}): string | readonly AgentInputItem[] {
  if (attachments.length === 0) return input;
  if (attachments.length > maxAttachments) throw new Error('Too many conversation attachments');
  const toMessage = (content: readonly object[]): AgentInputItem =>
    agentInputItemSchema.parse({ type: 'message', role: 'user', content });
  const files = attachments.map(({ kind, mediaType, base64Data, filename }) => ({
    type: kind === 'image' ? 'input_image' : 'input_file',
    source: { type: 'url', url: `data:${mediaType};base64,${base64Data}` },
    filename,
  }));
  const isBlank = typeof input === 'string' && input.trim() === '';
  const said =
    typeof input === 'string' ? [toMessage([{ type: 'input_text', text: input }])] : input;
  return [...(isBlank ? [] : said), toMessage(files)];
}
