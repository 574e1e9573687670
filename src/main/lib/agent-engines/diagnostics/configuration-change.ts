const MAX_CHANGES = 12;

export type FieldHashes = Readonly<Record<string, string>>;

interface ConfigurationChange {
  state: 'previous-unavailable' | 'compared';
  changedFieldCount?: number;
  truncated?: boolean;
  changes: {
    field: string;
    beforePresent: boolean;
    afterPresent: boolean;
    beforeHash?: string;
    afterHash?: string;
  }[];
}

/** Lists the settings that differ between two launches. Only hashes are compared, so the result may be logged. */
export function describeEngineConfigurationChange(
  previous: FieldHashes | undefined,
  current: FieldHashes,
): ConfigurationChange {
  if (!previous) return { state: 'previous-unavailable', changes: [] };
  const changed = Object.keys({ ...previous, ...current })
    .toSorted()
    .filter((field) => previous[field] !== current[field]);
  return {
    state: 'compared',
    changedFieldCount: changed.length,
    truncated: changed.length > MAX_CHANGES,
    changes: changed.slice(0, MAX_CHANGES).map((field) => ({
      field,
      beforePresent: field in previous,
      afterPresent: field in current,
      beforeHash: previous[field],
      afterHash: current[field],
    })),
  };
}
