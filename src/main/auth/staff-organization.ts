const staffOrganizationId = 'torvane';

/** Returns whether the organisation is the vendor's own. */
export function isTorvaneOrganization(orgId: string | null | undefined): boolean {
  return orgId === staffOrganizationId;
}

/** Returns whether the user is signed in as a member of the vendor's own group. */
export function isTorvaneGroupUser(user: { orgId: string | null } | undefined): boolean {
  return isTorvaneOrganization(user?.orgId);
}
