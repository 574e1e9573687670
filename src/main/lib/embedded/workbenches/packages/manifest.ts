import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { CodedError, type ErrorCode, errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { assertPlainNames } from '#shared/package-names.ts';
import { authenticatedFrameSchema } from './frame-declarations.ts';
import { isSafeVadavorId, resolveDeclaredPath } from './paths.ts';
import { createGuestPolicy } from './security-policy.ts';
import type { WorkbenchManifest, WorkbenchRuntimeConfig } from './types.ts';

export const MANIFEST_FILE = 'manifest.json';

/** The server's name becomes part of the names of its tools. */
const serverName = z.string().regex(/^[a-z\d][\w-]{0,63}$/i);
const optionalText = z.string().optional().catch(undefined);

const mcpSchema = z.looseObject({
  serverName,
  bundleFile: z.string().min(1),
  exportName: z.string().min(1).default('workbench'),
  eager: z.boolean().default(false),
});

const uiSchema = z.looseObject({
  entry: z.string().min(1),
  resourceUris: z.array(z.string().startsWith('ui://')).min(1),
});

const manifestSchema = z.object({
  id: z.string().refine(isSafeVadavorId),
  name: z.string().min(1),
  version: optionalText,
  description: optionalText,
  nameZh: optionalText,
  descriptionZh: optionalText,
  systemPrompt: z.string().min(1).optional(),
  agents: z.string().min(1).optional(),
  skills: z.object({ enabled: z.boolean(), dir: z.string().min(1) }).optional(),
  defaultWorkspaceModeIds: z.array(z.string()).optional(),
  executionConstraints: z
    .object({ forceNoVm: z.boolean().optional(), exposeGlobalMcpTools: z.boolean().optional() })
    .optional(),
  authenticatedFrames: z.array(authenticatedFrameSchema).max(20).optional(),
  dovriShare: z.record(z.string(), z.unknown()).optional().catch(undefined),
  mcp: mcpSchema.optional(),
  ui: uiSchema.optional(),
});

/** The form of older packages. */
const legacyManifestSchema = z.looseObject({
  vadavorId: z.string().refine(isSafeVadavorId),
  serverName,
  bundleFile: z.string().min(1),
  exportName: z.string().min(1),
  eager: z.boolean().optional(),
});

type LegacyManifest = z.infer<typeof legacyManifestSchema>;

export interface ReadPackage {
  manifest: WorkbenchManifest;
  config: WorkbenchRuntimeConfig;
}

/**
 * Reads an installed package and checks that the files that it names are in it. Throws `INVALID_WORKBENCH_PACKAGE`, whose
 * message says what is wrong.
 */
export async function readWorkbenchPackage(directory: string): Promise<ReadPackage> {
  const { mcp, ui, ...manifest } = parseManifest(await readJson(directory));
  const declared = [manifest.systemPrompt, manifest.agents, ui?.entry];
  if (manifest.skills?.enabled) declared.push(manifest.skills.dir);
  for (const file of declared) {
    if (file !== undefined) await resolveDeclaredPath(directory, file);
  }
  const config: WorkbenchRuntimeConfig = {
    vadavorId: manifest.id,
    packageRoot: bothPaths(directory),
  };
  if (mcp) {
    const bundle = await resolveDeclaredPath(directory, mcp.bundleFile);
    config.mcp = {
      serverName: mcp.serverName,
      eager: mcp.eager,
      security: createGuestPolicy(mcp),
      bundle: { ...bothPaths(bundle), exportName: mcp.exportName },
    };
  }
  if (ui) config.staticUi = { entry: ui.entry, resourceUris: ui.resourceUris };
  return { manifest, config };
}

/** Reads a package that is to be installed. Packages that are installed already keep their names. */
export async function readNewWorkbenchPackage(directory: string): Promise<ReadPackage> {
  const found = await readWorkbenchPackage(directory);
  assertPlainNames([found.manifest.name, found.manifest.nameZh]);
  return found;
}

/** What discovery has found so far. */
export interface LegacyAccumulator {
  configs: WorkbenchRuntimeConfig[];
  serverNames: string[];
  symlinks: { packageDir: string; serverName: string }[];
}

/** Adds an older package to what was found. Returns false if its code is missing. */
export async function processLegacyManifest(
  manifest: LegacyManifest,
  packageDir: string,
  isSymlink: boolean,
  dirForLog: string,
  root: { dir: string; source: string },
  found: LegacyAccumulator,
  log: Pick<CategoryLogger, 'info' | 'warn'>,
): Promise<boolean> {
  const { vadavorId, serverName: name, bundleFile, exportName, eager = false } = manifest;
  const where = { vadavorId, rootDir: root.dir, rootSource: root.source };
  const bundlePath = await resolveDeclaredPath(packageDir, bundleFile).catch(() => undefined);
  if (bundlePath === undefined) {
    log.warn('Bundle file not found', { dir: dirForLog, bundleFile, ...where });
    return false;
  }
  found.configs.push({
    vadavorId,
    packageRoot: bothPaths(packageDir),
    mcp: {
      serverName: name,
      eager,
      security: createGuestPolicy(),
      bundle: { ...bothPaths(bundlePath), exportName },
    },
  });
  found.serverNames.push(name);
  if (isSymlink) found.symlinks.push({ packageDir, serverName: name });
  log.info('Discovered VadaVor (legacy format)', {
    serverName: name,
    bundlePath,
    isSymlink,
    ...where,
  });
  return true;
}

/** Returns the manifest of an older package, or undefined if the directory holds a package of the current form. */
export async function readLegacyManifest(directory: string): Promise<LegacyManifest | undefined> {
  const raw = await readJson(directory);
  return isRecord(raw) && 'vadavorId' in raw ? legacyManifestSchema.safeParse(raw).data : undefined;
}

export interface ExtractedManifest {
  id: string;
  name: string;
  version?: string;
  mcp?: unknown;
  ui?: unknown;
  dovriShare?: Record<string, unknown>;
}

/** Reads the manifest of an unpacked archive. Throws an error with the given code if it is unusable. */
export async function readExtractedVadavorManifest(
  directory: string,
  code: ErrorCode,
  log: Pick<CategoryLogger, 'warn'>,
): Promise<ExtractedManifest> {
  const raw = await readJson(directory).catch((cause: unknown) => {
    throw new CodedError(code, { cause });
  });
  if (!isRecord(raw)) throw new CodedError(code);
  const { id, name, version, mcp, ui, dovriShare } = raw;
  if (typeof id !== 'string' || !id || typeof name !== 'string') throw new CodedError(code);
  if (!isSafeVadavorId(id)) {
    log.warn('Rejected pazlkit package with unsafe manifest id', { id: id.slice(0, 200) });
    throw new CodedError(code);
  }
  return {
    id,
    name,
    ...(typeof version === 'string' && { version }),
    mcp,
    ui,
    ...(isRecord(dovriShare) && { dovriShare }),
  };
}

/** Reads the manifest of a package that is to be shared. */
export async function readManifest(
  packageRoot: string,
  requestedId: string,
  log: Pick<CategoryLogger, 'warn'>,
): Promise<Record<string, unknown> & { id: string; name: string }> {
  if (!existsSync(path.join(packageRoot, MANIFEST_FILE))) {
    throw invalid('Workbench package is missing manifest.json');
  }
  const raw = await readJson(packageRoot).catch(() => undefined);
  const { id, name } = isRecord(raw) ? raw : {};
  if (typeof id !== 'string' || !id || typeof name !== 'string') {
    throw invalid('Invalid workbench manifest.json');
  }
  if (id !== requestedId) {
    const message = 'Workbench manifest id differs from requested id while packaging share';
    log.warn(message, { id, requestedId });
  }
  return { ...(raw as Record<string, unknown>), id, name };
}

function parseManifest(raw: unknown): z.infer<typeof manifestSchema> {
  const { data, error } = manifestSchema.safeParse(raw);
  if (data) return data;
  throw invalid(`Invalid workbench manifest.json: ${z.prettifyError(error)}`);
}

async function readJson(directory: string): Promise<unknown> {
  let text: string;
  try {
    text = await readFile(path.join(directory, MANIFEST_FILE), 'utf8');
  } catch (cause) {
    if (errorCode(cause) !== 'ENOENT') throw cause;
    throw invalid('Workbench package is missing manifest.json', cause);
  }
  return parseJson(text.replace(/^\uFEFF/, ''));
}

function bothPaths(file: string): { devPath: string; prodResourcePath: string } {
  return { devPath: file, prodResourcePath: file };
}

function invalid(message: string, cause?: unknown): CodedError {
  return new CodedError('INVALID_WORKBENCH_PACKAGE', { message, cause });
}
