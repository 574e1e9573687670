const boundedIdentifier = /^[A-Za-z\d][\w.:-]{0,127}$/;

/** Tests for the id of a worker, an instance or a capability. */
export function isBoundedIdentifier(value: unknown): value is string {
  return typeof value === 'string' && boundedIdentifier.test(value);
}
