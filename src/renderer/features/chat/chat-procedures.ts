import type { ConversationFile, FilePreview, PreviewView } from '#shared/files/file-records.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { RpcApi, WithOptions } from '#renderer/platform/rpc/rpc-api.ts';

interface Query<Input, Output> {
  query(input: Input): Promise<Output>;
}

interface Mutation<Input, Output> {
  mutate(input: Input): Promise<Output>;
}

export interface SubChatRecord {
  id: string;
  mode: string;
  /** The key of its model; null for the one that the user prefers. */
  modelLevel: string | null;
}

export interface ChatRecord {
  id: string;
  name: string | null;
  worktreePath: string | null;
  additionalDirectories: readonly string[];
  deletedAt: Date | null;
  /** The newest first. */
  subChats: readonly SubChatRecord[];
}

export interface HistoryMessage {
  id: string;
  role: 'user' | 'assistant' | 'system';
  parts: readonly MessagePart[];
  metadata: MessageMetadata;
  createdAt: Date;
  historyContentOmitted?: true;
}

/** A stretch of a conversation, oldest message first. */
export interface HistoryPage {
  messages: readonly HistoryMessage[];
  hasMoreBefore: boolean;
  oldestSequence: number | null;
}

/** The procedures of other areas that conversations need. */
interface ChatProcedures {
  chats: {
    get: Query<{ id: string }, ChatRecord | null>;
    listMessages: Query<
      { subChatId: string; limit?: number; beforeSequence?: number },
      HistoryPage
    >;
    getOrCreateSessionDraft: Mutation<
      { forceNew?: boolean },
      { chatId: string; subChatId: string }
    >;
    /** Makes the draft a chat. The same submission again answers with the same chat. */
    create: Mutation<
      { subChatId: string; submissionId: string; name: string; directory?: string; mode: string },
      { id: string }
    >;
  };
  files: {
    /** Of a directory and everything below it, by a part of their names. */
    search: Query<
      { projectPath: string; query: string; limit: number },
      { items: { path: string; type: 'file' | 'folder' }[] }
    >;
    selectFilesAndFolders: Mutation<
      { type: 'files' | 'folders'; title?: string; multiSelect: boolean },
      { canceled: boolean; paths: { path: string }[] }
    >;
    loadPreview: Query<ConversationFile & { view: PreviewView }, FilePreview>;
    openFile: Mutation<ConversationFile, void>;
    showInFolder: Mutation<ConversationFile, void>;
  };
}

export type ChatRpc = Omit<RpcApi, keyof ChatProcedures> & WithOptions<ChatProcedures>;

export function useChatRpc(): ChatRpc {
  return useRpc() as unknown as ChatRpc;
}
