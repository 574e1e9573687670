import { DriveApiError } from '#shared/spaces/errors.ts';

interface UploadPart {
  part_number: number;
  offset_bytes: number;
  size_bytes: number;
}

/** An upload as the drive describes it. Its content is checked here, so the types promise little. */
interface UploadSession {
  state: string;
  upload_mode: string;
  size_bytes: number;
  upload?: unknown;
  multipart?: { parts: readonly UploadPart[] };
}

/** Throws a `DriveApiError` unless the local file can be sent through the session, or has already been. */
export function assertDriveUploadSession(session: UploadSession, fileSize: number): void {
  const { state, upload_mode: mode, size_bytes: size, upload, multipart } = session;
  if (size !== fileSize) throw new DriveApiError(409, 'upload_source_changed');
  if (state === 'cancelled' || state === 'expired') throw new DriveApiError(409, `upload_${state}`);
  if (state === 'completed') return;
  if (state !== 'pending') throw new DriveApiError(502, 'invalid_upload_state');
  if (mode !== 'single' && mode !== 'multipart')
    throw new DriveApiError(502, 'invalid_upload_mode');
  if (!(mode === 'single' ? upload : multipart))
    throw new DriveApiError(502, 'missing_upload_credentials');
  if (mode === 'multipart' && multipart) assertParts(multipart.parts, size);
}

/** Parts may leave gaps, which the drive has received already, but they must not overlap. */
function assertParts(parts: readonly UploadPart[], size: number): void {
  const numbers = new Set<number>();
  let end = 0;
  for (const part of parts.toSorted((a, b) => a.offset_bytes - b.offset_bytes)) {
    const { part_number: number, offset_bytes: offset, size_bytes: length } = part;
    const isValid =
      [number, offset, length].every(Number.isSafeInteger) &&
      number >= 1 &&
      !numbers.has(number) &&
      offset >= end &&
      length >= 0 &&
      offset + length <= size;
    if (!isValid) throw new DriveApiError(502, 'invalid_byte_range');
    numbers.add(number);
    end = offset + length;
  }
}
