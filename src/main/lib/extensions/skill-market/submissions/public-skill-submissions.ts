import * as z from 'zod';
import { skillSubmissionsPath } from '#shared/extension-market/paths.ts';
import {
  type UploadCredentials,
  uploadCredentialsSchema,
} from '#shared/extension-market/market-wire.ts';
import type {
  SkillSubmission,
  SkillSubmissionInput,
  SkillSubmissionList,
} from '#shared/extension-market/skill-records.ts';
import { CodedError } from '#shared/errors.ts';
import type { MarketplaceApiClient } from '../../enterprise/market/marketplace-api-client.ts';
import { MarketplaceApiHttpError } from '../../enterprise/market/marketplace-api-error.ts';
import type { SkillSubmissionPackageFacade } from './skill-package.ts';
import type { EnterpriseJupaUploadProvider } from './upload-provider.ts';
import { PublicSkillClientHttpError, PublicSkillSubmissionError } from './submission-errors.ts';

export interface AccountContext {
  userId: string;
  /** Whom the market names as the provider. */
  name?: string;
  isPersonalVersion: boolean;
}

interface Deps {
  client: Pick<MarketplaceApiClient, 'get' | 'post'>;
  packages: Pick<SkillSubmissionPackageFacade, 'preparePackage'>;
  uploads: Pick<EnterpriseJupaUploadProvider, 'upload'>;
  /** Returns undefined while nobody is signed in. */
  getAccount: () => AccountContext | undefined;
  /** Returns a guard that throws once the identity has changed. */
  captureIdentity: () => () => void;
}

const firstPage = 1;
const defaultPageSize = 20;
/** Bounds what is read if the market names a wrong number of pages. */
const maxPages = 100;
const defaultVersion = '1.0.0';
const defaultCategory = 'other';
const targetClients = ['desktop'];

const text = z.string().nullish();

const recordSchema = z.looseObject({
  submission_id: z.string().min(1),
  status: z.string(),
  name: text,
  name_cn: text,
  description: text,
  version: text,
  category: text,
  reject_reason: text,
  available_actions: z.array(z.string()).default([]),
  created_at: z.number().nullish(),
  updated_at: z.number().nullish(),
});

const pageSchema = z.looseObject({
  items: z.array(z.unknown()),
  pagination: z
    .looseObject({
      total_count: z.coerce.number().optional(),
      max_page: z.coerce.number().optional(),
    })
    .optional(),
});

/** Submits the user's own skills to the public market, and lists what they have submitted. */
export class PublicSkillSubmissionService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async submit({ source, form }: SkillSubmissionInput): Promise<SkillSubmission> {
    const assertCurrent = this.#requireAuthenticatedAccount();
    assertInstalled(source);
    const { skill, uploadId } = await this.#prepareAndUpload(source.folderName, assertCurrent);
    const nameCn = form.nameCn?.trim();
    const record = await this.#post(
      skillSubmissionsPath,
      {
        version: skill.version?.trim() || defaultVersion,
        client_source_id: source.folderName,
        upload_id: uploadId,
        listing: {
          name: skill.name,
          ...(nameCn && nameCn !== skill.name && { name_cn: nameCn }),
          provider_name: this.#deps.getAccount()?.name,
          description: skill.description,
          clients: [...targetClients],
          category: form.category?.trim() || skill.category || defaultCategory,
          technical_name: skill.name,
          readme_content: skill.readme,
        },
      },
      assertCurrent,
    );
    return normalizeSubmission(record);
  }

  async listMine({
    pageSize = defaultPageSize,
    search,
  }: { pageSize?: number; search?: string } = {}): Promise<SkillSubmissionList> {
    const assertCurrent = this.#requireAuthenticatedAccount();
    const fetchPage = async (page: number) =>
      pageSchema.parse(
        await this.#get(skillSubmissionsPath, assertCurrent, {
          page,
          page_size: pageSize,
          search: search?.trim() || undefined,
        }),
      );
    const first = await fetchPage(firstPage);
    const namedLastPage = first.pagination?.max_page || firstPage;
    const lastPage = Math.min(Math.max(firstPage, namedLastPage), maxPages);
    const furtherPages = Array.from({ length: lastPage - firstPage }, (_, index) =>
      fetchPage(firstPage + 1 + index),
    );
    const publications = [first, ...(await Promise.all(furtherPages))].flatMap(
      ({ items }) => items,
    );
    const submissions = await Promise.all(
      publications.map(async (raw) => {
        const publication = normalizeSubmission(raw);
        return (await this.#findDetail(publication.submissionId, assertCurrent)) ?? publication;
      }),
    );
    const totalSize = first.pagination?.total_count ?? submissions.length;
    return { submissions, page: { currentPage: firstPage, pageSize, totalSize, lastPage } };
  }

  async resubmit({
    submissionId,
    input,
  }: {
    submissionId: string;
    input: SkillSubmissionInput;
  }): Promise<SkillSubmission> {
    const assertCurrent = this.#requireAuthenticatedAccount();
    assertInstalled(input.source);
    const path = `${skillSubmissionsPath}/${encodeURIComponent(submissionId)}`;
    const { availableActions } = normalizeSubmission(await this.#get(path, assertCurrent));
    requireAvailableAction(availableActions, 'resubmit');
    const { folderName } = input.source;
    const { skill, uploadId } = await this.#prepareAndUpload(folderName, assertCurrent);
    const nameCn = input.form.nameCn?.trim();
    const category = input.form.category?.trim();
    const record = await this.#post(
      `${path}/resubmit`,
      {
        version: skill.version?.trim() || defaultVersion,
        upload_id: uploadId,
        listing: {
          ...(nameCn && { name_cn: nameCn }),
          description: skill.description,
          ...(category && { category }),
          readme_content: skill.readme,
        },
      },
      assertCurrent,
    );
    return normalizeSubmission(record);
  }

  normalizeCredentials(raw: unknown): UploadCredentials {
    const { data } = uploadCredentialsSchema.safeParse(raw);
    if (data) return data;
    throw new PublicSkillSubmissionError('invalid_submission_response', {
      stage: 'upload_credentials',
    });
  }

  async #prepareAndUpload(folderName: string, assertCurrent: () => void) {
    const { packages, uploads } = this.#deps;
    const skill = await packages.preparePackage(folderName);
    assertCurrent();
    const answer = await this.#post(
      `${skillSubmissionsPath}/upload-credentials`,
      { type: 'skill', name: skill.name },
      assertCurrent,
    );
    const credentials = this.normalizeCredentials(answer);
    await uploads.upload(credentials, skill.buffer, skill.fileName);
    assertCurrent();
    return { skill, uploadId: credentials.upload_id };
  }

  /** Returns undefined if the market no longer has the submission. */
  async #findDetail(id: string, assertCurrent: () => void): Promise<SkillSubmission | undefined> {
    try {
      const path = `${skillSubmissionsPath}/${encodeURIComponent(id)}`;
      return normalizeSubmission(await this.#get(path, assertCurrent));
    } catch (error) {
      if (error instanceof PublicSkillClientHttpError && error.status === 404) return undefined;
      throw error;
    }
  }

  #get(
    path: string,
    assertCurrent: () => void,
    query?: Parameters<MarketplaceApiClient['get']>[1],
  ): Promise<unknown> {
    return this.#deps.client.get(path, query, assertCurrent).catch(rethrow);
  }

  #post(path: string, body: object, assertCurrent: () => void): Promise<unknown> {
    return this.#deps.client.post(path, body, assertCurrent).catch(rethrow);
  }

  #requireAuthenticatedAccount(): () => void {
    if (!this.#deps.getAccount()) throw new CodedError('UNAUTHORIZED');
    return this.#deps.captureIdentity();
  }
}

function rethrow(error: unknown): never {
  if (!(error instanceof MarketplaceApiHttpError)) throw error;
  throw new PublicSkillClientHttpError(error.status, error);
}

function assertInstalled({ kind }: SkillSubmissionInput['source']): void {
  if (kind === 'installed') return;
  throw new PublicSkillSubmissionError('invalid_submission_form', { field: 'source' });
}

function requireAvailableAction(available: readonly string[], action: string): void {
  if (available.includes(action)) return;
  throw new PublicSkillSubmissionError('action_unavailable', { action });
}

function normalizeSubmission(raw: unknown): SkillSubmission {
  const record = recordSchema.parse(raw);
  return {
    submissionId: record.submission_id,
    status: record.status,
    name: record.name ?? '',
    nameCn: record.name_cn || undefined,
    description: record.description || undefined,
    version: record.version || undefined,
    category: record.category || undefined,
    rejectReason: record.reject_reason || undefined,
    availableActions: record.available_actions,
    createdAt: record.created_at ?? undefined,
    updatedAt: record.updated_at ?? undefined,
  };
}
