/** Holds what a session's commands have exported and unset, oldest first. */
interface EnvironmentState {
  values: Map<string, string>;
  unsetNames: Set<string>;
}

/** Drops the oldest entries, so that the environment never grows too large to start a command with. */
export function trimEnvironmentState(
  { values, unsetNames }: EnvironmentState,
  { maxEntries, maxBytes } = { maxEntries: 512, maxBytes: 256 * 1024 },
): void {
  for (const names of [values, unsetNames]) {
    for (const name of names.keys()) {
      if (values.size + unsetNames.size > maxEntries) names.delete(name);
    }
  }
  let bytes = Buffer.byteLength([...values].flat().join(''));
  for (const [name, value] of values) {
    if (bytes <= maxBytes) return;
    values.delete(name);
    bytes -= Buffer.byteLength(name + value);
  }
}
