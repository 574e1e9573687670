import { lstat, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { MANIFEST_FILE, readManifest, readWorkbenchPackage } from './manifest.ts';
import { listPageImages } from './page-documents.ts';
import { resolveDeclaredPath, RUNTIME_STATE_FILES } from './paths.ts';

interface SharePreview {
  vadavorId: string;
  name: string;
  capabilities: string[];
  /** The connectors without which the package does not work. */
  requiredServers: string[];
  recommendedModeId?: string;
  workbenchType: string;
  hasMcpApp: boolean;
  hasWorkspaceDataView: boolean;
  takesChatInputContext: boolean;
}

interface PackedWorkbench {
  buffer: Buffer;
  fileName: string;
  fileSize: number;
  fileHash: string;
  manifest: Record<string, unknown>;
  preview: SharePreview;
}

const maxBytes = 128 * 1024 ** 2;
const secretFile = /^(?:\.env.*|.*\.(?:pem|key|p12|pfx|log|sqlite|db|tmp|bak))$/i;

/**
 * Packs what the manifest names: its code, its page with the files beside it, skills, agents, the prompt and the licence.
 * Links, hidden files, secrets and what runtimes have stored stay out.
 */
export async function packageVadavorToZipBuffer(
  { packageRoot, vadavorId, modeId }: { packageRoot: string; vadavorId: string; modeId?: string },
  log: Pick<CategoryLogger, 'warn'>,
): Promise<PackedWorkbench> {
  const manifest = await readManifest(packageRoot, vadavorId, log);
  await readWorkbenchPackage(packageRoot);
  const { default: yazl } = await import('yazl');
  const zip = new yazl.ZipFile();
  let total = 0;
  for (const file of await listSharedFiles(packageRoot, manifest)) {
    const source = path.join(packageRoot, file);
    const { size, mode } = await lstat(source);
    total += size;
    if (total > maxBytes) throw new CodedError('SHARE_SIZE_EXCEEDED');
    zip.addBuffer(await readFile(source), file, { compressionLevel: 6, mode });
  }
  zip.end();
  const packed = await buffer(zip.outputStream);
  const { id, version } = manifest;
  return {
    buffer: packed,
    fileName: typeof version === 'string' && version ? `${id}-v${version}.zip` : `${id}.zip`,
    fileSize: packed.length,
    fileHash: sha256Hex(packed),
    manifest,
    preview: createPreview(manifest, modeId),
  };
}

async function listSharedFiles(
  packageRoot: string,
  manifest: Record<string, unknown>,
): Promise<string[]> {
  const { mcp, ui, skills, systemPrompt, agents, icon } = manifest;
  const bundleFile = isRecord(mcp) ? mcp.bundleFile : manifest.bundleFile;
  const declared = [
    bundleFile,
    systemPrompt,
    agents,
    icon,
    ...(isRecord(ui) && typeof ui.entry === 'string'
      ? [folderOf(ui.entry), ...(await listPageImages(packageRoot, ui.entry))]
      : []),
    isRecord(skills) && skills.dir,
    ...(Array.isArray(manifest.files) ? manifest.files : []),
  ].filter((file) => typeof file === 'string');
  const files = new Set([MANIFEST_FILE]);
  const root = await readdir(packageRoot, { withFileTypes: true });
  for (const entry of root) {
    if (entry.isFile() && /^(?:readme|licen[cs]e|notice)(?:\.\w+)?$/i.test(entry.name)) {
      files.add(entry.name);
    }
  }
  for (const one of declared) {
    const resolved = await resolveDeclaredPath(packageRoot, one);
    for (const file of await listFiles(resolved)) {
      files.add(path.relative(packageRoot, file).split(path.sep).join('/'));
    }
  }
  return Array.from(files).toSorted();
}

/** A page comes with the files beside it, unless it lies at the root of the package. */
function folderOf(entry: string): string {
  const folder = path.posix.dirname(entry);
  return folder === '.' ? entry : folder;
}

async function listFiles(target: string): Promise<string[]> {
  const name = path.basename(target);
  const stats = await lstat(target);
  const isLeftOut = secretFile.test(name) || name.startsWith('.') || name === 'node_modules';
  if (isLeftOut || RUNTIME_STATE_FILES.includes(name)) return [];
  if (stats.isFile()) return [target];
  if (!stats.isDirectory()) return [];
  const names = await readdir(target);
  return (await Promise.all(names.map((child) => listFiles(path.join(target, child))))).flat();
}

function createPreview(manifest: Record<string, unknown>, modeId?: string): SharePreview {
  const { id, name, mcp, ui, skills, agents, systemPrompt } = manifest;
  const declared = { tools: mcp, views: ui, skills, agents, instructions: systemPrompt };
  const capabilities = Object.entries(declared).filter(([, value]) => value !== undefined);
  const { requiredServers } = manifest;
  return {
    vadavorId: String(id),
    name: String(name),
    capabilities: capabilities.map(([capability]) => capability),
    requiredServers: Array.isArray(requiredServers)
      ? requiredServers.filter((server) => typeof server === 'string')
      : [],
    ...(modeId !== undefined && { recommendedModeId: modeId }),
    workbenchType: modeId ?? 'general',
    hasMcpApp: isRecord(mcp) || isRecord(ui),
    hasWorkspaceDataView: manifest.workspaceDataView === true,
    takesChatInputContext: manifest.chatInputContext === true,
  };
}
