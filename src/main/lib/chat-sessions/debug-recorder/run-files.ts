import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { unlessMissing } from '#main/lib/system/unless-missing.ts';
import {
  type DebugEvent,
  debugEventSchema,
  type DebugRunManifest,
  debugRunManifestSchema,
  storageIdSchema,
} from '#shared/chat-session/agent-loop-debug.ts';
import { parseJson } from '#shared/json.ts';

export const manifestFileName = 'manifest.json';
export const eventsFileName = 'events.jsonl';

export async function listStorageIds(root: string): Promise<string[]> {
  const entries = (await unlessMissing(readdir(root, { withFileTypes: true }))) ?? [];
  return entries
    .filter((entry) => entry.isDirectory() && storageIdSchema.safeParse(entry.name).success)
    .map(({ name }) => name);
}

/** Reads the manifest of a run of an earlier process. Returns undefined if it is missing or invalid. */
export async function readManifest(directory: string): Promise<DebugRunManifest | undefined> {
  const text = await unlessMissing(readFile(path.join(directory, manifestFileName), 'utf8'));
  const { data } = debugRunManifestSchema.safeParse(parseJson(text ?? ''));
  // The process ended before the turn did.
  return data?.status === 'running' ? { ...data, status: 'interrupted' } : data;
}

/** Returns the run's events, without the lines that are damaged. */
export async function readEvents(directory: string): Promise<DebugEvent[]> {
  const text = (await unlessMissing(readFile(path.join(directory, eventsFileName), 'utf8'))) ?? '';
  return text.split('\n').flatMap((line) => debugEventSchema.safeParse(parseJson(line)).data ?? []);
}

/** Packs the run's two files. Throws if it has no manifest. */
export async function zipRun(directory: string): Promise<Buffer> {
  const manifest = await readFile(path.join(directory, manifestFileName));
  const events = await unlessMissing(readFile(path.join(directory, eventsFileName)));
  const { default: yazl } = await import('yazl');
  const zip = new yazl.ZipFile();
  zip.addBuffer(manifest, manifestFileName);
  zip.addBuffer(events ?? Buffer.alloc(0), eventsFileName);
  zip.end();
  return buffer(zip.outputStream);
}
