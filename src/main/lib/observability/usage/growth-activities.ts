interface ActivityManifest {
  activityId: string;
  slotId: string;
  enabled: boolean;
  priority: number;
  version?: string;
}

/** Everything that decides what an activity shows. The order is part of the fingerprint. */
const fingerprintFields = [
  'schemaVersion',
  'activityId',
  'slotId',
  'enabled',
  'renderMode',
  'entry',
  'version',
  'priority',
  'permissions',
  'tokenScopes',
  'allowedOpenUrlOrigins',
  'allowedImageOrigins',
  'capabilities',
  'size',
  'frequency',
  'fallback',
];

/** Returns the activity that a slot shows: that of the highest priority, then the highest version. */
export function selectActivityConfigForSlot<Activity extends ActivityManifest>(
  config: { activities: readonly Activity[] },
  slotId: string,
): Activity | null {
  const candidates = config.activities.filter((one) => one.enabled && one.slotId === slotId);
  const [first] = candidates.toSorted(
    (a, b) =>
      b.priority - a.priority ||
      (b.version ?? '').localeCompare(a.version ?? '') ||
      a.activityId.localeCompare(b.activityId),
  );
  return first ?? null;
}

/** Returns a text that is equal for manifests that show the same. */
export function getActivityManifestFingerprint(manifest: object | null | undefined): string {
  if (!manifest) return 'null';
  const fields = new Map(Object.entries(manifest));
  const entries = fingerprintFields.map((name) => {
    const isNullable = name === 'size' || name === 'frequency';
    return [name, fields.get(name) ?? (isNullable ? null : undefined)];
  });
  return JSON.stringify(Object.fromEntries(entries));
}
