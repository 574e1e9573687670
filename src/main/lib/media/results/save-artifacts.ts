import { randomUUID } from 'node:crypto';
import { lstat, readFile, realpath, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { placeNewFile } from '#main/lib/system/place-new-file.ts';
import { readPicture } from '#platform/reader-process/read-picture.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { trimText } from '#shared/trim-text.ts';
import type { MediaTask } from '../gateway/media-task.ts';
import type { MediaTaskRecord } from '../schema.ts';
import { readOutputSettings } from './delivery.ts';

const MEDIA_RESULT_MANIFEST_VERSION = 1;
const maxNameAttempts = 10_000;
const manifestSchema = z.object({
  version: z.literal(MEDIA_RESULT_MANIFEST_VERSION),
  taskId: z.string(),
  fingerprint: z.string(),
  files: z.array(z.string()),
});

const saves = new KeyedMutex();

interface SaveRequest {
  task: MediaTask;
  record: MediaTaskRecord;
  directory: string;
  download: (url: string, file: string) => Promise<void>;
}

/** Publishes a finished task's outputs as new files, or returns those of an earlier save if they are still there. */
export function saveMediaTaskArtifacts(
  request: SaveRequest,
): Promise<{ files: string[]; reused: boolean }> {
  const { task, record } = request;
  return saves.run(record.id, async () => {
    const directory = await realpath(request.directory);
    const manifestPath = path.join(directory, `.nuvikwork-media-result.${record.id}.json`);
    // Output addresses are left out, because they may be signed anew for each read.
    const fingerprint = canonicalJsonDigest([task.taskId, task.artifacts.length, directory]);
    const saved = await readMediaResultManifest(manifestPath, task, fingerprint);
    if (saved) return { files: saved, reused: true };
    const files = await publishOutputs({ ...request, directory });
    await writeMediaResultManifest(manifestPath, { taskId: task.taskId, fingerprint, files });
    return { files, reused: false };
  });
}

/** Downloads and checks every output before it publishes one, so that a failure leaves nothing to duplicate. */
async function publishOutputs({
  task,
  record,
  directory,
  download,
}: SaveRequest): Promise<string[]> {
  const staged = task.artifacts.map(({ url }) => ({
    url,
    file: path.join(directory, `.nuvikwork-media-result.${randomUUID()}.part`),
  }));
  try {
    for (const { url, file } of staged) await download(url, file);
    const extensions = await Promise.all(staged.map(({ file }) => findExtension(file, record)));
    const files: string[] = [];
    for (const [index, { file }] of staged.entries()) {
      files.push(
        await publishUniqueArtifact(file, directory, toBaseName(record), extensions[index]!),
      );
    }
    return files;
  } finally {
    await Promise.all(staged.map(({ file }) => rm(file, { force: true })));
  }
}

/** Gives the staged file the first free name of "base.ext", "base-2.ext" and so on. It never replaces a file. */
async function publishUniqueArtifact(
  source: string,
  directory: string,
  baseName: string,
  extension: string,
) {
  for (let attempt = 1; attempt <= maxNameAttempts; attempt++) {
    const candidate = path.join(
      directory,
      `${baseName}${attempt > 1 ? `-${attempt}` : ''}${extension}`,
    );
    try {
      await placeNewFile(source, candidate);
      return candidate;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
  throw new Error('Unable to allocate a unique media output file name');
}

/** The agent can write the manifest, so it counts only if it names plain files of its own directory. */
async function readMediaResultManifest(file: string, task: MediaTask, fingerprint: string) {
  if (!(await isPlainFile(file))) return undefined;
  const manifest = manifestSchema.safeParse(parseJson(await readFile(file, 'utf8'))).data;
  if (manifest?.taskId !== task.taskId || manifest.fingerprint !== fingerprint) return undefined;
  const isBeside = (output: string): boolean => path.dirname(output) === path.dirname(file);
  const present = await Promise.all(manifest.files.filter(isBeside).map(isPlainFile));
  const isComplete = [manifest.files, present.filter(Boolean)].every(
    ({ length }) => length === task.artifacts.length,
  );
  return isComplete ? manifest.files : undefined;
}

function writeMediaResultManifest(
  file: string,
  manifest: Omit<z.infer<typeof manifestSchema>, 'version'>,
): Promise<void> {
  return writeFileAtomic(
    file,
    JSON.stringify({ version: MEDIA_RESULT_MANIFEST_VERSION, ...manifest }),
  );
}

function isPlainFile(file: string): Promise<boolean> {
  return lstat(file).then(
    (stats) => stats.isFile(),
    () => false,
  );
}

/** Takes the extension from the content, so that a service cannot make us write a program. */
async function findExtension(file: string, record: MediaTaskRecord): Promise<string> {
  if (readOutputSettings(record)?.format === 'pcm') return '.pcm';
  const type = await readPicture('mediaType', file, {});
  if (!type) throw new Error('The media service returned no media file');
  return `.${type.extension}`;
}

function toBaseName({ outputName, mediaType }: MediaTaskRecord): string {
  const plain = (outputName ?? '')
    .replace(/\.(?:png|jpe?g|webp|mp4|webm|mp3|wav|flac|pcm)$/i, '')
    .replaceAll(/[\p{Cc}/\\:*?"<>|]+/gu, ' ');
  const name = trimText(plain, /[.\s]/);
  // File systems allow 255 bytes, and a Chinese character takes three.
  return Array.from(name).slice(0, 60).join('') || (mediaType === 'music' ? 'audio' : mediaType);
}
