import type { CloudRecord } from '#shared/memory/cloud-records.ts';
import { CloudMemoryMigrationIssue } from '../errors.ts';
import type { LocalEntry } from './local-source.ts';

/** Returns whether the cloud record holds the local entry. */
export function matches(local: LocalEntry, remote: CloudRecord): boolean {
  const [own, other] = [local.metadata, remote.metadata];
  return (
    local.scope === remote.scope &&
    local.memory === remote.memory &&
    !remote.truncated &&
    remote.source !== undefined &&
    own.importance === other.importance &&
    (local.scope !== 'external' || own.source_key === other.source_key) &&
    (local.scope !== 'daily' || isSameSession(local, remote))
  );
}

/** Returns the record that holds the local entry already. Throws if somebody has changed it in the cloud since. */
export function findRecord(
  local: LocalEntry,
  remoteRecords: readonly CloudRecord[],
  /** The record that was written for the entry, if there is one. */
  writtenId: string | undefined,
): CloudRecord | undefined {
  const target = writtenId
    ? remoteRecords.find(({ id }) => id === writtenId)
    : remoteRecords.find(
        ({ scope, metadata }) =>
          scope === local.scope && metadata.source_key === local.metadata.source_key,
      );
  if (writtenId && !target) throw new CloudMemoryMigrationIssue('remote_deleted');
  if (target) {
    if (!matches(local, target)) throw new CloudMemoryMigrationIssue('remote_changed');
    return target;
  }
  if (local.scope === 'daily') {
    const isChanged = remoteRecords.some(
      (record) =>
        record.scope === 'daily' && isSameSession(local, record) && !matches(local, record),
    );
    if (isChanged) throw new CloudMemoryMigrationIssue('daily_changed');
  }
  return remoteRecords.find((record) => matches(local, record));
}

function isSameSession(local: LocalEntry, { metadata }: CloudRecord): boolean {
  return (
    local.metadata.date === metadata.date &&
    local.metadata.source_session_id === metadata.source_session_id
  );
}
