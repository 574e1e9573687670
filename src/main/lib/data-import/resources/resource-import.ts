import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  collectPackageFiles,
  type PackageFile,
} from '#main/lib/extensions/plugins/package/package-files.ts';
import type { PluginSelections } from '#main/lib/extensions/plugin-market/plugin-selections.ts';
import type { SkillUploads } from '#main/lib/extensions/skill-market/upload/skill-uploads.ts';
import type { McpConfigImport } from '#main/lib/mcp/connector-service/config-import.ts';
import { readRegularFile } from '#main/lib/system/contained-files.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import {
  type ImportableResource,
  type ImportRequest,
  type ResourceKind,
} from '#shared/data-import/import-page.ts';
import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import { CodedError, errorCode, errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { ImportControl } from '../workflow/import-control.ts';
import { copySourceFile } from '../workflow/source-files.ts';
import type { ResourceFolder, SourceResources } from './source-resources.ts';

interface Deps {
  uploads: Pick<SkillUploads, 'uploadFrom' | 'complete' | 'discard'>;
  selections: Pick<PluginSelections, 'selectFrom' | 'installSelectedPackage' | 'discard'>;
  connectors: Pick<McpConfigImport, 'inspectMcpConfigImport' | 'importMcpConfig'>;
  /** Return what is here. */
  listSkills: () => Promise<readonly InstalledFolder[]>;
  listPlugins: () => Promise<readonly InstalledFolder[]>;
  switchOffSkill: (folderName: string) => Promise<unknown>;
}

interface InstalledFolder {
  folderName: string;
  name: string;
}

interface Run {
  control: ImportControl;
  onProgress: (progress: { current: number; total: number; label: string }) => void;
  onImported: (kind: ResourceKind) => void;
  addIssue: (issue: ImportItemIssue) => void;
}

const maxFolderBytes = 128 * 1024 ** 2;
const maxConfigBytes = 1024 ** 2;
const conflictCodes = ['SKILL_RUNTIME_NAME_CONFLICT', 'SKILL_TARGET_EXISTS'];

/**
 * Imports skills, plugins and connectors. What is here already keeps its place. Plugins and connectors come in switched
 * off, because they can run programs that the user has not seen here yet.
 */
export class ResourceImport {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async list(source: SourceResources): Promise<ImportableResource[]> {
    const { listSkills, listPlugins } = this.#deps;
    return [
      ...describeFolders('skill', source.skills, await listSkills()),
      ...describeFolders('plugin', source.plugins, await listPlugins()),
      ...(await this.#listConnectors(source)),
    ];
  }

  /** Throws only if the import is cancelled or the user signs out. */
  async importChosen(
    source: SourceResources,
    wanted: ImportRequest['resources'],
    { control, onProgress, onImported, addIssue }: Run,
  ): Promise<void> {
    const chosen = (await this.list(source)).filter(({ kind, id }) =>
      wanted.some((one) => one.kind === kind && one.id === id),
    );
    const total = chosen.length;
    for (const [current, { kind, id, name }] of chosen.entries()) {
      onProgress({ current, total, label: name });
      await control.checkpoint();
      try {
        const isNew = await control.whileSignedIn(() =>
          this.#importOne(source, kind, id, control.signal),
        );
        if (isNew) onImported(kind);
        else addIssue({ item: name, code: 'RESOURCE_EXISTS' });
      } catch (error) {
        control.signal.throwIfAborted();
        if (hasErrorCode(error, 'IDENTITY_SCOPE_STALE')) throw error;
        addIssue({ item: name, ...toIssue(error) });
      }
    }
  }

  /** Returns false if there is one of that name here. */
  async #importOne(
    source: SourceResources,
    kind: ResourceKind,
    id: string,
    signal: AbortSignal,
  ): Promise<boolean> {
    requireChatIdentityScope();
    if (kind === 'connector') return this.#importConnector(source, id);
    const folders = kind === 'skill' ? source.skills : source.plugins;
    const folder = folders.find(({ directory }) => path.basename(directory) === id)!;
    const files = await collectPackageFiles(folder.directory, true);
    await assertSize(files);
    return withTemporaryDirectory('import-', async (temporary) => {
      const staged = path.join(temporary, folder.folderName);
      if (kind === 'skill' && source.stageSkill) await source.stageSkill(folder.directory, staged);
      else {
        for (const file of files) {
          await copySourceFile(file.source, path.join(staged, file.relative), signal);
        }
      }
      return kind === 'skill' ? this.#installSkill(staged, folder) : this.#installPlugin(staged);
    });
  }

  async #installSkill(staged: string, { name, isSwitchedOff }: ResourceFolder): Promise<boolean> {
    const { uploads, switchOffSkill } = this.#deps;
    let result = await uploads.uploadFrom(staged);
    if ('requireConfig' in result) {
      const { tempDir, parsedMetadata } = result;
      const description = parsedMetadata.description || name;
      const decision = { tempDir, name: parsedMetadata.name || name, description };
      result = await uploads.complete(decision).catch(async (error: unknown) => {
        await uploads.discard(tempDir);
        throw error;
      });
    }
    if (!result.success) await uploads.discard(result.tempDir);
    else if (isSwitchedOff) await switchOffSkill(result.folderName);
    return result.success;
  }

  async #installPlugin(staged: string): Promise<boolean> {
    const { selections } = this.#deps;
    const { selectionId, isInstalled } = await selections.selectFrom(staged);
    try {
      if (isInstalled) return false;
      await selections.installSelectedPackage(selectionId, { isSwitchedOff: true });
      return true;
    } finally {
      await selections.discard(selectionId);
    }
  }

  async #listConnectors({ connectorFile }: SourceResources): Promise<ImportableResource[]> {
    const text = await readConfig(connectorFile);
    if (connectorFile === undefined || text === undefined) return [];
    const describe = (name: string, state: ImportableResource['state']): ImportableResource => ({
      kind: 'connector',
      id: name,
      name,
      state,
    });
    const scope = requireChatIdentityScope();
    try {
      const { items, unusableItems } = this.#deps.connectors.inspectMcpConfigImport(scope, text);
      return [
        ...items.map(({ serverName, targetExists, legacyCredentialRepairable = false }) =>
          describe(serverName, targetExists && !legacyCredentialRepairable ? 'exists' : 'new'),
        ),
        ...unusableItems.map(({ serverName }) => describe(serverName, 'unusable')),
      ];
    } catch (error) {
      if (!hasErrorCode(error, 'MCP_CONFIG_TEXT_INVALID')) throw error;
      return [describe(path.basename(connectorFile), 'unusable')];
    }
  }

  async #importConnector({ connectorFile }: SourceResources, name: string): Promise<boolean> {
    const text = await readConfig(connectorFile);
    if (text === undefined) return false;
    const names = new Set([name]);
    const { importedCount } = await this.#deps.connectors.importMcpConfig(
      requireChatIdentityScope(),
      text,
      {
        conflictStrategy: 'target-wins',
        reservedServerStrategy: 'skip',
        includeServerNames: names,
        repairLegacyServerNames: names,
        disableImported: true,
        credentialStrategy: 'preserve',
      },
    );
    return importedCount > 0;
  }
}

function describeFolders(
  kind: ResourceKind,
  folders: readonly ResourceFolder[],
  installed: readonly InstalledFolder[],
): ImportableResource[] {
  const keyOf = (name: string): string => name.toLowerCase();
  const folderNames = new Set(installed.map(({ folderName }) => keyOf(folderName)));
  const names = new Set(installed.map(({ name }) => keyOf(name)));
  return folders.map(({ directory, name, folderName }) => {
    const isTaken = folderNames.has(keyOf(folderName)) || names.has(keyOf(name));
    const state = isTaken ? 'exists' : 'new';
    return { kind, id: path.basename(directory), name, state: folderName ? state : 'unusable' };
  });
}

/** Returns undefined if there is no configuration that can be read. */
async function readConfig(file: string | undefined): Promise<string | undefined> {
  const content = file && (await readRegularFile(file, maxConfigBytes).catch(() => undefined));
  return content ? content.toString('utf8') : undefined;
}

/** A folder may hold anything, and is copied more than once. */
async function assertSize(files: readonly PackageFile[]): Promise<void> {
  let bytes = 0;
  for (const { source } of files) bytes += (await lstat(source)).size;
  if (bytes > maxFolderBytes) throw new CodedError('WORKSPACE_SIZE_LIMIT');
}

function toIssue(error: unknown): Pick<ImportItemIssue, 'code' | 'reason'> {
  const code = errorCode(error) ?? '';
  if (code === 'WORKSPACE_SIZE_LIMIT') return { code: 'RESOURCE_TOO_LARGE' };
  if (conflictCodes.includes(code)) return { code: 'RESOURCE_EXISTS' };
  return { code: 'RESOURCE_FAILED', reason: errorMessage(error) };
}
