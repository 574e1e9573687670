import path from 'node:path';
import type { readChatPresences } from '#main/lib/data/sync/chat-presence.ts';
import type { Presence } from '#main/lib/data/sync/presence.ts';
import type { readLocalProjectPresences } from '#main/lib/data/sync/project-presence.ts';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { MetadataSnapshot } from './metadata-reports.ts';

type Row<Result> = Result extends Map<string, Presence<infer Found>> ? Found : never;

export type Chat = Row<ReturnType<typeof readChatPresences>>;

export type LocalProject = Row<ReturnType<typeof readLocalProjectPresences>>;

/** Holds nothing of the entry, so that no title stays on other computers. */
export const deletedSnapshot: MetadataSnapshot = {
  action: 'delete',
  reason: 'ownership',
  title: '',
  createdMs: 0,
  projectLocalId: null,
  metadata: {},
};

export function mapPresences<Found>(
  presences: ReadonlyMap<string, Presence<Found>>,
  toSnapshot: (row: Found) => MetadataSnapshot | undefined,
): Map<string, MetadataSnapshot> {
  const snapshots = new Map<string, MetadataSnapshot>();
  for (const [id, presence] of presences) {
    const snapshot = presence.kind === 'visible' ? toSnapshot(presence.row) : deletedSnapshot;
    if (snapshot) snapshots.set(id, snapshot);
  }
  return snapshots;
}

export function toChatSnapshot(chat: Chat, pinned: boolean): MetadataSnapshot {
  const { archivedAt, lastRoundStartedAt } = chat;
  return {
    action: 'upsert',
    title: chat.name ?? '',
    createdMs: +chat.createdAt,
    projectLocalId: chat.localProjectId,
    metadata: { activity_at: lastRoundStartedAt.toISOString() },
    pinned,
    archived: archivedAt !== null,
    archivedMs: archivedAt && +archivedAt,
  };
}

export function toProjectSnapshot(project: LocalProject, pinned: boolean): MetadataSnapshot {
  if (project.deletedAt) return deletedSnapshot;
  const rootPaths = parseJson(project.rootPaths);
  const isValid =
    Array.isArray(rootPaths) &&
    rootPaths.every((root) => typeof root === 'string' && path.isAbsolute(root));
  if (!isValid) throw new CodedError('METADATA_INVALID_ROOT_PATHS');
  const { icon, iconColor, lastActivityAt } = project;
  return {
    action: 'upsert',
    title: project.name,
    createdMs: +project.createdAt,
    projectLocalId: null,
    metadata: {
      icon,
      icon_color: iconColor,
      root_paths: rootPaths,
      ...(lastActivityAt && { activity_at: lastActivityAt.toISOString() }),
    },
    pinned,
  };
}
