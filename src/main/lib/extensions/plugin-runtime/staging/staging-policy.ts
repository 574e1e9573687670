import { chmod, readFile } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { canonicalJsonDigest, sha256Hex } from '#main/lib/system/digest.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { decodeText } from '#shared/decode-text.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { parsePublishedDocument } from '../../plugins/package/frontmatter.ts';
import { pluginManifestLocations } from '../../plugins/package/manifest.ts';
import { skillDocumentPath, stringifyFrontmatter } from '../../skills/skill-document.ts';
import {
  isMissingPathError,
  normalizeRuntimePolicyPath,
  PluginRuntimePathError,
  removePluginRuntimeDeclaredMcpFile,
  resolveTrustedPluginRuntimePath,
} from '../runtime-paths.ts';
import type { PluginRuntimeSnapshot, RuntimePlugin } from '../snapshot.ts';
import {
  type FileOverride,
  PluginRuntimeFileChangedError,
  type PluginStagingPolicy,
} from './runtime-tree.ts';

/** Reports that a plugin's files changed while an artifact was built from them. */
export class PluginRuntimeArtifactSourceChangedError extends CodedError {
  constructor(message?: string) {
    super('PLUGIN_RUNTIME_SOURCE_CHANGED', { message });
  }
}

/** Says why a single plugin could not be copied. The other plugins are not affected. */
export type StageIsolation = 'source-path' | 'source-changed' | 'source-missing';

const mcpFiles = ['.mcp.json', 'mcp.json'];
const manifestPolicies = new SingleFlight<Pick<RuntimePlugin, 'rootPath'>, PluginStagingPolicy>();

/** Returns the policy that keeps a plugin's MCP servers out of the copy. */
export function resolvePluginManifestStagingPolicy(
  plugin: Pick<RuntimePlugin, 'rootPath'>,
): Promise<PluginStagingPolicy> {
  return manifestPolicies.run(plugin, () => collectPluginStagingPolicy(plugin.rootPath));
}

/** Returns the plugin's whole policy, which also gives its skills the names under which engines load them. */
export async function resolvePluginStagingPolicy(
  plugin: RuntimePlugin,
  { snapshot }: { snapshot: Pick<PluginRuntimeSnapshot, 'skills'> },
): Promise<PluginStagingPolicy> {
  const policy = await resolvePluginManifestStagingPolicy(plugin);
  const fileOverrides = new Map(policy.fileOverrides);
  for (const skill of snapshot.skills.filter(({ pluginId }) => pluginId === plugin.pluginId)) {
    const file = skillDocumentPath(skill.entryPath);
    const source = await readFile(await resolveTrustedPluginRuntimePath(plugin.rootPath, file));
    const relativePath = path.relative(plugin.rootPath, file).split(path.sep).join('/');
    fileOverrides.set(relativePath, {
      content: Buffer.from(renameDocument(await decodeText(source), skill.runtimeName)),
      mode: 0o600,
      expectedSourceDigest: sha256Hex(source),
    });
  }
  return { ...policy, fileOverrides };
}

async function collectPluginStagingPolicy(pluginRoot: string): Promise<PluginStagingPolicy> {
  const excludedRelativePaths = [...mcpFiles];
  const expectedAbsentRelativePaths: string[] = [];
  const fileOverrides = new Map<string, FileOverride>();
  for (const location of pluginManifestLocations) {
    const source = await readIfExists(
      await resolveTrustedPluginRuntimePath(pluginRoot, path.join(pluginRoot, location)).catch(
        ignoreMissing,
      ),
    );
    if (!source) {
      expectedAbsentRelativePaths.push(location);
      continue;
    }
    const { text, mcpServers } = sanitizePluginManifestDocument(source.toString('utf8'));
    if (typeof mcpServers === 'string' && mcpServers.trim()) {
      excludedRelativePaths.push(normalizeRuntimePolicyPath(mcpServers, 'MCP declaration', false));
    }
    if (text === undefined || mcpServers === undefined) continue;
    const expectedSourceDigest = sha256Hex(source);
    fileOverrides.set(location, { content: Buffer.from(text), mode: 0o600, expectedSourceDigest });
  }
  return { excludedRelativePaths, expectedAbsentRelativePaths, fileOverrides };
}

/** Returns the manifest without its MCP servers, and their declaration. An unusable manifest has no text. */
export function sanitizePluginManifestDocument(source: string): {
  text?: string;
  mcpServers?: unknown;
} {
  const manifest = parseJson(source.replace(/^\uFEFF/, ''));
  if (!isRecord(manifest)) return {};
  const { mcpServers, ...kept } = manifest;
  return {
    text: mcpServers === undefined ? source : `${JSON.stringify(kept, null, 2)}\n`,
    mcpServers,
  };
}

/** Removes the MCP servers from a plugin that has been copied without a policy. */
export async function sanitizeStagedPluginManifest(stageRoot: string): Promise<void> {
  for (const location of pluginManifestLocations) {
    const file = path.join(stageRoot, location);
    const source = await readIfExists(file);
    if (!source) continue;
    const before = source.toString('utf8');
    const { text, mcpServers } = sanitizePluginManifestDocument(before);
    if (text !== undefined && text !== before) await writeFileAtomic(file, text);
    await chmod(file, 0o600);
    await removePluginRuntimeDeclaredMcpFile(stageRoot, mcpServers);
  }
}

/** Returns a digest that changes whenever the policy would give another copy. */
export function pluginStagingPolicyDigest(policy: PluginStagingPolicy): string {
  const { excludedRelativePaths, expectedAbsentRelativePaths } = policy;
  const fileOverrides = Array.from(policy.fileOverrides, ([relativePath, { mode, content }]) => ({
    relativePath,
    mode,
    contentDigest: sha256Hex(content),
  })).toSorted((a, b) => a.relativePath.localeCompare(b.relativePath));
  return canonicalJsonDigest({ excludedRelativePaths, expectedAbsentRelativePaths, fileOverrides });
}

/** Returns where a file of the plugin is in its copy. */
export function rebaseStagedContributionPath({
  plugin,
  sourcePath,
  stageRoot,
}: {
  plugin: Pick<RuntimePlugin, 'rootPath'>;
  sourcePath: string;
  stageRoot: string;
}): string {
  const relative = path.relative(plugin.rootPath, sourcePath);
  const target = path.resolve(stageRoot, relative);
  const isOutside = relative === '' || relative.startsWith('..') || path.isAbsolute(relative);
  if (isOutside || !isPathInside(path.resolve(stageRoot), target)) {
    throw new PluginRuntimePathError(`Plugin contribution escaped its source root: ${sourcePath}`);
  }
  return target;
}

/**
 * Returns the reason if only this plugin's source is to blame for a failed copy. `roots` are the directories of the
 * copy: a file that is missing there is our own mistake.
 */
export function classifyPluginStageIsolation(
  error: unknown,
  roots: readonly string[],
): StageIsolation | undefined {
  if (error instanceof PluginRuntimePathError) return 'source-path';
  const isChanged =
    error instanceof PluginRuntimeFileChangedError ||
    error instanceof PluginRuntimeArtifactSourceChangedError;
  if (isChanged) return 'source-changed';
  const file = errorCode(error) === 'ENOENT' && (error as NodeJS.ErrnoException).path;
  const isOurs = !file || roots.some((root) => isPathInside(path.resolve(root), file));
  return isOurs ? undefined : 'source-missing';
}

/** Returns the document under another name, with all its other frontmatter. */
export function renameDocument(text: string, name: string): string {
  const { data, body } = parsePublishedDocument(text);
  return stringifyFrontmatter(body, { ...data, name });
}

async function readIfExists(file: string | undefined): Promise<Buffer | undefined> {
  return file === undefined ? undefined : readFile(file).catch(ignoreMissing);
}

function ignoreMissing(error: unknown): undefined {
  if (!isMissingPathError(error)) throw error;
}
