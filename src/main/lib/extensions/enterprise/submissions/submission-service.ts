import { isRecord } from '#shared/json.ts';
import type {
  EnterpriseSubmission,
  EnterpriseSubmissionList,
  SubmissionQuery,
} from '#shared/skills/enterprise-market.ts';
import type { MarketplaceApiClient } from '../market/marketplace-api-client.ts';
import { readSize } from '../market/records.ts';
import { EnterprisePluginSubmissionError } from '../../skill-market/submissions/submission-error.ts';
import { mapBizAdminRowToCompatibleResponse, normalizeSubmission } from './submission-records.ts';

export const ENTERPRISE_SUBMISSIONS_PATH = '/api/v1/organizations/current/submissions';
export const PREMIUM_SUBMISSIONS_PATH = '/api/v1/enterprise-market/submissions';

interface Deps {
  api: Pick<MarketplaceApiClient, 'get' | 'post'>;
  submissionsPath?: string;
  /** Converts a record of the service before it is read. */
  toResponse?: (record: Record<string, unknown>) => object;
}

/** Lists what members have submitted to their organisation's market, and sends new submissions. */
export class EnterpriseSubmissionService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async list(query: SubmissionQuery): Promise<EnterpriseSubmissionList> {
    const { type, status, page, pageSize } = query;
    const response = await this.#deps.api.get(this.#path, {
      type,
      status,
      'pagination.current_page': page,
      'pagination.page_size': pageSize,
    });
    const { submissions: records, pages } = isRecord(response) ? response : {};
    const submissions = Array.isArray(records)
      ? records.flatMap((record) => this.#read(record, type) ?? [])
      : [];
    const total = isRecord(pages) ? readSize(pages.total_size) : undefined;
    return { submissions, totalSize: total ?? submissions.length };
  }

  async get(submissionId: string): Promise<EnterpriseSubmission> {
    const path = `${this.#path}/${encodeURIComponent(submissionId)}`;
    return this.#require(await this.#deps.api.get(path));
  }

  /** Sends a submission of the type and returns it as the service has recorded it. */
  async submit(type: EnterpriseSubmission['type'], body: object): Promise<EnterpriseSubmission> {
    return this.#require(await this.#deps.api.post(`${this.#path}/${type}s`, body), type);
  }

  get #path(): string {
    return this.#deps.submissionsPath ?? ENTERPRISE_SUBMISSIONS_PATH;
  }

  #require(response: unknown, type?: EnterpriseSubmission['type']): EnterpriseSubmission {
    const record = isRecord(response) && isRecord(response.submission) ? response.submission : null;
    const submission = this.#read(record ?? response, type);
    if (submission) return submission;
    throw new EnterprisePluginSubmissionError('invalid_submission_response', { stage: 'submit' });
  }

  #read(record: unknown, type?: EnterpriseSubmission['type']): EnterpriseSubmission | undefined {
    const { toResponse } = this.#deps;
    return normalizeSubmission(toResponse && isRecord(record) ? toResponse(record) : record, type);
  }
}

/** Creates the service for the premium edition, whose review rows have their own shape. */
export function createPremiumSubmissionService(
  api: Pick<MarketplaceApiClient, 'get' | 'post'>,
): EnterpriseSubmissionService {
  return new EnterpriseSubmissionService({
    api,
    submissionsPath: PREMIUM_SUBMISSIONS_PATH,
    toResponse: mapBizAdminRowToCompatibleResponse,
  });
}
