const boundedIdentifier = /^[A-Za-z\d][\w.:-]{0,127}$/;
const maxPathLength = 32_768;

/** Tests for the id of a worker, an instance or a capability. */
export function isBoundedIdentifier(value: unknown): value is string {
  return typeof value === 'string' && boundedIdentifier.test(value);
}

/** Tests for an absolute path of any operating system. */
export function isAbsolutePath(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > maxPathLength || value.includes('\0'))
    return false;
  return /^(?:\/|\\\\|[A-Za-z]:[\\/])/.test(value);
}
