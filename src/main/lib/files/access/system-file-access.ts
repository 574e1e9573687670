import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';

const log = createCategoryLogger('FileAccess');
const privacySettings =
  'x-apple.systempreferences:com.apple.preference.security?Privacy_FilesAndFolders';

export class FileOperationError extends CodedError {
  constructor(
    code:
      | 'FILE_ACCESS_DENIED'
      | 'FILE_NOT_FOUND'
      | 'CAPABILITY_UNAVAILABLE'
      | 'FILE_OPERATION_FAILED',
    message: string,
    cause?: unknown,
  ) {
    super(code, { message, cause, details: { kind: 'file', reason: code } });
  }
}

/** Runs file work, and turns a refusal by the system or a missing file into a `FileOperationError`. */
export async function withSystemFileAccess<Result>(
  operation: () => Promise<Result>,
  assertCurrent: () => void = () => {},
  { platform = process.platform, guide = guideMacFileAccessDenial } = {},
): Promise<Result> {
  assertCurrent();
  try {
    return await operation();
  } catch (error) {
    const code = errorCode(error);
    if (code !== 'ENOENT' && code !== 'EACCES' && code !== 'EPERM') throw error;
    assertCurrent();
    if (code === 'ENOENT') {
      throw new FileOperationError('FILE_NOT_FOUND', 'Local file does not exist', error);
    }
    if (platform === 'darwin') {
      await guide(assertCurrent).catch((failure: unknown) => {
        assertCurrent();
        log.error('Failed to show macOS file access guide', { error: errorMessage(failure) });
      });
    }
    assertCurrent();
    const message = 'The operating system denied file access';
    throw new FileOperationError('FILE_ACCESS_DENIED', message, error);
  }
}

async function guideMacFileAccessDenial(assertCurrent: () => void): Promise<void> {
  const choice = await getShell().dialogs.message(null, {
    kind: 'warning',
    text: t('desktop.fileAccess.denied'),
    detail: t('desktop.fileAccess.guide'),
    buttons: [t('desktop.fileAccess.openSettings'), t('common.cancel')],
  });
  assertCurrent();
  if (choice === 0) await runProgram('open', [privacySettings]);
}
