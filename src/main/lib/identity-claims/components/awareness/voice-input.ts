import { jsonDigest } from '#main/lib/system/json-digest.ts';
import { ClaimedTable, type ClaimRow } from '../claimed-table.ts';
import type { ClaimItem, IdentityClaim } from '../component.ts';

const tableNames = ['voice_input_history', 'voice_input_hotwords'];

/** What was dictated, and the words that dictation was taught. One identity receives it, because nothing says whose it is. */
export class ClaimedVoiceInput {
  readonly items: readonly ClaimItem[];
  readonly #claim: IdentityClaim;
  readonly #tables: readonly { table: ClaimedTable; rows: readonly ClaimRow[] }[];

  constructor(claim: IdentityClaim) {
    const { source, database, isClaimant, isDirect, identityKey } = claim;
    this.#claim = claim;
    const found = tableNames.map((name) => {
      const omit = isDirect ? [] : ['id'];
      const table = new ClaimedTable(name, source.database, database.$client, { omit });
      const rows =
        isClaimant && !claim.wasClaimed('awareness', name) ? table.read('ORDER BY id') : [];
      return { table, rows };
    });
    this.#tables = found.filter(({ rows }) => rows.length > 0);
    this.items = this.#tables.map(({ table, rows }) => ({
      sourceKey: table.name,
      digest: jsonDigest([identityKey, rows]),
    }));
  }

  /** Writes the rows. A word that the identity has taught already stays as it is. */
  commit(): readonly ClaimItem[] {
    const { database, identityKey, isDirect } = this.#claim;
    const { $client } = database;
    for (const { table, rows } of this.#tables) {
      const write = isDirect ? table.updateIn($client) : table.insertInto($client, 'OR IGNORE');
      for (const row of rows) write({ ...row, identity_key: identityKey });
    }
    return this.items;
  }
}
