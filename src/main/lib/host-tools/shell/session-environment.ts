/** Holds what a session's commands have exported and unset, oldest first. */
interface EnvironmentState {
  values: Map<string, string>;
  unsetNames: Set<string>;
}

/** Linux starts no program with a longer variable. It counts the "=" and the final zero byte too. */
const maxVariableBytes = 128 * 1024;

/** Drops oversized values and the oldest entries, without which no further command could start. */
export function trimEnvironmentState(
  { values, unsetNames }: EnvironmentState,
  { maxEntries, maxBytes } = { maxEntries: 512, maxBytes: 256 * 1024 },
): void {
  for (const names of [values, unsetNames]) {
    for (const name of names.keys()) {
      if (values.size + unsetNames.size > maxEntries) names.delete(name);
    }
  }
  for (const [name, value] of values) {
    if (Buffer.byteLength(name + value) + 2 > maxVariableBytes) values.delete(name);
  }
  let bytes = Buffer.byteLength([...values].flat().join(''));
  for (const [name, value] of values) {
    if (bytes <= maxBytes) return;
    values.delete(name);
    bytes -= Buffer.byteLength(name + value);
  }
}
