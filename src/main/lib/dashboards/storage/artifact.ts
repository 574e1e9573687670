import { createHash } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import {
  inspectContainedFile,
  listContainedFiles,
  readContainedFile,
} from '#main/lib/system/contained-files.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorCode } from '#shared/errors.ts';
import { type DashboardContent, dashboardContentSchema } from '#shared/dashboards/content.ts';
import { DashboardError } from './errors.ts';
import {
  DASHBOARD_MANIFEST_FILE,
  DASHBOARD_SNAPSHOT_INDEX_FILE,
  isHostPath,
  MAX_JSON_BYTES,
  MAX_SNAPSHOT_BYTES,
} from './layout.ts';
import type { DashboardArtifact, DashboardPreview } from './types.ts';

export const manifestSchema = z.looseObject({
  name: z.string().trim().min(1).max(200),
  tags: z.array(z.string().trim().min(1).max(50)).max(20).optional(),
  /** The page that shows the dashboard. Without one, the application draws the latest snapshot. */
  entry: z
    .string()
    .regex(/\.html?$/i)
    .optional(),
});
export type DashboardManifest = z.infer<typeof manifestSchema>;

const snapshotSchema = z.object({
  id: z.string().regex(/^[\w-]{1,64}$/),
  ts: z.union([z.string(), z.number()]),
  file: z.string(),
  name: z.string().optional(),
});
const snapshotIndexSchema = z.object({
  name: z.string(),
  latest: z.string(),
  snapshots: z.array(snapshotSchema),
});

const expectations = {
  manifest: 'a JSON object with the dashboard’s "name"',
  index: 'window.__DASH_MANIFEST__ = {"name", "latest", "snapshots": [{"id", "ts", "file"}]};',
  snapshot: 'window.__DASH_SNAPSHOT__ = the data that the dashboard shows;',
  entry: 'an HTML file in the dashboard',
};

/** "repository" keeps the errors of the file system, and "artifact" hides them from the agent. */
type ReadMode = 'repository' | 'artifact';

/** Returns the absolute path of a published file. Throws a diagnostic if it is not inside the folder or behind a link. */
export async function checkedDashboardArtifactPath(
  directory: string,
  relativePath: string,
  expectation = 'a file in the dashboard',
): Promise<string> {
  const refuse = (message: string) =>
    new DashboardError('invalidArtifact', {
      diagnostic: { file: relativePath, message, expectation },
    });
  const segments = relativePath.split('/');
  const isPlain = segments.every(
    (segment) => !['', '.', '..'].includes(segment) && !/[\\\0]/.test(segment),
  );
  if (!isPlain || path.isAbsolute(relativePath)) {
    throw refuse('path must be relative and stay inside the dashboard directory');
  }
  const [parent, own] = [await lstat(path.dirname(directory)), await lstat(directory)];
  if (parent.isSymbolicLink() || !own.isDirectory()) {
    throw refuse('dashboard directory must not be a symbolic link');
  }
  let current = directory;
  for (const segment of segments) {
    current = path.join(current, segment);
    if ((await lstat(current)).isSymbolicLink()) throw refuse('symbolic links are not allowed');
  }
  return current;
}

/** Runs a read, and turns its failure into a `DashboardError` that says what is wrong with the file. */
export async function diagnose<Result>(
  file: string,
  expectation: string,
  read: () => Promise<Result>,
  label = 'artifact invalid',
  mode: 'default' | 'preserve' | 'artifact' = 'default',
): Promise<Result> {
  try {
    return await read();
  } catch (error) {
    const invalid = (message: string) =>
      new DashboardError('invalidArtifact', {
        diagnostic: { file, message, expectation },
        cause: error,
      });
    const isOwn = error instanceof DashboardError;
    if (isOwn && (error.code !== 'invalidArtifact' || error.diagnostic)) throw error;
    const schemaError = isOwn ? error.cause : error;
    if (schemaError instanceof z.ZodError) {
      throw invalid(`${label}: ${schemaError.issues[0]?.path.join('.') ?? ''}`);
    }
    if (isOwn) throw invalid(label);
    if (error instanceof SyntaxError) throw invalid('invalid JSON');
    if (mode === 'preserve') throw error;
    if (mode === 'artifact') throw invalid('manifest could not be read');
    if (['ENOENT', 'ENOTDIR', 'not_found'].includes(errorCode(error) ?? '')) {
      throw invalid('declared file not found');
    }
    throw new DashboardError('readFailed', { cause: error });
  }
}

export async function readDashboardManifest(
  directory: string,
  mode: ReadMode = 'repository',
): Promise<{ manifest: DashboardManifest; bytes: Buffer }> {
  const file = DASHBOARD_MANIFEST_FILE;
  const read = async () => {
    const found = await lstat(
      await checkedDashboardArtifactPath(directory, file, expectations.manifest),
    );
    if (!found.isFile() || found.size > MAX_JSON_BYTES) {
      const message = `manifest must be a regular file of at most ${MAX_JSON_BYTES / 1024 ** 2} MB`;
      throw new DashboardError('invalidArtifact', {
        diagnostic: { file, message, expectation: expectations.manifest },
      });
    }
    const bytes = await readContainedFile(directory, file, MAX_JSON_BYTES);
    return { manifest: manifestSchema.parse(JSON.parse(bytes.toString())), bytes };
  };
  const onFailure = mode === 'repository' ? 'preserve' : 'artifact';
  return diagnose(file, expectations.manifest, read, 'manifest schema invalid', onFailure);
}

/** Parses the list of a dashboard's snapshots, and returns the time and the file of the latest one. */
export function readDashboardSnapshotIndex(
  bytes: Uint8Array,
  name: string,
): { updatedAt: string; latestFile: string; snapshots: { id: string; ts: string }[] } {
  try {
    const index = snapshotIndexSchema.parse(parseAssignment(bytes, '__DASH_MANIFEST__'));
    const ids = index.snapshots.map(({ id }) => id);
    const isSound =
      index.name === name &&
      ids.length > 0 &&
      index.latest === ids.at(-1) &&
      new Set(ids).size === ids.length &&
      index.snapshots.every(
        (snapshot) =>
          (snapshot.name === undefined || snapshot.name === name) &&
          [snapshotFile(snapshot.id), `snapshots/${snapshot.id}.js`].includes(snapshot.file),
      );
    if (!isSound) throw new DashboardError('invalidArtifact');
    // A time that is none throws here.
    const snapshots = index.snapshots.map(({ id, ts }) => ({ id, ts: new Date(ts).toISOString() }));
    const latest = snapshots.at(-1)!;
    return { updatedAt: latest.ts, latestFile: snapshotFile(latest.id), snapshots };
  } catch (error) {
    if (error instanceof DashboardError) throw error;
    throw new DashboardError('invalidArtifact', { cause: error });
  }
}

export function snapshotFile(id: string): string {
  return `data/snapshots/${id}.js`;
}

/** Reads and checks what a snapshot shows. */
export function readSnapshot(directory: string, file: string): Promise<DashboardContent> {
  return diagnose(file, expectations.snapshot, async () => {
    await checkedDashboardArtifactPath(directory, file, expectations.snapshot);
    const bytes = await readContainedFile(directory, file, MAX_SNAPSHOT_BYTES);
    return dashboardContentSchema.parse(parseAssignment(bytes, '__DASH_SNAPSHOT__'));
  });
}

/** Returns the script that sets a global of the page. An exported page holds it, so "<" must not end its element. */
export function formatAssignment(global: string, value: unknown): string {
  return `window.${global} = ${escapeScript(JSON.stringify(value))};\n`;
}

/** In JSON, "<" stands only in texts. */
export function escapeScript(json: string): string {
  return json.replaceAll('<', String.raw`\u003c`);
}

/** What every use of a dashboard needs to know about its files. */
export async function inspectArtifact(
  directory: string,
  manifest: DashboardManifest,
): Promise<{ entryPath: string | null; updatedAt: string; latestFile: string; index: Buffer }> {
  const indexFile = DASHBOARD_SNAPSHOT_INDEX_FILE;
  const { index, ...latest } = await diagnose(
    indexFile,
    expectations.index,
    async () => {
      await checkedDashboardArtifactPath(directory, indexFile, expectations.index);
      const bytes = await readContainedFile(directory, indexFile, MAX_JSON_BYTES);
      return { ...readDashboardSnapshotIndex(bytes, manifest.name), index: bytes };
    },
    'snapshot index invalid',
  );
  const { entry } = manifest;
  if (entry !== undefined) {
    await diagnose(entry, expectations.entry, async () => {
      await checkedDashboardArtifactPath(directory, entry, expectations.entry);
      if (isHostPath(entry)) throw new DashboardError('invalidArtifact');
      await inspectContainedFile(directory, entry);
    });
  }
  const { updatedAt, latestFile } = latest;
  return { entryPath: entry ?? null, updatedAt, latestFile, index };
}

/** Checks everything that a dashboard publishes, and returns its fingerprint. */
export async function validateDashboardArtifact(
  directory: string,
  { manifest, bytes }: { manifest: DashboardManifest; bytes: Buffer },
): Promise<DashboardArtifact> {
  const { entryPath, updatedAt, latestFile, index } = await inspectArtifact(directory, manifest);
  if (entryPath === null) await readSnapshot(directory, latestFile);
  const content = createHash('sha256').update(index);
  const sizes = await listContainedFiles(directory);
  for (const file of [...sizes.keys()].sort()) {
    // An earlier snapshot never changes, and the index names it.
    const isEarlier = file.startsWith('data/snapshots/') && file !== latestFile;
    if (isHostPath(file) || isEarlier || file === DASHBOARD_MANIFEST_FILE) continue;
    const data = await readContainedFile(directory, file, sizes.get(file)!);
    content.update(`\n${file} ${data.length}\n`).update(data);
  }
  const fingerprint = sha256Hex(`${content.digest('hex')} ${sha256Hex(bytes)}`);
  return { entryPath, updatedAt, fingerprint };
}

/** Returns what a list or a preview needs, without reading the content. */
export async function inspectPreview(
  directory: string,
  manifest: DashboardManifest,
): Promise<DashboardPreview> {
  const { entryPath, updatedAt, latestFile } = await inspectArtifact(directory, manifest);
  const files = [DASHBOARD_MANIFEST_FILE, DASHBOARD_SNAPSHOT_INDEX_FILE, entryPath ?? latestFile];
  const states = await Promise.all(
    files.map(async (file) => {
      const { absolute } = await inspectContainedFile(directory, file);
      const { ino, size, mtimeMs } = await lstat(absolute);
      return `${file} ${ino} ${size} ${mtimeMs}`;
    }),
  );
  const { coverImage, coverContentUpdatedAt } = manifest;
  return {
    entryPath,
    updatedAt,
    statFingerprint: sha256Hex(states.join('\n')),
    coverImage: typeof coverImage === 'string' ? coverImage : null,
    coverContentUpdatedAt: typeof coverContentUpdatedAt === 'string' ? coverContentUpdatedAt : null,
    hasCoverContentUpdatedAt: 'coverContentUpdatedAt' in manifest,
  };
}

/** Parses a script that does nothing but assign JSON to a global of the page. */
function parseAssignment(bytes: Uint8Array, global: string): unknown {
  const text = new TextDecoder().decode(bytes).trim();
  const name = `window.${global}`;
  const assigned = text.slice(name.length).trimStart();
  if (!text.startsWith(name) || !assigned.startsWith('=') || !assigned.endsWith(';')) {
    throw new DashboardError('invalidArtifact');
  }
  return JSON.parse(assigned.slice(1, -1));
}
