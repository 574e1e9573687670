import { hasOnlyKeys } from '#shared/embedded-apps/json-data.ts';
import { canonicalJson, isRecord, parseJson } from '#shared/json.ts';
import type {
  RequestContext,
  SessionEventPublication,
  SessionTurnMeta,
  UpdateSessionRequest,
} from './api.ts';
import { DesktopSessionSdkError, invalidRequest, PersonalAssistantError } from './errors.ts';
import type { SessionEventLogRow } from './event-streams.ts';

// The requests of other devices are checked before anything acts on them.

const maxPaStringLength = 256;
const maxIdempotencyKeyBytes = 128;
const maxProjectNameLength = 255;
const maxAnswerLength = 8000;

const loneSurrogate = /\p{Surrogate}/u;
const projectId = /^prj_[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/;

export const isNonBlank = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '';

export const isUnsigned = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 0;

/** Tests for the id under which other devices know a project. */
export const isPublicProjectId = (value: unknown): value is string =>
  typeof value === 'string' && projectId.test(value);

const isDateTime = (value: unknown): boolean =>
  typeof value === 'string' && !Number.isNaN(Date.parse(value));

/** Tests for a time as text or in milliseconds since the epoch. */
export const isTimestamp = (value: unknown): boolean => isUnsigned(value) || isDateTime(value);

/** A surrogate pair counts as one character. */
function isAtMost(text: string, characters: number): boolean {
  return (
    text.length <= characters ||
    (text.length <= 2 * characters && Array.from(text).length <= characters)
  );
}

export function assertText(value: unknown, field: string): asserts value is string {
  if (typeof value !== 'string' || value === '') {
    throw invalidRequest(`${field} must be a non-empty string`, field);
  }
}

export function assertUnsigned(value: unknown, field: string): asserts value is number {
  if (!isUnsigned(value)) throw invalidRequest(`${field} must be a non-negative integer`, field);
}

export function assertRuntimeContext(
  context: unknown,
  runtimeId: string,
): asserts context is RequestContext {
  if (!isRecord(context)) throw invalidRequest('missing context');
  const { actorType, deadlineAt } = context;
  if (actorType !== undefined && actorType !== 'user' && actorType !== 'personal_assistant') {
    throw invalidRequest('context.actorType must be user or personal_assistant');
  }
  assertText(context.requestId, 'context.requestId');
  assertText(context.runtimeId, 'context.runtimeId');
  if (context.runtimeId !== runtimeId) {
    throw new DesktopSessionSdkError(
      'PERMISSION_DENIED',
      'INVALID_REQUEST',
      'request runtime_id does not match this desktop runtime',
    );
  }
  if (deadlineAt !== undefined && deadlineAt !== '' && !isDateTime(deadlineAt)) {
    throw invalidRequest('context.deadlineAt must be an ISO timestamp');
  }
}

export function assertPaString(value: unknown): asserts value is string {
  if (typeof value !== 'string' || !isAtMost(value, maxPaStringLength)) {
    throw invalidRequest('pa_str must be a string of at most 256 Unicode characters');
  }
  if (loneSurrogate.test(value)) throw invalidRequest('pa_str must contain valid Unicode');
}

export function assertSessionExtraData(extraData: unknown): void {
  if (extraData === undefined) return;
  if (!isRecord(extraData)) throw invalidRequest('extraData must be an object');
  if (!hasOnlyKeys(extraData, ['eva_audio_stream', 'personal_assistant'])) {
    throw invalidRequest('unsupported extraData field');
  }
  const { eva_audio_stream: audio, personal_assistant: assistant } = extraData;
  if ('eva_audio_stream' in extraData && !(isRecord(audio) && hasOnlyKeys(audio, []))) {
    throw invalidRequest('extraData.eva_audio_stream must be an empty object');
  }
  if (!('personal_assistant' in extraData)) return;
  if (!isRecord(assistant) || !hasOnlyKeys(assistant, ['pa_str']) || !('pa_str' in assistant)) {
    throw invalidRequest('personal_assistant must contain only pa_str');
  }
  assertPaString(assistant.pa_str);
}

/** Returns what the personal assistant has noted about a turn. */
export function normalizeSessionTurnMeta(meta: unknown): SessionTurnMeta {
  if (meta === undefined || meta === null) return {};
  const refuse = (): never => {
    throw new PersonalAssistantError('INVALID_REQUEST');
  };
  if (!isRecord(meta)) return refuse();
  const { pa_str, channel } = meta;
  const externalTurnId = meta.turnId ?? meta.externalTurnId;
  if (pa_str !== undefined) {
    const isValid =
      typeof pa_str === 'string' &&
      isAtMost(pa_str, maxPaStringLength) &&
      !loneSurrogate.test(pa_str);
    if (!isValid) return refuse();
  }
  if (channel !== undefined && typeof channel !== 'string') return refuse();
  if (externalTurnId !== undefined && !isNonBlank(externalTurnId)) return refuse();
  return {
    ...(pa_str !== undefined && { pa_str }),
    ...(channel !== undefined && { channel }),
    ...(externalTurnId !== undefined && { externalTurnId }),
  } as SessionTurnMeta;
}

const updateFields: readonly unknown[] = ['title', 'pinned', 'projectId'];

export function assertUpdateMask({ updateMask, patch }: Record<string, unknown>): void {
  if (!Array.isArray(updateMask) || !isRecord(patch)) {
    throw invalidRequest('updateMask and patch are required');
  }
  if (updateMask.length === 0) throw invalidRequest('updateMask must not be empty');
  for (const entry of updateMask) {
    const field = String(entry);
    if (!updateFields.includes(entry)) {
      throw invalidRequest(`unsupported update field: ${field}`, field);
    }
    if (patch[field] === undefined) throw invalidRequest(`patch.${field} must be provided`, field);
  }
}

function assertProjectId(value: unknown, field: string): void {
  if (!isPublicProjectId(value)) throw invalidRequest(`${field} is not a project id`, field);
}

/** Returns whether the request moves the session to another project. Such a request changes nothing else. */
export function assertProjectMembershipUpdate(
  request: Pick<UpdateSessionRequest, 'updateMask' | 'patch' | 'expectedProjectId'>,
): boolean {
  const { updateMask, patch, expectedProjectId } = request;
  const isMembership =
    updateMask.includes('projectId') || 'projectId' in patch || expectedProjectId !== undefined;
  if (!isMembership) return false;
  const isSeparate =
    updateMask.length === 1 && updateMask[0] === 'projectId' && Object.keys(patch).length === 1;
  if (!isSeparate) throw invalidRequest('project membership must be updated separately');
  if (patch.projectId === null) {
    assertProjectId(expectedProjectId, 'expectedProjectId');
    return true;
  }
  assertProjectId(patch.projectId, 'patch.projectId');
  if (expectedProjectId !== undefined) {
    throw invalidRequest('expectedProjectId is only valid for removal');
  }
  return true;
}

interface ProjectFields {
  name?: boolean;
  projectId?: boolean;
}

/** `fields` names those that the operation takes. */
export function assertProjectRequest(
  request: Record<string, unknown>,
  fields: ProjectFields,
): void {
  const { idempotencyKey, name } = request;
  assertText(idempotencyKey, 'idempotencyKey');
  if (Buffer.byteLength(idempotencyKey) > maxIdempotencyKeyBytes) {
    throw invalidRequest('idempotencyKey must not exceed 128 bytes');
  }
  const allowed = ['context', 'idempotencyKey'];
  if (fields.name) allowed.push('name');
  if (fields.projectId) allowed.push('projectId');
  if (!hasOnlyKeys(request, allowed)) throw invalidRequest('unsupported project field');
  if (fields.projectId) assertProjectId(request.projectId, 'projectId');
  if (fields.name && !(isNonBlank(name) && isAtMost(name, maxProjectNameLength))) {
    throw invalidRequest('name must contain 1–255 Unicode characters');
  }
}

export function assertRelativeWorkspacePath(relativePath: unknown): void {
  assertText(relativePath, 'relativePath');
  const refuse = (message: string): never => {
    throw new DesktopSessionSdkError('PERMISSION_DENIED', 'INVALID_PATH', message);
  };
  if (/^[/\\]/.test(relativePath)) refuse('relativePath must be relative');
  if (relativePath.includes('\0')) refuse('relativePath must not contain null bytes');
  if (relativePath.split(/[/\\]+/).some((segment) => segment === '' || segment === '..')) {
    refuse('relativePath must stay inside the session workspace');
  }
}

/** Returns whether the message answers a question by its id. Throws if such an answer is malformed. */
export function assertPermissionResponseById(message: unknown, sessionId: string): boolean {
  if (!isRecord(message) || message.method !== 'session/question_response') return false;
  const { params } = message;
  if (!isRecord(params) || !('permissionRequestId' in params)) return false;
  const { outcome, optionId, answerTexts } = params;
  const isAnswer =
    outcome === 'cancelled'
      ? !('optionId' in params) && !('answerTexts' in params)
      : outcome === 'selected' &&
        isNonBlank(optionId) &&
        (!('answerTexts' in params) || isAnswerList(answerTexts));
  const isValid =
    isAnswer &&
    isNonBlank(params.permissionRequestId) &&
    params.sessionId === sessionId &&
    hasOnlyKeys(params, ['sessionId', 'permissionRequestId', 'outcome', 'optionId', 'answerTexts']);
  if (!isValid) throw invalidRequest('invalid permission response parameters');
  return true;
}

function isAnswerList(value: unknown): boolean {
  return (
    Array.isArray(value) &&
    value.length > 0 &&
    value.every((text) => isNonBlank(text) && text.length <= maxAnswerLength)
  );
}

type EventIdentity = Pick<SessionEventPublication, 'seq' | 'eventStreamId' | 'eventId'>;

export function assertPublishEventIdentity({ seq, eventStreamId, eventId }: EventIdentity): void {
  if (!isUnsigned(seq) || seq === 0) {
    throw invalidRequest('seq must be a positive safe integer', 'seq');
  }
  for (const [field, value] of Object.entries({ eventStreamId, eventId })) {
    if (!isNonBlank(value)) throw invalidRequest(`${field} must be a non-empty string`, field);
  }
}

/** Throws unless a repeated publication is the same as the stored one. `key` names it in the error. */
export function assertSameEventIdentity(
  stored: Pick<SessionEventLogRow, 'seq' | 'eventId' | 'eventStreamId' | 'payload'>,
  requested: EventIdentity & Pick<SessionEventPublication, 'jsonRpcMessage'>,
  key: string,
): void {
  const isSame =
    stored.seq === requested.seq &&
    stored.eventId === requested.eventId &&
    stored.eventStreamId === requested.eventStreamId &&
    canonicalJson(parseJson(stored.payload.toString())) === canonicalJson(requested.jsonRpcMessage);
  if (isSame) return;
  throw new DesktopSessionSdkError(
    'ALREADY_EXISTS',
    'IDEMPOTENCY_CONFLICT',
    `event ${key} was reused with different event identity`,
    {
      key,
      storedSeq: String(stored.seq),
      requestedSeq: String(requested.seq),
      storedEventId: stored.eventId,
      requestedEventId: requested.eventId,
    },
  );
}
