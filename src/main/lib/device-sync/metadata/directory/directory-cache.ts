import { prepared, writeTransaction } from '#main/lib/data/db/database.ts';
import type { DirectoryQuery, OtherComputer } from '#shared/device-sync/directory.ts';
import type { DirectoryRow } from '#shared/device-sync/metadata-api.ts';

type CachedList = Pick<DirectoryQuery, 'kind' | 'pinned'>;

/** Keeps the newest entries of the other computers for times when the directory cannot be reached. */
export class DesktopMetadataDirectoryCacheRepository {
  readonly #scopeKey: string;
  /** What was stored last, because a list is often read again without a change. */
  readonly #stored = new Map<string, string>();

  constructor(scopeKey: string) {
    this.#scopeKey = scopeKey;
  }

  /** Replaces a list. */
  write(
    list: CachedList,
    rows: readonly DirectoryRow[],
    computers: ReadonlyMap<string, OtherComputer>,
  ): void {
    const parameters = this.#toParameters(list);
    const key = JSON.stringify(parameters);
    const entries = rows.map(({ session_status: _status, unread: _unread, ...row }) => ({
      ...row,
      device_name: computers.get(row.device_id ?? '')?.name,
    }));
    const text = JSON.stringify(entries);
    if (this.#stored.get(key) === text) return;
    writeTransaction(() => {
      prepared(
        `DELETE FROM desktop_metadata_v2_metadata_cache WHERE scope_key = $scopeKey
           AND payload ->> 'type' = $type AND ($pinned IS NULL OR payload ->> 'pinned' = $pinned)`,
      ).run(parameters);
      prepared(
        `INSERT OR REPLACE INTO desktop_metadata_v2_metadata_cache
         SELECT $scopeKey, value ->> 'id', value FROM json_each($text)`,
      ).run({ scopeKey: this.#scopeKey, text });
    });
    this.#stored.set(key, text);
  }

  /** Returns a list, newest entries first. */
  read(list: CachedList): DirectoryRow[] {
    return prepared<{ payload: string }>(
      `SELECT payload FROM desktop_metadata_v2_metadata_cache WHERE scope_key = $scopeKey
         AND payload ->> 'type' = $type AND ($pinned IS NULL OR payload ->> 'pinned' = $pinned)
       ORDER BY coalesce(payload -> 'metadata' ->> 'activity_at', payload ->> 'updated_at') DESC`,
    )
      .all(this.#toParameters(list))
      .map(({ payload }) => JSON.parse(payload) as DirectoryRow);
  }

  /** Returns the computers that own the stored entries. Nobody knows whether they are on. */
  listComputers(): OtherComputer[] {
    return prepared<{ deviceId: string; name: string }>(
      `SELECT DISTINCT payload ->> 'device_id' AS deviceId, payload ->> 'device_name' AS name
       FROM desktop_metadata_v2_metadata_cache WHERE scope_key = $scopeKey`,
    )
      .all({ scopeKey: this.#scopeKey })
      .map((computer) => ({ ...computer, isOnline: false }));
  }

  #toParameters({ kind, pinned }: CachedList) {
    return {
      scopeKey: this.#scopeKey,
      type: kind === 'sessions' ? 'session' : 'session_project',
      pinned: pinned === undefined ? null : Number(pinned),
    };
  }
}
