import type { LabelKey } from '#shared/locale/page-texts.ts';
import { errorCode } from '#shared/errors.ts';
import { lookupTable } from '#shared/lookup-table.ts';
import { failureText } from '../design/failure-text.ts';
import { toast } from '../design/toast.tsx';
import { t } from '../locale/t.ts';
import { isCancelled, isIdentityStale, readRpcErrorDetails } from '../rpc/error-classifiers.ts';

const texts = lookupTable<LabelKey>({
  path_exists: 'spaces.failure.nameTaken',
  version_conflict: 'spaces.failure.changed',
  download_version_changed: 'spaces.failure.changed',
  not_found: 'spaces.failure.gone',
  not_a_directory: 'spaces.failure.gone',
  permission_denied: 'spaces.failure.ownerOnly',
  file_too_large: 'spaces.failure.tooLarge',
  storage_full: 'spaces.failure.storageFull',
  invalid_request: 'spaces.failure.invalidName',
  upload_source_changed: 'spaces.failure.fileChanged',
});

/** Explains a failure of the space service or of a drive, whether it came up in the page or in the main process. */
export function spaceFailureText(error: unknown): string {
  const details = readRpcErrorDetails(error);
  const code = details?.driveCode ?? details?.spaceCode ?? errorCode(error);
  const text = typeof code === 'string' ? texts[code] : undefined;
  // An upload in the main process tells only its code.
  return text ? t(text) : failureText(error instanceof Error ? error : new Error(errorCode(error)));
}

/** Shows a toast for a failure that has no place of its own on the screen, unless the user has left the screen. */
export function showSpaceFailure(error: unknown): void {
  if (!isCancelled(error) && !isIdentityStale(error)) toast.error(spaceFailureText(error));
}
