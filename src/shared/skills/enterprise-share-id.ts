const pattern = /^ent[-_][\w-]{1,200}$/;

/** Returns whether the id names a skill that was shared inside an organisation. */
export function isEnterpriseShareId(shareId: string): boolean {
  return pattern.test(shareId);
}
