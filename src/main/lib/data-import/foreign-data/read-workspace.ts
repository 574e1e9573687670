import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import type { ImportedChat, TaskImportItem } from '../workflow/types.ts';
import { type ConversationRecord, toMessageBatches } from './messages.ts';
import {
  createArtifactResolver,
  maxCopiedWorkspaceBytes,
  type PresentedArtifact,
  resolveWorkspacePlacement,
} from './choose-placement.ts';

export type AddIssue = (issue: ImportItemIssue) => void;

/** A task with one conversation, of which the messages have been read. */
export interface LoadedConversation {
  chat: Omit<ImportedChat, 'workspaceSourceKey' | 'subChats'>;
  subChatSourceKey: string;
  records: readonly ConversationRecord[];
}

interface ForeignConversation {
  artifacts: readonly PresentedArtifact[];
  /** Returns undefined, after adding an issue, if there is nothing to import. */
  load: (addIssue: AddIssue) => Promise<LoadedConversation | undefined>;
}

interface ForeignWorkspace {
  sourceKey: string;
  name: string;
  /** Null for the conversations that have no folder. */
  cwd: string | null;
  conversations: readonly ForeignConversation[];
  /** True if something else works in the folder too, such as a schedule. */
  isNeeded?: boolean;
  /** Returns whether the other program has created the folder for its tasks. It gets a path without links. */
  isManaged: (directory: string) => boolean;
}

/** Reads the conversations of a folder. The folder itself comes only if something needs it. */
export async function* readWorkspace(
  { sourceKey, name, cwd, conversations, isNeeded = false, isManaged }: ForeignWorkspace,
  signal: AbortSignal,
): AsyncGenerator<TaskImportItem> {
  const issues: ImportItemIssue[] = [];
  const addIssue: AddIssue = (issue) => void issues.push(issue);
  const artifacts = conversations.flatMap((conversation) => conversation.artifacts);
  const options = { isManaged, maxWorkspaceBytes: maxCopiedWorkspaceBytes, signal, addIssue };
  let showFiles: ReturnType<typeof createArtifactResolver> | undefined;
  async function* begin(): AsyncGenerator<TaskImportItem> {
    if (showFiles) return;
    const placement = await resolveWorkspacePlacement(cwd, artifacts, options);
    showFiles = createArtifactResolver(placement, addIssue);
    yield { kind: 'workspace', workspace: { sourceKey, name, placement } };
  }
  if (isNeeded) yield* begin();
  for (const conversation of conversations) {
    signal.throwIfAborted();
    const loaded = await conversation.load(addIssue);
    if (loaded) {
      yield* begin();
      const { chat, subChatSourceKey, records } = loaded;
      const { createdAt, updatedAt, sourceId } = chat;
      const subChats = [{ sourceKey: subChatSourceKey, sourceId, createdAt, updatedAt }];
      yield { kind: 'chat', chat: { ...chat, workspaceSourceKey: sourceKey, subChats } };
      const files = await showFiles!(conversation.artifacts);
      yield* toMessageBatches({ subChatSourceKey, records, startedAt: createdAt, files });
    }
    yield* toIssueItems(issues.splice(0));
  }
  yield* toIssueItems(issues);
}

export function toIssueItems(issues: readonly ImportItemIssue[]): TaskImportItem[] {
  return issues.map((issue) => ({ kind: 'issue', issue }));
}
