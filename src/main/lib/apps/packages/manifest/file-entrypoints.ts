import type { FileEntrypoint } from '#shared/apps/manifest.ts';
import { AppStructureError, requireRecordOf } from '#shared/apps/structure.ts';

const extensionForm = /^(?:\.[\p{L}\p{N}_+-]+)+$/u;
const maxExtensionLength = 64;
const maxExtensions = 128;
const maxEntrypoints = 64;

/** Returns the file types that a view or a tool opens. The label names their place in the declaration. */
export function normalizeFileEntrypoints(value: unknown, label: string): readonly FileEntrypoint[] {
  if (!Array.isArray(value) || value.length > maxEntrypoints) {
    throw new AppStructureError(`${label} must be an array of at most ${maxEntrypoints} entries`);
  }
  return Object.freeze(
    Array.from(value, (entry, index) => normalizeFileEntrypoint(entry, `${label}.${index}`)),
  );
}

function normalizeFileEntrypoint(value: unknown, label: string): FileEntrypoint {
  const keys = ['type', 'extensions', 'maxFileBytes'];
  const { type, extensions, maxFileBytes } = requireRecordOf(value, keys, label);
  if (type !== 'file') throw new AppStructureError(`${label}.type must be file`);
  if (!Array.isArray(extensions) || extensions.length < 1 || extensions.length > maxExtensions) {
    throw new AppStructureError(
      `${label}.extensions must contain 1 to ${maxExtensions} file extensions`,
    );
  }
  const suffixes = Array.from(extensions, (extension, index) =>
    normalizeExtension(extension, `${label}.extensions.${index}`),
  );
  if (
    maxFileBytes !== undefined &&
    !(Number.isSafeInteger(maxFileBytes) && Number(maxFileBytes) > 0)
  )
    throw new AppStructureError(`${label}.maxFileBytes must be a positive integer`);
  return Object.freeze({
    type,
    extensions: Object.freeze([...new Set(suffixes)]),
    ...(maxFileBytes !== undefined && { maxFileBytes: Number(maxFileBytes) }),
  });
}

/** Returns an ending with its dot, which authors may leave out. */
function normalizeExtension(value: unknown, label: string): string {
  const extension = typeof value === 'string' ? value.toLowerCase().replace(/^\.?/, '.') : '';
  if (extension.length <= maxExtensionLength && extensionForm.test(extension)) return extension;
  throw new AppStructureError(`${label} must be a file extension`);
}
