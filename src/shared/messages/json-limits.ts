const MAX_NODES = 100_000;
const MAX_DEPTH = 64;

/**
 * Whether a value is plain JSON, and small enough to be walked without care. It looks at no more than the
 * limits allow, however large or twisted the value is.
 */
export function judgeJson(value: unknown): 'plain' | 'foreign' | 'oversized' {
  const ancestors = new Set<object>();
  const work: ({ value: unknown } | { leave: object })[] = [{ value }];
  let nodes = 0;
  for (let step = work.pop(); step; step = work.pop()) {
    if ('leave' in step) {
      ancestors.delete(step.leave);
      continue;
    }
    const item = step.value;
    if (++nodes > MAX_NODES) return 'oversized';
    if (typeof item !== 'object' || item === null) {
      if (!isPlainScalar(item)) return 'foreign';
      continue;
    }
    if (ancestors.has(item) || !isPlainContainer(item)) return 'foreign';
    if (ancestors.size >= MAX_DEPTH) return 'oversized';
    const members: unknown[] = Array.isArray(item)
      ? item
      : // JSON leaves them out as well.
        Object.values(item).filter((member) => member !== undefined);
    if (members.length > MAX_NODES - nodes) return 'oversized';
    ancestors.add(item);
    work.push({ leave: item });
    // By index, so that a hole is seen as the undefined that it would read as.
    for (let index = 0; index < members.length; index++) work.push({ value: members[index] });
  }
  return 'plain';
}

function isPlainScalar(value: unknown): boolean {
  return (
    value === null ||
    typeof value === 'string' ||
    typeof value === 'boolean' ||
    Number.isFinite(value)
  );
}

function isPlainContainer(value: object): boolean {
  if (Array.isArray(value)) return true;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}

export function utf8Length(text: string): number {
  return new TextEncoder().encode(text).length;
}
