/** A skill, expert kit or connector that a prompt for the cloud may mention. */
export interface CloudResource {
  kind: string;
  /** The name by which the cloud invokes the resource. */
  invocationName: string;
  label: string;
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
