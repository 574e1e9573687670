import { isRecord } from '#shared/json.ts';
import type { EnterpriseSubmission } from '#shared/skills/enterprise-market.ts';
import { readId, readText, withoutEmpty } from '../market/records.ts';

type SubmissionType = EnterpriseSubmission['type'];

/** A submission as the organisation's service describes it. Times are milliseconds since the epoch. */
export interface SubmissionResponse {
  submission_id?: string;
  type?: string;
  status?: string;
  user_id?: string;
  name?: string;
  name_cn?: string;
  description?: string;
  description_cn?: string;
  version?: string;
  clients?: string[];
  reject_reason?: string;
  reviewed_at?: number;
  resource_ref?: string;
  created_at?: number;
  updated_at?: number;
}

const submissionTypes: Readonly<Record<string, SubmissionType>> = {
  skill: 'skill',
  skills: 'skill',
  plugin: 'plugin',
  plugins: 'plugin',
  expert_kit: 'plugin',
  connector: 'connector',
  connectors: 'connector',
};

/** Gives a review row of the premium edition the shape of the organisation's service. */
export function mapBizAdminRowToCompatibleResponse(
  row: Readonly<Record<string, unknown>>,
): SubmissionResponse {
  const snapshot = isRecord(row.snapshot) ? row.snapshot : {};
  return withoutEmpty({
    submission_id: readId(row.id),
    type: readType(row.resource_type),
    status: readText(row.status),
    user_id: readId(row.submitted_by),
    name: readText(snapshot.name),
    name_cn: readText(snapshot.name_cn),
    description: readText(snapshot.description),
    description_cn: readText(snapshot.description_cn),
    version: readText(snapshot.version),
    clients: readTexts(snapshot.clients),
    reject_reason: readText(row.reject_reason),
    reviewed_at: readTime(row.reviewed_at),
    resource_ref: readId(row.resource_id),
    created_at: readTime(row.created_at),
    updated_at: readTime(row.updated_at),
  });
}

/** Returns undefined for a record without an id or a known type. */
export function normalizeSubmission(
  response: unknown,
  expectedType?: SubmissionType,
): EnterpriseSubmission | undefined {
  if (!isRecord(response)) return undefined;
  const submissionId = readId(response.submission_id);
  const type = readType(response.type) ?? expectedType;
  if (!submissionId || !type) return undefined;
  return {
    submissionId,
    type,
    status: readText(response.status) ?? 'pending',
    clients: readTexts(response.clients),
    ...withoutEmpty({
      userId: readId(response.user_id),
      name: readText(response.name),
      nameCn: readText(response.name_cn),
      description: readText(response.description),
      descriptionCn: readText(response.description_cn),
      version: readText(response.version),
      rejectReason: readText(response.reject_reason),
      resourceRef: readId(response.resource_ref),
      reviewedAt: readTime(response.reviewed_at),
      createdAt: readTime(response.created_at),
      updatedAt: readTime(response.updated_at),
    }),
  };
}

function readType(value: unknown): SubmissionType | undefined {
  return typeof value === 'string' && Object.hasOwn(submissionTypes, value)
    ? submissionTypes[value]
    : undefined;
}

function readTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((text) => typeof text === 'string') : [];
}

/** Accepts milliseconds and ISO 8601 texts. */
function readTime(value: unknown): number | undefined {
  const time = typeof value === 'string' ? Date.parse(value) : value;
  return typeof time === 'number' && Number.isFinite(time) ? time : undefined;
}
