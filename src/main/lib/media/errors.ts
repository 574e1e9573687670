import { redactDiagnosticText } from '#main/lib/diagnostics/redaction.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { DeadlineError } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    media:
      | 'INVOCATION_CONTEXT_EXPIRED'
      | 'INVOCATION_CONTEXT_MISMATCH'
      | 'MEDIA_GATEWAY_FAILED'
      | 'MEDIA_INPUT_INVALID'
      | 'MEDIA_REFUSED'
      | 'MEDIA_SUBMISSION_FAILED'
      | 'MEDIA_TASK_REQUEST_FAILED';
  }
}

/** The business code with which the gateway says that the plan or its quota forbids a request. */
const planOrQuotaCode = 112;
const maxErrorBytes = 65_536;

/** The service's own account of a failure, redacted and bounded. */
export interface MaasTaskError {
  code?: number | string;
  title?: string;
  detail?: string;
  redacted: boolean;
  truncated: boolean;
}

export class ToolInvocationError extends CodedError {}

/** The agent's arguments are wrong. The message says how. */
export class MediaGenerationInputError extends CodedError {
  constructor(message: string) {
    super('MEDIA_INPUT_INVALID', { message });
  }
}

/** A path or an address was refused. */
export class MediaGenerationSecurityError extends CodedError {
  constructor(message: string) {
    super('MEDIA_REFUSED', { message });
  }
}

export class MediaTaskHttpError extends CodedError {
  readonly status: number;

  constructor(status: number) {
    super('MEDIA_TASK_REQUEST_FAILED', { message: `Media download returned HTTP ${status}` });
    this.status = status;
  }
}

export class MediaGenerationGatewayError extends CodedError {
  readonly status: number;
  readonly businessCode: unknown;
  readonly details: Record<string, unknown> | undefined;
  readonly retryable: boolean;

  constructor(status: number, body: unknown) {
    const { code, message, details }: Record<string, unknown> = isRecord(body) ? body : {};
    const isQuota = Number(code) === planOrQuotaCode;
    const text = readErrorText(body) ?? (typeof message === 'string' ? message : undefined);
    super('MEDIA_GATEWAY_FAILED', {
      message: isQuota
        ? 'The plan or its quota does not allow media generation'
        : (text ?? `Media generation gateway returned HTTP ${status}`),
    });
    this.status = status;
    this.businessCode = code;
    this.details = [details, typeof message === 'string' && parseJson(message)].find(isRecord);
    this.retryable = !isQuota && isTransientStatus(status);
  }
}

interface SubmissionFailure {
  /** The local id of the task. */
  taskId: string;
  state: 'submission_unknown' | 'rejected';
  status?: number;
  upstreamRequestId?: string;
  upstreamError?: MaasTaskError;
}

/** A submission is never repeated automatically, because each one may be billed. */
export class MediaSubmissionError extends CodedError {
  readonly failure: SubmissionFailure;

  constructor(failure: SubmissionFailure) {
    super('MEDIA_SUBMISSION_FAILED', {
      message:
        failure.state === 'submission_unknown'
          ? 'Media submission outcome is unknown. Do not resubmit; inspect the local operation ID.'
          : 'Media submission was rejected; no automatic retry was performed.',
    });
    this.failure = failure;
  }

  get status(): number | undefined {
    return this.failure.status;
  }
}

/** Returns whether the failure says nothing about the task, so that the same call may succeed later. */
export function isTransient(error: unknown): boolean {
  if (error instanceof MediaGenerationGatewayError) return error.retryable;
  if (error instanceof MediaTaskHttpError) return isTransientStatus(error.status);
  // `fetch` reports a dropped connection as a `TypeError`.
  return error instanceof TypeError || error instanceof DeadlineError;
}

function isTransientStatus(status: number): boolean {
  return status >= 500 || [408, 425, 429].includes(status);
}

/** Returns the fields that tracking reports about a failure. */
export function mediaErrorFields(error: unknown): { error_kind: string; http_status?: number } {
  if (error instanceof ToolInvocationError) return { error_kind: 'invocation' };
  if (error instanceof MediaGenerationInputError) return { error_kind: 'input' };
  if (error instanceof MediaGenerationSecurityError) return { error_kind: 'security' };
  const status = error instanceof CodedError && 'status' in error ? error.status : undefined;
  return typeof status === 'number'
    ? { error_kind: 'http', http_status: status }
    : { error_kind: 'transport_or_local' };
}

/** Returns the parsed body of a failed response, or undefined if it is too large or not JSON. */
export async function readErrorBody(response: Response): Promise<unknown> {
  const bytes = await readBoundedBody(response, maxErrorBytes).catch(() => undefined);
  return bytes && parseJson(new TextDecoder().decode(bytes));
}

export async function readMediaHttpError(response: Response): Promise<MaasTaskError | undefined> {
  const body = await readErrorBody(response);
  return parseMaasTaskError(findError(body) ?? body);
}

/** Returns the error that a task or a response carries. */
export function readTaskError(body: unknown): MaasTaskError | undefined {
  const error = findError(body);
  return parseMaasTaskError(typeof error === 'string' ? { detail: error } : error);
}

/** Returns that error as one text. */
export function readErrorText(body: unknown): string | undefined {
  const { title, detail, code } = readTaskError(body) ?? {};
  return [title, detail].filter(Boolean).join(': ') || code?.toString();
}

export function parseMaasTaskError(value: unknown): MaasTaskError | undefined {
  if (!isRecord(value)) return undefined;
  const marks = { redacted: false, truncated: false };
  const clean = (text: unknown, limit: number): string | undefined => {
    if (typeof text !== 'string' || !text.trim()) return undefined;
    const safe = redactDiagnosticText(text).replaceAll(/(?![\n\t])\p{Cc}/gu, '');
    marks.redacted ||= safe !== text;
    marks.truncated ||= safe.length > limit;
    return safe.length > limit ? `${safe.slice(0, limit - 1)}…` : safe;
  };
  const code = Number.isSafeInteger(value.code) ? Number(value.code) : clean(value.code, 128);
  const title = clean(value.title ?? value.message, 512);
  const detail = clean(value.detail, 2048);
  return (code ?? title ?? detail) === undefined ? undefined : { code, title, detail, ...marks };
}

function findError(body: unknown): unknown {
  if (!isRecord(body)) return undefined;
  return (isRecord(body.task_info) ? body.task_info.error : undefined) ?? body.error ?? undefined;
}
