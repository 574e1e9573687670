import * as z from 'zod';
import { MAX_GATEWAY_PAYLOAD_BYTES } from '#shared/device-sync/gateway-frames.ts';
import { isRecord } from '#shared/json.ts';
import { deepFreeze } from '#shared/profile/merge.ts';
import type { ExecutionContext } from './api.ts';
import { isNonBlank, isPublicProjectId, isTimestamp, isUnsigned } from './checks.ts';
import { DesktopSessionSdkError, invalidReceipt } from './errors.ts';

// Our own results are checked too before they leave this computer.

const maxExecutionContextBytes = MAX_GATEWAY_PAYLOAD_BYTES / 2;

const text = z.string().min(1);
const unsigned = z.int().min(0);
const stateSchema = z.enum([
  'dormant',
  'starting',
  'idle',
  'running',
  'action_required',
  'stopped',
  'error',
]);

const sessionSchema = z.looseObject({
  projectId: z.string().nullable(),
  runtimeId: text,
  sessionId: text,
  agentId: text,
  title: z.string().optional(),
  workspace: z.looseObject({ workspaceId: text, displayName: z.string() }),
  runtimeState: stateSchema,
  pinned: z.boolean(),
  archived: z.boolean(),
  createdAt: text,
  updatedAt: text,
  version: unsigned,
  eventStreamId: text,
  lastEventSeq: unsigned,
});

const executionContextSchema = z.looseObject({
  sessionId: text,
  runtimeState: stateSchema,
  currentTurnId: z.string().nullable(),
  pendingRequests: z.array(z.looseObject({})),
});

/** Throws unless it is a session of this computer, and the requested one if `sessionId` is given. */
export function assertSessionRecord(session: unknown, runtimeId: string, sessionId?: string): void {
  const record = sessionSchema.safeParse(session).data;
  if (!record) throw invalidReceipt('host returned an invalid session');
  const isRequested = record.sessionId === (sessionId ?? record.sessionId);
  if (record.runtimeId !== runtimeId || !isRequested) {
    throw invalidReceipt('host returned another session');
  }
}

export function assertTurnReceipt(turn: unknown, sessionId: string, turnId?: string): void {
  const isValid =
    isRecord(turn) &&
    turn.sessionId === sessionId &&
    isNonBlank(turn.turnId) &&
    turn.turnId === (turnId ?? turn.turnId);
  if (!isValid) throw invalidReceipt('host returned an invalid turn');
}

interface TurnPageRequest {
  sessionId: string;
  cursor: number;
  pageSize: number;
}

export function assertTurnPage(page: unknown, request: TurnPageRequest): void {
  const { sessionId, cursor, pageSize } = request;
  if (!isRecord(page) || page.sessionId !== sessionId || !Array.isArray(page.turns)) {
    throw invalidReceipt('invalid turn list');
  }
  const { turns, hasMore, nextCursor } = page as { turns: unknown[] } & Record<string, unknown>;
  if (turns.length > pageSize || typeof hasMore !== 'boolean') {
    throw invalidReceipt('invalid turn pagination');
  }
  if (!isUnsigned(nextCursor) || (hasMore ? nextCursor <= cursor : nextCursor !== 0)) {
    throw invalidReceipt('invalid next cursor');
  }
  const turnIds = new Set<unknown>();
  for (const turn of turns) {
    assertTurnReceipt(turn, sessionId);
    const { turnId } = turn as { turnId: string };
    if (turnIds.has(turnId)) throw invalidReceipt('duplicate turn');
    turnIds.add(turnId);
  }
}

const zonedTime = /(?:Z|[+-]\d{2}:\d{2})$/;

interface ProjectReceiptOptions {
  expectedProjectId?: string | undefined;
  isArchive?: boolean;
}

export function assertProjectReceipt(
  receipt: unknown,
  { expectedProjectId, isArchive = false }: ProjectReceiptOptions = {},
): void {
  const fields = isRecord(receipt) ? receipt : {};
  const { projectId } = fields;
  const time = isArchive ? fields.archivedAt : fields.updatedAt;
  const isValid =
    isPublicProjectId(projectId) &&
    typeof time === 'string' &&
    zonedTime.test(time) &&
    isTimestamp(time) &&
    projectId === (expectedProjectId ?? projectId) &&
    (!isArchive || isUnsigned(fields.archivedCount));
  if (!isValid) throw invalidReceipt('project adapter returned an invalid receipt');
}

export function assertControlReceipt(receipt: unknown, sessionId: string): void {
  if (!isRecord(receipt) || receipt.sessionId !== sessionId || !isRecord(receipt.control)) {
    throw invalidReceipt('host returned another session');
  }
  const { ownerType, revision, sessionStatus, releaseAt } = receipt.control;
  if (ownerType !== 'user' && ownerType !== 'personal_assistant') {
    throw invalidReceipt('invalid operation owner');
  }
  if (typeof revision !== 'string' || revision === '') {
    throw invalidReceipt('control.revision must be a non-empty string');
  }
  if (!stateSchema.safeParse(sessionStatus).success) throw invalidReceipt('invalid control state');
  if (releaseAt !== null && !isTimestamp(releaseAt))
    throw invalidReceipt('invalid return deadline');
  if (ownerType === 'personal_assistant' && releaseAt !== null) {
    throw invalidReceipt('assistant control cannot arm a user return deadline');
  }
}

export function assertOutputReceipt(receipt: unknown, sessionId: string): void {
  const isOutput =
    isRecord(receipt) &&
    receipt.sessionId === sessionId &&
    Array.isArray(receipt.files) &&
    Array.isArray(receipt.degraded);
  if (!isOutput) throw invalidReceipt('invalid output response');
  const { files, degraded } = receipt as { files: unknown[]; degraded: unknown[] };
  if (!degraded.every((source) => typeof source === 'string')) {
    throw invalidReceipt('invalid degraded source');
  }
  const names = new Set<unknown>();
  for (const file of files) assertOutputEntry(isRecord(file) ? file : {}, names);
}

function assertOutputEntry(file: Record<string, unknown>, names: Set<unknown>): void {
  const { relativePath: name, type, sizeBytes, updatedAt } = file;
  const isName = typeof name === 'string' && !/^\.{0,2}$|[/\\:\0]/.test(name) && !names.has(name);
  if (!isName) throw invalidReceipt('output path must be a unique top-level entry name');
  names.add(name);
  if (type !== 'file' && type !== 'directory') throw invalidReceipt('invalid output entry type');
  if (sizeBytes !== undefined && !isUnsigned(sizeBytes)) {
    throw invalidReceipt('output.sizeBytes must be a non-negative integer');
  }
  if (!isTimestamp(updatedAt)) throw invalidReceipt('invalid output timestamp');
}

/** Returns a read-only copy that fits into a response. */
export function prepareExecutionContext(context: unknown, sessionId: string): ExecutionContext {
  const check = (value: unknown): void => {
    if (executionContextSchema.safeParse(value).data?.sessionId === sessionId) return;
    throw invalidReceipt('host returned an invalid execution context');
  };
  check(context);
  let json: string;
  try {
    json = JSON.stringify(context);
  } catch {
    throw new DesktopSessionSdkError(
      'UNAVAILABLE',
      'RUNTIME_NOT_READY',
      'host returned a non-serializable execution context',
    );
  }
  const bytes = Buffer.byteLength(json);
  if (bytes > maxExecutionContextBytes) {
    throw new DesktopSessionSdkError(
      'UNAVAILABLE',
      'EXECUTION_CONTEXT_TOO_LARGE',
      'execution context exceeds the response byte budget',
      { actualBytes: String(bytes), limitBytes: String(maxExecutionContextBytes) },
    );
  }
  const copy = JSON.parse(json) as ExecutionContext;
  check(copy);
  return deepFreeze(copy);
}

/** Returns a read-only copy that fits into a response. `check` throws if the copy is not a valid result. */
export function boundedPaResponse<Result>(result: Result, check?: (copy: unknown) => void): Result {
  let json: string | undefined;
  try {
    json = JSON.stringify(result);
  } catch {
    throw invalidReceipt('host returned a non-JSON response');
  }
  if (json === undefined) throw invalidReceipt('host returned an invalid response');
  if (Buffer.byteLength(json) > MAX_GATEWAY_PAYLOAD_BYTES) {
    throw new DesktopSessionSdkError(
      'UNAVAILABLE',
      'RESPONSE_TOO_LARGE',
      'desktop response exceeds the transport budget',
    );
  }
  const copy = JSON.parse(json) as Result;
  check?.(copy);
  return deepFreeze(copy);
}
