import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { readContainedFile } from '#main/lib/system/contained-files.ts';
import { type DashboardContent, dashboardContentSchema } from '#shared/dashboards/content.ts';
import {
  formatAssignment,
  readDashboardManifest,
  readDashboardSnapshotIndex,
  snapshotFile,
} from './artifact.ts';
import {
  DASHBOARD_MANIFEST_FILE,
  DASHBOARD_SNAPSHOT_INDEX_FILE,
  MAX_JSON_BYTES,
  MAX_SNAPSHOT_BYTES,
} from './layout.ts';

/** How many snapshots a dashboard keeps, the latest one included. */
const maxSnapshots = 30;
/** A dashboard with much data keeps fewer, so that it never outgrows what can be published. */
const maxEarlierBytes = 64 * 1024 * 1024;

/**
 * Writes the folder from which "create" or "update" publishes the content as the dashboard's latest snapshot. The other
 * fields of the manifest and the earlier snapshots come from `previousDirectory`, the folder of the dashboard until now.
 */
export async function writeDashboardSource(
  directory: string,
  { name, content, tags }: { name: string; content: DashboardContent; tags?: string[] },
  previousDirectory?: string,
  now = new Date(),
): Promise<void> {
  const previous = previousDirectory && (await readPrevious(previousDirectory));
  const id = `${now.toISOString().replaceAll(/\D/g, '')}-${randomUUID().slice(0, 8)}`;
  const write = (file: string, data: string | Uint8Array) =>
    writeFile(path.join(directory, file), data, { mode: 0o600 });

  await mkdir(path.join(directory, 'data/snapshots'), { recursive: true, mode: 0o700 });
  const snapshots = [{ id, ts: now.toISOString() }];
  let free = maxEarlierBytes;
  const earlier = previous ? previous.snapshots.slice(1 - maxSnapshots).toReversed() : [];
  for (const snapshot of earlier) {
    const file = snapshotFile(snapshot.id);
    const limit = Math.min(free, MAX_SNAPSHOT_BYTES);
    // An agent may have listed a snapshot without publishing it.
    const data = await readContainedFile(previousDirectory!, file, limit).catch(() => undefined);
    if (!data) continue;
    await write(file, data);
    free -= data.length;
    snapshots.unshift(snapshot);
  }
  const checked = dashboardContentSchema.parse(content);
  await write(snapshotFile(id), formatAssignment('__DASH_SNAPSHOT__', checked));
  const index = {
    name,
    latest: id,
    snapshots: snapshots.map((snapshot) => ({ ...snapshot, file: snapshotFile(snapshot.id) })),
  };
  await write(DASHBOARD_SNAPSHOT_INDEX_FILE, formatAssignment('__DASH_MANIFEST__', index));
  const manifest = { ...(previous && previous.manifest), name, ...(tags && { tags }) };
  await write(DASHBOARD_MANIFEST_FILE, `${JSON.stringify(manifest, null, 2)}\n`);
}

async function readPrevious(directory: string) {
  const { manifest } = await readDashboardManifest(directory);
  const index = await readContainedFile(directory, DASHBOARD_SNAPSHOT_INDEX_FILE, MAX_JSON_BYTES);
  return { manifest, ...readDashboardSnapshotIndex(index, manifest.name) };
}
