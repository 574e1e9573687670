import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { ChatWindowBroadcast } from '#main/lib/chat-sessions/fan-out/window-broadcast.ts';
import type { ChatCreation } from '#main/lib/chat-sessions/lifecycle/chat-creation.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import type { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { IdentityEncryptionProvider } from '#main/lib/mcp/connectors/connector-encryption.ts';
import type { OrphanTask } from '#main/lib/scheduled-tasks/pause-orphaned-tasks.ts';
import type { ListedSkill } from '../slash-commands/skill-commands.ts';
import type { NewConversation } from '../slash-commands/slash-commands.ts';

/** The services of the application on which the inbound side of the channels stands. */
export interface InboundEnvironment {
  getChatSessions: () => Pick<
    ChatSessions,
    'engines' | 'extensions' | 'queue' | 'sessions' | 'submitter'
  >;
  creation: Pick<ChatCreation, 'createChat' | 'createSubChat'>;
  /** Opens a new conversation in a chat. */
  createNewSubChat: (chatId: string) => Promise<NewConversation>;
  inputs: Pick<TurnInputRepository, 'getQueueCounts' | 'getSubmission'>;
  uploads: Pick<ChatWorkspaces, 'copyToUploads'>;
  listSkills: () => Promise<readonly ListedSkill[]>;
  windows: Pick<
    ChatWindowBroadcast,
    'broadcastChatSessionUiEvent' | 'broadcastChatMessagesInvalidated'
  >;
  tools: Pick<BuiltinToolRegistry, 'registerTool'>;
  encryption: IdentityEncryptionProvider;
  /** Returns the real path of a file that may be sent into a conversation. Throws for any other file. */
  assertDeliverableFile: (
    file: string,
    source: { subChatId: string; channelId: string },
  ) => Promise<string>;
  /** Pauses the scheduled tasks for which the function returns a payload. */
  pauseOrphanedTasks: (orphan: OrphanTask) => Promise<void>;
  notifyOfPairingRequest: (senderName: string) => void;
}
