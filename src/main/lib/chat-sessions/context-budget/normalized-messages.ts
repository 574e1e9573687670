import type { HistoryMessage } from './micro-compaction.ts';

/** The parts of a turn's input that cannot be left out. */
export interface RequiredInput {
  systemPrompt?: string;
  attachments?: readonly {
    id: string;
    description: string;
    representation: 'path-reference' | 'inline';
    estimatedTokens: number;
  }[];
  currentUserMessage: string;
}

interface NormalizedMessage extends HistoryMessage {
  id: string;
  kind: 'system-prompt' | 'history' | 'attachment' | 'current-user';
  required: boolean;
  originalIndex?: number;
  attachmentTokens?: number;
}

/** Changes whenever `estimateTokens` would give different results. */
export const estimatorVersion = 'utf8-bytes-v1';
const tokensPerMessage = 4;

/** Lists everything that a turn sends, in order. Empty texts get no entry. */
export function buildNormalizedMessages(
  input: RequiredInput,
  history: readonly (HistoryMessage & { originalIndex?: number })[],
): NormalizedMessage[] {
  const pastMessages = history.map(
    ({ role, content, originalIndex }, position): NormalizedMessage => {
      const index = originalIndex ?? position;
      return {
        id: `history:${index}`,
        role,
        content,
        kind: 'history',
        required: false,
        originalIndex: index,
      };
    },
  );
  const attachments = (input.attachments ?? []).map(
    ({ id, description, representation, estimatedTokens }): NormalizedMessage => ({
      id: `attachment:${id}`,
      role: 'user',
      content: description,
      kind: 'attachment',
      required: true,
      attachmentTokens:
        representation === 'path-reference' ? 0 : Math.max(0, Math.ceil(estimatedTokens)),
    }),
  );
  return [
    ...requiredEntry('system-prompt', 'system', input.systemPrompt),
    ...pastMessages,
    ...attachments,
    ...requiredEntry('current-user', 'user', input.currentUserMessage),
  ];
}

/** Counts three UTF-8 bytes as one token, which is about right for Chinese and cautious for English. */
export function estimateTokens(
  messages: readonly Pick<NormalizedMessage, 'content' | 'attachmentTokens'>[],
): number {
  return messages.reduce(
    (sum, { content, attachmentTokens = 0 }) =>
      sum + tokensPerMessage + Math.ceil(Buffer.byteLength(content) / 3) + attachmentTokens,
    0,
  );
}

function requiredEntry(
  kind: NormalizedMessage['kind'],
  role: HistoryMessage['role'],
  content: string | undefined,
): NormalizedMessage[] {
  return content ? [{ id: kind, role, content, kind, required: true }] : [];
}
