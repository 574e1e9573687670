import { sha256Hex } from '#main/lib/system/digest.ts';
import { ClaimedTable, type ClaimRow } from '../claimed-table.ts';
import type { ClaimItem, IdentityClaim } from '../component.ts';

/** The journal entries that an identity receives: those about its conversations, and for one identity all others. */
export class ClaimedNudgeLogs {
  readonly items: readonly ClaimItem[];
  readonly #claim: IdentityClaim;
  readonly #table: ClaimedTable;
  readonly #rows: readonly ClaimRow[];

  constructor(claim: IdentityClaim) {
    const { source, database, identityKey, chatIds, isClaimant } = claim;
    this.#claim = claim;
    this.#table = new ClaimedTable('nudge_logs', source.database, database.$client, {
      missingColumn: 'CLAIM_MEMORY_LOG_SCHEMA_UNSUPPORTED',
    });
    const findChat = source.database
      .prepare<[unknown], string>('SELECT chat_id FROM sub_chats WHERE id = ?')
      .pluck();
    this.#rows = this.#table.read('ORDER BY id').filter((row) => {
      const chatId = row.sub_chat_id === null ? undefined : findChat.get(row.sub_chat_id);
      const isOwn = chatId === undefined ? isClaimant : chatIds.has(chatId);
      return isOwn && row.identity_key === null && !claim.wasClaimed('awareness', toKey(row));
    });
    this.items = this.#rows.map((row) => {
      const digest = sha256Hex(JSON.stringify(this.#table.columns.map((column) => row[column])));
      return { sourceKey: toKey(row), digest: sha256Hex(JSON.stringify([identityKey, digest])) };
    });
  }

  /** Writes the entries. */
  commit(): readonly ClaimItem[] {
    const { database, identityKey, isDirect } = this.#claim;
    const { $client } = database;
    const write = isDirect ? this.#table.updateIn($client) : this.#table.insertInto($client);
    for (const row of this.#rows) write({ ...row, identity_key: identityKey });
    return this.items;
  }
}

function toKey({ id }: ClaimRow): string {
  return `nudge_logs/${String(id)}`;
}
