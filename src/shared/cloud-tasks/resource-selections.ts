/** A skill, expert kit or connector that a prompt for the cloud may mention. */
export interface CloudResource {
  kind: string;
  /** The name by which the cloud invokes the resource. */
  invocationName: string;
  label: string;
}

export interface CloudResourceSelection {
  /** The token that stands for it in the prompt. */
  serialized: string;
  occurrences: readonly { start: number; end: number }[];
}

/**
 * Returns the resource's mention token, or undefined if its names contain characters that a token cannot hold.
 */
export function serializeCloudResource(resource: CloudResource): string | undefined {
  const { kind, invocationName, label } = resource;
  if (/[#\s[\]]/.test(invocationName)) return undefined;
  if (kind === 'skill') return `@[skill:${invocationName}]`;
  if (kind === 'expert_kit') {
    const isName = invocationName !== '' && !/[:\p{Cc}]/u.test(invocationName);
    const isLabel = label !== '' && label === label.trim() && !/[:[\]\p{Cc}]/u.test(label);
    return isName && isLabel ? `@[plugin:${invocationName}:${label}]` : undefined;
  }
  if (invocationName.includes(':') || /[:[\]\r\n]/.test(label)) return undefined;
  return `@[mcp-server:${invocationName}:${label}]`;
}

/** Returns whether every selection occurs at its stated ranges and no two ranges overlap. */
export function validCloudResourceOccurrences(
  text: string,
  selections: readonly CloudResourceSelection[],
): boolean {
  if (selections.some(({ occurrences }) => occurrences.length === 0)) return false;
  const places = selections
    .flatMap(({ serialized, occurrences }) =>
      occurrences.map(({ start, end }) => ({ start, end, serialized })),
    )
    .toSorted((a, b) => a.start - b.start);
  return places.every(
    ({ start, end, serialized }, index) =>
      start >= (places[index - 1]?.end ?? 0) &&
      end === start + serialized.length &&
      text.slice(start, end) === serialized,
  );
}
