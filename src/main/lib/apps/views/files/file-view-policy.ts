import path from 'node:path';
import { FileOpenResourceError } from '#main/lib/files/opening/file-open-source.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { CodedError, errorCode, errorName } from '#shared/errors.ts';
import { normalizeFileEntrypoints } from '../../packages/manifest/file-entrypoints.ts';

const log = createCategoryLogger('AppFileViews');

/** Tells an application that a file breaks the rules that its view has declared. */
export class NkappFilePolicyError extends CodedError {
  constructor(code: 'INVALID_REQUEST' | 'FILE_TOO_LARGE', message: string) {
    super(code, { message });
  }
}

interface DeclaredView {
  readonly viewId: string;
  readonly entrypoints: readonly unknown[];
}

/** Throws if the view does not open files of this name and size. */
export function assertNkappFileSize(
  { viewId, entrypoints }: DeclaredView,
  fileName: string,
  sizeBytes: number,
): void {
  if (!Number.isSafeInteger(sizeBytes) || sizeBytes < 0) {
    const message = 'File size must be a nonnegative safe integer';
    throw new NkappFilePolicyError('INVALID_REQUEST', message);
  }
  if (sizeBytes > findOpenLimit(entrypoints, `views.${viewId}.entrypoints`, fileName)) {
    throw new NkappFilePolicyError('FILE_TOO_LARGE', 'File exceeds the declared App open limit');
  }
}

/**
 * Returns how many bytes a file of this name may have. The longest extension that fits decides, and the file is refused
 * if none does. The label names the place of the declaration.
 */
export function findOpenLimit(
  entrypoints: readonly unknown[],
  label: string,
  fileName: string,
): number {
  const name = fileName.toLowerCase();
  const [limit] = normalizeFileEntrypoints(entrypoints, label)
    .flatMap(({ extensions, maxFileBytes = Infinity }) =>
      extensions.map((extension) => ({ extension, maxFileBytes })),
    )
    .filter(({ extension }) => name.endsWith(extension))
    .toSorted((a, b) => b.extension.length - a.extension.length);
  if (!limit) {
    throw new NkappFilePolicyError('INVALID_REQUEST', 'File suffix has no declared open limit');
  }
  return limit.maxFileBytes;
}

const plainId = /^[\w.:-]{1,128}$/;
const namedFormats = ['docx', 'xlsx', 'xls', 'pptx', 'pdf', 'md', 'markdown', 'html', 'htm'];

/** Returns what may be logged about opening a file, which is neither its name nor its path. Never throws. */
export function viewerDiagnosticFields(
  candidate: object,
  windowId: unknown,
  filePath: string,
  request: object,
): Readonly<Record<string, string | number>> {
  const fields: Record<string, string | number> = {};
  const copy = (source: object, names: Readonly<Record<string, string>>): void => {
    for (const [name, target] of Object.entries(names)) {
      const value: unknown = Reflect.get(source, name);
      if (typeof value === 'string' && plainId.test(value)) fields[target] = value;
    }
  };
  try {
    copy(candidate, {
      appId: 'appId',
      installationId: 'installationId',
      id: 'viewerId',
      viewId: 'viewId',
    });
    copy(request, {
      operationId: 'operationId',
      moduleId: 'moduleId',
      contentInstanceId: 'contentInstanceId',
    });
    if (Number.isSafeInteger(windowId)) fields.windowId = Number(windowId);
    const extension = path.extname(filePath).slice(1).toLowerCase();
    fields.format = namedFormats.includes(extension) ? extension : 'other';
  } catch {
    // What was collected so far is enough.
  }
  return fields;
}

const loggedReasons = [
  'INVALID_REQUEST',
  'INVALID_BINDING',
  'SOURCE_INVALID',
  'FILE_CHANGED',
  'FILE_TOO_LARGE',
  'NOT_SUPPORTED',
];

/** Logs that a file could not be shown. Never throws. */
export function recordPreparationFailure(
  fields: Readonly<Record<string, unknown>>,
  error: unknown,
): void {
  const safe = Object.entries(fields).filter(
    ([, value]) =>
      typeof value === 'boolean' ||
      Number.isFinite(value) ||
      (typeof value === 'string' && plainId.test(value)),
  );
  const isOurs = error instanceof FileOpenResourceError || error instanceof NkappFilePolicyError;
  const reason = isOurs && loggedReasons.includes(error.code) ? { reason: error.code } : {};
  try {
    log.info('File View preparation failed', { ...Object.fromEntries(safe), ...reason });
  } catch {
    // Opening fails with its own error.
  }
}

const timeoutCodes = ['TIMEOUT', 'DEADLINE_EXCEEDED', 'INVOCATION_TIMEOUT', 'ETIMEDOUT'];

/** Returns how an attempt to show a file ended, for statistics. */
export function prepareTrackingFailure({
  result,
  error,
}: {
  readonly result?: { readonly cancelled?: boolean };
  readonly error?: unknown;
}): 'cancelled' | 'timeout' | 'failed' {
  if (result?.cancelled) return 'cancelled';
  const isTimeout =
    timeoutCodes.includes(errorCode(error) ?? '') || errorName(error) === 'TimeoutError';
  return isTimeout ? 'timeout' : 'failed';
}
