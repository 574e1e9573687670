import { createHash } from 'node:crypto';
import path from 'node:path';
import type { ClaimRow } from '../claimed-table.ts';
import type { IdentityClaim } from '../component.ts';
import type { Pacer } from '../paced-check.ts';
import { sharedWorkspaces } from '../workspaces/chat-directories.ts';
import { claimedFolders } from '../workspaces/claimed-folders.ts';
import type { ChatRecord, ChatSource, RecordTable } from './chat-source.ts';
import { claimReferences } from './claimed-references.ts';
import { type ChatClaimTable, visitChatWorkspaceLifecycleReferences } from './file-references.ts';
import { ChatInventoryTiming } from './inventory-timing.ts';
import { createPathFilter, ReferenceRewriter, type TextFilter } from './reference-rewriter.ts';
import { settleClaimedRow, withFormerWorkspace } from './settle-rows.ts';

/** A chat of the old database on its way to an identity. */
export interface ClaimedChat {
  readonly id: string;
  /** The folder in which the chat worked. */
  readonly workspace: string;
  /** The ids under which the engine has stored its conversations. */
  readonly sessionIds: readonly string[];
  /** The chat's own row as the identity receives it, but for its projects. */
  readonly row: ClaimRow;
  /** Covers the chat and everything that belongs to it. */
  readonly digest: string;
  /** Returns another row of the chat as the identity receives it. */
  readonly convert: (record: ChatRecord) => ClaimRow;
}

/** Reads the chats once, and claims the files that they refer to. */
export async function readClaimedChats(
  claim: IdentityClaim,
  source: ChatSource,
  pacer: Pacer,
): Promise<ClaimedChat[]> {
  const folders = claimedFolders(claim);
  const { userData } = claim.source.roots;
  const pasted = path.join(userData, 'devizovev-sessions');
  const mayChange = createPathFilter([...folders.sourceForms, pasted]);
  const rows = source.readChats(claim.chatIds);
  const timing = new ChatInventoryTiming(claim.jobId, rows.length);
  const chats: ClaimedChat[] = [];
  try {
    for (const chat of rows) {
      const id = String(chat.id);
      const { references, ...facts } = await inspectChat(chat, source, mayChange, pacer);
      const { files, missing } = await claimReferences(claim, folders, id, references);
      const moveText = (text: string): string => folders.move(text);
      const rewriter = new ReferenceRewriter({ mayChange, moveText, files, missing });
      const row = rewriter.rewrite('chats', { ...chat, identity_key: claim.identityKey });
      chats.push({
        id,
        ...facts,
        workspace: readWorkspace(claim, chat),
        row: { ...row, ext: withFormerWorkspace(row, chat.worktree_path) },
        convert({ table, row: found }) {
          const moved = hasReferences(table) ? rewriter.rewrite(table, found) : found;
          return settleClaimedRow(table, moved, claim.isDirect);
        },
      });
      timing.progress(chats.length);
    }
  } finally {
    timing.finish();
  }
  return chats;
}

/** Reads everything that belongs to a chat, and returns what is needed before it can be converted. */
async function inspectChat(
  chat: ClaimRow,
  source: ChatSource,
  mayChange: TextFilter,
  pacer: Pacer,
): Promise<Pick<ClaimedChat, 'digest' | 'sessionIds'> & { references: ReadonlySet<string> }> {
  const references = new Set<string>();
  const sessionIds: string[] = [];
  const hash = createHash('sha256').update(JSON.stringify(chat));
  const inspect = (table: ChatClaimTable, row: ClaimRow): void => {
    if (!Object.values(row).some(mayChange)) return;
    visitChatWorkspaceLifecycleReferences(table, row, (file) => references.add(file));
  };
  inspect('chats', chat);
  for (const { table, row } of source.readRecords(chat.id)) {
    if (pacer.isDue) await pacer.pause();
    hash.update(JSON.stringify(row));
    if (hasReferences(table)) inspect(table, row);
    const { session_id: sessionId } = row;
    if (table === 'sub_chats' && typeof sessionId === 'string') sessionIds.push(sessionId);
  }
  return { references, sessionIds, digest: hash.digest('hex') };
}

function hasReferences(table: RecordTable): table is RecordTable & ChatClaimTable {
  return table === 'sub_chats' || table === 'messages' || table === 'agent_turn_inputs';
}

function readWorkspace({ source }: IdentityClaim, chat: ClaimRow): string {
  const project = source.database.prepare('SELECT path FROM projects WHERE id = ?').pluck();
  const folder = chat.worktree_path ?? (chat.project_id && project.get(chat.project_id));
  const { sdkRoot } = source.roots;
  return typeof folder === 'string'
    ? folder
    : path.join(sharedWorkspaces(sdkRoot), String(chat.id));
}
