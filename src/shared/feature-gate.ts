/** The namespace of the remote configuration service that holds the feature gates. */
export const featureGateNamespace = 'feature';

/**
 * Returns whether a remote switch is on. Only the boolean `true` counts, so a missing or malformed value never
 * enables a feature.
 */
export function isGateOpen(value: unknown): value is true {
  return value === true;
}
