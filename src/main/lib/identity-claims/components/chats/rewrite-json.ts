interface Node {
  value: unknown;
  /** Where the copy of the value goes. */
  parent: Record<string | number, unknown>;
  key: string | number;
}

/**
 * Copies a JSON value and replaces its texts by what `map` returns. Yields after each node, so that the caller can check or
 * pause, and needs no call stack, however deep the value is.
 */
export function* rewriteJsonPaths(
  value: unknown,
  map: (text: string) => string,
): Generator<void, { value: unknown; changed: boolean }> {
  const result: { value?: unknown } = {};
  const open: Node[] = [{ value, parent: result, key: 'value' }];
  let changed = false;
  for (let node = open.pop(); node; node = open.pop()) {
    const { value: found, parent, key } = node;
    if (typeof found === 'string') {
      const mapped = map(found);
      changed ||= mapped !== found;
      parent[key] = mapped;
    } else if (typeof found === 'object' && found !== null) {
      // Without a prototype, "__proto__" is a key like any other.
      const copy = (Array.isArray(found) ? [] : Object.create(null)) as Node['parent'];
      parent[key] = copy;
      const entries = Object.entries(found);
      // All keys get their place first, because the last one is copied first.
      for (const [name] of entries) copy[name] = undefined;
      for (const [name, child] of entries) open.push({ value: child, parent: copy, key: name });
    } else parent[key] = found;
    yield;
  }
  return { value: result.value, changed };
}
