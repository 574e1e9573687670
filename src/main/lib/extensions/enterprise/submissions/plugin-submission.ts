import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import type {
  EnterpriseSubmission,
  PluginDraftPreview,
  SubmissionDraft,
} from '#shared/skills/enterprise-market.ts';
import { getPluginDirectories } from '../../plugins/plugin-roots.ts';
import type { MarketplaceApiClient } from '../market/marketplace-api-client.ts';
import { readText, withoutEmpty } from '../market/records.ts';
import {
  adaptToLegacyLayout,
  inspectLocalPackageFile,
  inspectPluginPackage,
  packPlugin,
  type PluginInspection,
} from './plugin-package.ts';
import {
  EnterprisePluginSubmissionError,
  packageSizeExceeded,
} from '../../skill-market/submissions/submission-error.ts';
import {
  ENTERPRISE_SUBMISSIONS_PATH,
  type EnterpriseSubmissionService,
} from './submission-service.ts';
import {
  type EnterpriseJupaUploadProvider,
  enterpriseJupaUploadProvider,
  parseUploadCredentials,
  type UploadCredentials,
} from '../../skill-market/submissions/upload-provider.ts';

interface ContentMetadata {
  name: string;
  description?: string;
}

/** What the market shows of a submitted plugin. */
export interface PluginDraftMetadata {
  name: string;
  displayName?: string;
  displayNameCn?: string;
  displayNameEn?: string;
  version?: string;
  readmeContent?: string;
  readmeContentCn?: string;
  skills: (ContentMetadata & { id: string; argumentHint?: string })[];
  commands: ContentMetadata[];
  connectors: { id: string; name: string }[];
}

export interface PreparedPlugin {
  buffer: Buffer;
  /** Undefined if the package could not be inspected. */
  metadata?: PluginDraftMetadata;
}

/** Packs an installed plugin. Throws an error that names "plugin.json" if the manifest is missing or invalid. */
export type PluginPackageFacade = (folderName: string) => Promise<PreparedPlugin>;

interface Deps {
  submissionService: Pick<EnterpriseSubmissionService, 'submit'>;
  apiClient: Pick<MarketplaceApiClient, 'post'>;
  packageFacade?: PluginPackageFacade;
  jupaUploadProvider?: Pick<EnterpriseJupaUploadProvider, 'upload'>;
  submissionsPath?: string;
  readFile?: (file: string) => Promise<Buffer>;
  inspectPackageFile?: (file: string) => Promise<PluginInspection>;
  /** Refuses a submission without a description and a version. */
  requirePublishFields?: boolean;
}

export const MAX_DIRECT_PLUGIN_PACKAGE_SIZE = 50 * 1024 * 1024;

/** Submits members' plugins to their organisation's market. */
export class EnterprisePluginSubmissionService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns what a package file says of itself, or null if it cannot be inspected. */
  async inspectDraftPackage(file: string): Promise<PluginDraftPreview | null> {
    const { metadata } = await this.prepareDraftPackage(file);
    if (!metadata) return null;
    const { name, displayName, displayNameCn = displayName, displayNameEn, version } = metadata;
    return { name, ...withoutEmpty({ displayNameCn, displayNameEn, version }) };
  }

  /** Reads a package file for submission. It must be a zip and small enough, also once it is adapted. */
  async prepareDraftPackage(file: string): Promise<PreparedPlugin> {
    const { readFile: read = readFile, inspectPackageFile = inspectLocalPackageFile } = this.#deps;
    if (path.extname(file).toLowerCase() !== '.zip') {
      const reason = 'package_file_invalid';
      throw new EnterprisePluginSubmissionError('plugin_manifest_invalid', { reason });
    }
    const original = await read(file);
    assertPackageSize(original);
    const buffer = await adaptToLegacyLayout(original);
    assertPackageSize(buffer);
    const inspection = await inspectPackageFile(file).catch(() => undefined);
    return { buffer, ...(inspection && { metadata: this.metadataFromInspection(inspection) }) };
  }

  /** Packs an installed plugin of the user. */
  async preparePackage({ folderName }: { folderName: string }): Promise<PreparedPlugin> {
    const { packageFacade = packInstalledPlugin } = this.#deps;
    try {
      const prepared = await packageFacade(folderName);
      assertPackageSize(prepared.buffer);
      return prepared;
    } catch (error) {
      const message = errorMessage(error).toLowerCase();
      if (message.includes('missing plugin.json')) {
        throw new EnterprisePluginSubmissionError('plugin_manifest_missing', {
          errorCode: '46705',
        });
      }
      if (!message.includes('plugin.json')) throw error;
      throw new EnterprisePluginSubmissionError('plugin_manifest_invalid', { errorCode: '46706' });
    }
  }

  metadataFromInspection(inspection: PluginInspection): PluginDraftMetadata {
    return toPluginMetadata(inspection);
  }

  async issueUploadCredentials(name: string): Promise<UploadCredentials> {
    const { apiClient, submissionsPath = ENTERPRISE_SUBMISSIONS_PATH } = this.#deps;
    const request = { type: 'plugin', name };
    return parseUploadCredentials(
      await apiClient.post(`${submissionsPath}/upload-credentials`, request),
    );
  }

  /** Submits an installed plugin, or the package in `draftFile`. */
  async submit(draft: SubmissionDraft, draftFile?: string): Promise<EnterpriseSubmission> {
    const {
      submissionService,
      jupaUploadProvider = enterpriseJupaUploadProvider,
      requirePublishFields = false,
    } = this.#deps;
    const { buffer, metadata } = draftFile
      ? await this.prepareDraftPackage(draftFile)
      : await this.preparePackage(draft);
    const name = metadata?.name ?? draft.folderName;
    const version = readText(draft.version) ?? metadata?.version;
    if (requirePublishFields && (!readText(draft.description) || !version)) {
      const reason = 'publish_fields_missing';
      throw new EnterprisePluginSubmissionError('plugin_manifest_invalid', { reason });
    }
    const credentials = await this.issueUploadCredentials(name);
    await jupaUploadProvider.upload(credentials, buffer, `${name}.zip`);
    return submissionService.submit('plugin', {
      upload_id: credentials.upload_id,
      object_key: credentials.object_key,
      name,
      display_name: draft.displayName,
      ...withoutEmpty({
        display_name_cn: readText(draft.displayNameCn),
        description: readText(draft.description),
        description_cn: readText(draft.descriptionCn),
        version,
        category_id: draft.categoryId,
        readme: metadata?.readmeContent,
        readme_cn: metadata?.readmeContentCn,
        skills: metadata?.skills,
        commands: metadata?.commands,
        connectors: metadata?.connectors,
      }),
      clients: ['desktop'],
    });
  }
}

/** Returns the folder of a plugin that the user has installed. */
export async function resolveUserPluginPath(folderName: string): Promise<string> {
  return (await getPluginDirectories().resolveUserPluginDir(folderName)).directory;
}

const packInstalledPlugin: PluginPackageFacade = async (folderName) => {
  const directory = await resolveUserPluginPath(folderName);
  const metadata = toPluginMetadata(await inspectPluginPackage(directory));
  return { buffer: await packPlugin(directory), metadata };
};

function toPluginMetadata(inspection: PluginInspection): PluginDraftMetadata {
  const { packageName, name, displayName, displayNameCn, displayNameEn, version } = inspection;
  const describe = (entry: {
    name: string;
    nameEn?: string;
    description?: string;
    descriptionEn?: string;
  }): ContentMetadata => ({
    name: entry.nameEn ?? entry.name,
    ...withoutEmpty({ description: entry.descriptionEn || entry.description || undefined }),
  });
  return {
    name: packageName ?? name,
    ...withoutEmpty({
      displayName,
      displayNameCn,
      displayNameEn,
      version,
      readmeContent: inspection.readmeEn,
      readmeContentCn: inspection.readme,
    }),
    skills: inspection.skills.map((skill) => ({
      id: skill.folderName,
      ...describe(skill),
      ...withoutEmpty({ argumentHint: skill.argumentHint }),
    })),
    commands: inspection.commands.map(describe),
    connectors: inspection.connectors.map(({ id, name: label }) => ({ id, name: label })),
  };
}

function assertPackageSize({ length }: Buffer): void {
  if (length <= MAX_DIRECT_PLUGIN_PACKAGE_SIZE) return;
  throw packageSizeExceeded(MAX_DIRECT_PLUGIN_PACKAGE_SIZE, length);
}
