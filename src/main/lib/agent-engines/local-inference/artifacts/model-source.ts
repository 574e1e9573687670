import { readdir, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import { canonicalJson, isRecord } from '#shared/json.ts';
import { extractArtifactArchive } from './extraction.ts';
import { assertNotAborted } from './failures.ts';
import { readModelHeader } from './model-header.ts';
import { type ModelSource, parseJsonDocument, parseModelSource } from './model-manifest.ts';
import { isDowngraded } from './transfer.ts';
import { isArtifactSourceUrl, type RuntimeArtifact } from './types.ts';
import { readPeMachine } from './verification.ts';

interface ReadOptions {
  fetch: NetworkFetch;
  signal?: AbortSignal;
}

interface SourceFile {
  name: string;
  sizeBytes: number;
  changedAt: number;
}

/** Describes the files beside it, so that a folder can be copied to a web server as it is. */
const documentName = 'local-model.json';
const maxDocumentBytes = 8 * 1024 * 1024;
/** Longer conversations take more memory than most computers have beside the model. */
const largestUsualContext = 32_768;
const serverProgram = 'llama-server.exe';

const runtimeName =
  /^llama-b(\d+)-bin-win-(vulkan|cpu|cuda|opencl-adreno)(?:-[\d.]+)?-(x64|arm64)\.zip$/i;
/** NVIDIA's libraries, which come apart from the server. */
const cudaLibrariesName = /^cudart-llama-bin-win-cuda-[\d.]+-arm64\.zip$/i;
const modelName = /^(?!mmproj).+\.gguf$/i;
const laterPart = /-(?!0*1-of-)\d+-of-\d+\.gguf$/i;
const firstPartSuffix = /(?:-0*1-of-\d+)?\.gguf$/i;

/**
 * Returns what a folder or an https address offers. A folder needs a model (".gguf") and the server's archives for Windows
 * as their maker publishes them; their digests are computed on the first reading, and stored in the folder. An address
 * needs the description that was made this way.
 */
export async function readModelSource(address: string, options: ReadOptions): Promise<ModelSource> {
  // The Explorer of Windows copies paths with quotation marks.
  const text = address.trim().replace(/^"(.*)"$/, '$1');
  try {
    if (path.isAbsolute(text)) return await readFolder(text, options.signal);
    if (!isArtifactSourceUrl(text))
      throw invalid('Name a folder or an address that begins with https');
    const url = new URL(text);
    if (url.protocol === 'file:') return await readFolder(fileURLToPath(url), options.signal);
    return await readAddress(url, options);
  } catch (error) {
    assertNotAborted(options.signal);
    if (errorCode(error) === 'LOCAL_MODEL_SOURCE_INVALID') throw error;
    throw invalid(errorMessage(error), error);
  }
}

async function readAddress(url: URL, { fetch, signal }: ReadOptions): Promise<ModelSource> {
  const document = new URL(url);
  if (!document.pathname.endsWith('.json')) {
    document.pathname = `${document.pathname.replace(/\/$/, '')}/${documentName}`;
  }
  // The query may hold a secret.
  const name = document.origin + document.pathname;
  const response = await fetch(document, { signal: signal ?? null, credentials: 'omit' });
  if (!response.ok) throw invalid(`${name} answered HTTP ${response.status}`);
  // The digests of all programs come from this document.
  if (isDowngraded(document.href, response)) {
    throw invalid(`${name} redirects to an address without https`);
  }
  const body = parseJsonDocument(await readBoundedBody(response, maxDocumentBytes));
  return parseModelSource(
    withAbsoluteAddresses(body, (reference) => {
      const { href, protocol } = new URL(reference, document);
      // A server must not have files of this computer read, nor weaken the connection.
      if (protocol === 'https:' || protocol === document.protocol) return href;
      throw invalid(`${name} names an address without https`);
    }),
  );
}

async function readFolder(folder: string, signal: AbortSignal | undefined): Promise<ModelSource> {
  const file = path.join(folder, documentName);
  const files = await listFiles(folder);
  const stored = await readFile(file).then(parseJsonDocument, (error: unknown) => {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  });
  const toSource = (document: unknown): ModelSource => {
    const base = pathToFileURL(`${folder}${path.sep}`);
    return parseModelSource(
      withAbsoluteAddresses(document, (reference) => new URL(reference, base).href),
    );
  };
  const known = stored === undefined ? undefined : toSource(stored);
  if (known && (await isCurrent(known, file, files))) return known;
  const described = await describeFolder(folder, files, known, signal);
  if (canonicalJson(await listFiles(folder)) !== canonicalJson(files)) {
    throw invalid(`The files in ${folder} are still changing: try again when they are complete`);
  }
  const source = toSource(described);
  await writeFileAtomic(file, `${JSON.stringify(described, null, 2)}\n`, { mode: 0o644 }).catch(
    // The folder may be read-only. Then the digests are computed again next time.
    () => {},
  );
  return source;
}

/** Returns whether the description was written after the last change to the folder's files. */
async function isCurrent(
  source: ModelSource,
  document: string,
  files: readonly SourceFile[],
): Promise<boolean> {
  const { ctimeMs } = await stat(document);
  const { model } = source.configuration;
  const described = [
    model,
    ...(model.additionalFiles ?? []),
    ...source.runtimes.flatMap(({ runtime }) => [runtime, ...(runtime.additionalArchives ?? [])]),
  ].filter(({ sourceUrl }) => sourceUrl.startsWith('file:'));
  const names = new Set(described.map(({ fileName }) => fileName));
  return (
    files.every(({ name, changedAt }) => names.has(name) && changedAt <= ctimeMs) &&
    described.every(({ fileName, sizeBytes }) =>
      files.some((file) => file.name === fileName && file.sizeBytes === sizeBytes),
    )
  );
}

/** Lists the model's files, and for each backend the archives of the newest server. */
async function listFiles(folder: string): Promise<SourceFile[]> {
  const newest = new Map<string, { build: number; name: string }>();
  const models: string[] = [];
  const cudaLibraries: string[] = [];
  for (const name of await readdir(folder)) {
    const runtime = runtimeName.exec(name);
    if (runtime) {
      const [, build, backend = '', architecture = ''] = runtime;
      const target = `${architecture}:${backend}`.toLowerCase();
      // Windows on x64 uses Vulkan on every graphics card.
      if (target === 'x64:cuda') continue;
      if (Number(build) > (newest.get(target)?.build ?? -1)) {
        newest.set(target, { build: Number(build), name });
      }
    } else if (modelName.test(name)) {
      models.push(name);
    } else if (cudaLibrariesName.test(name)) {
      cudaLibraries.push(name);
    }
  }
  const libraries = newest.has('arm64:cuda') ? cudaLibraries.toSorted().slice(-1) : [];
  const runtimes = Array.from(newest.values(), ({ name }) => name);
  const used = [...models, ...libraries, ...runtimes].toSorted();
  return Promise.all(
    used.map(async (name) => {
      const { size, ctimeMs } = await stat(path.join(folder, name));
      return { name, sizeBytes: size, changedAt: ctimeMs };
    }),
  );
}

/** Computes all digests. Settings of an earlier description are kept if the model is the same. */
async function describeFolder(
  folder: string,
  files: readonly SourceFile[],
  known: ModelSource | undefined,
  signal: AbortSignal | undefined,
): Promise<unknown> {
  const describe = async ({ name, sizeBytes }: SourceFile) => {
    assertNotAborted(signal);
    const sha256 = await sha256OfFile(path.join(folder, name));
    return {
      id: toId(name),
      fileName: name,
      sourceUrl: encodeURIComponent(name),
      sha256,
      sizeBytes,
    };
  };
  const modelFiles = files.filter(({ name }) => modelName.test(name));
  const [first, another] = modelFiles.filter(({ name }) => !laterPart.test(name));
  if (!first) throw invalid(`There is no model (.gguf) in ${folder}`);
  if (another) throw invalid(`There are several models in ${folder}: keep one of them`);
  const title = first.name.replace(firstPartSuffix, '');
  const model = { ...(await describe(first)), id: toId(title) };
  const additionalFiles = [];
  for (const file of modelFiles) if (file !== first) additionalFiles.push(await describe(file));

  const libraries = files.filter(({ name }) => cudaLibrariesName.test(name));
  const runtimes = [];
  for (const file of files) {
    const [, , backend, architecture] = runtimeName.exec(file.name) ?? [];
    if (!backend || !architecture) continue;
    const added = backend.toLowerCase() === 'cuda' ? libraries : [];
    const additionalArchives = [];
    for (const library of added) {
      additionalArchives.push({ ...(await describe(library)), archive: 'zip' });
    }
    const content = await describeProgram(
      [file, ...added].map(({ name }) => path.join(folder, name)),
      signal,
    );
    runtimes.push({
      architecture: architecture.toLowerCase(),
      backend: backend.toLowerCase(),
      runtime: {
        ...(await describe(file)),
        archive: 'zip',
        ...content,
        ...(added.length > 0 && { additionalArchives }),
      },
    });
  }
  if (runtimes.length === 0) {
    throw invalid(`There is no model server (llama-b…-bin-win-….zip) in ${folder}`);
  }
  const previous = known?.configuration;
  const isSameModel = previous?.model.id === model.id;
  const { name = title, contextLength } = await readModelHeader(path.join(folder, first.name));
  return {
    schemaVersion: 1,
    configuration: {
      ...(isSameModel
        ? previous
        : {
            id: model.id,
            displayName: name.slice(0, 120),
            ...(contextLength && {
              inference: { contextSize: Math.min(contextLength, largestUsualContext) },
            }),
          }),
      version: model.sha256.slice(0, 16),
      model: { ...model, ...(additionalFiles.length > 0 && { additionalFiles }) },
    },
    runtimes,
  };
}

/** Unpacks the archives of a server, and describes what is in them. */
async function describeProgram(
  archives: readonly string[],
  signal: AbortSignal | undefined,
): Promise<
  Omit<RuntimeArtifact, 'id' | 'fileName' | 'sourceUrl' | 'sha256' | 'sizeBytes' | 'archive'>
> {
  return withTemporaryDirectory('nuvikwork-model-source-', async (directory) => {
    const files = [];
    for (const [index, archive] of archives.entries()) {
      const root = path.join(directory, String(index));
      await extractArtifactArchive(archive, root, 'zip', signal);
      const entries = await readdir(root, { recursive: true, withFileTypes: true });
      for (const entry of entries.filter((found) => found.isFile())) {
        assertNotAborted(signal);
        const file = path.join(entry.parentPath, entry.name);
        const machine = /\.(?:exe|dll)$/i.test(entry.name) && (await readPeMachine(file, signal));
        files.push({
          relativePath: path.relative(root, file).replaceAll(path.sep, '/'),
          sha256: await sha256OfFile(file),
          sizeBytes: (await stat(file)).size,
          ...(machine && { executableFormat: { kind: 'pe' as const, machine } }),
        });
      }
    }
    const program = files.find(
      ({ relativePath }) => path.posix.basename(relativePath).toLowerCase() === serverProgram,
    );
    if (!program) throw invalid(`There is no ${serverProgram} in ${archives[0]}`);
    const { relativePath, sha256, sizeBytes, executableFormat } = program;
    return {
      executableRelativePath: relativePath,
      executableSha256: sha256,
      executableSizeBytes: sizeBytes,
      ...(executableFormat && { executableFormat }),
      requiredFiles: files.filter((file) => file !== program),
    };
  });
}

/** Replaces every `sourceUrl` of the document. */
function withAbsoluteAddresses(value: unknown, resolve: (reference: string) => string): unknown {
  if (Array.isArray(value)) return value.map((item) => withAbsoluteAddresses(item, resolve));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      key,
      key === 'sourceUrl' && typeof item === 'string'
        ? resolve(item)
        : withAbsoluteAddresses(item, resolve),
    ]),
  );
}

function toId(name: string): string {
  const id = name.replaceAll(/[^\w.+-]+/g, '-').replace(/^[^a-z\d]+/i, '');
  return id.slice(0, 120) || 'file';
}

function invalid(message: string, cause?: unknown): CodedError {
  return new CodedError('LOCAL_MODEL_SOURCE_INVALID', {
    message,
    ...(cause !== undefined && { cause }),
  });
}
