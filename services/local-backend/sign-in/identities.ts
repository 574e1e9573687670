/** A user, either personally or as a member of an organisation. */
export interface Identity {
  /** The value that the sign-in page submits for this identity. */
  id: string;
  userId: string;
  name: string;
  organization?: { id: string; teamId: string; name: string };
}

/** Returns the user of this computer, personally and in their organisation, followed by a test account in both forms. */
export function createIdentities(
  localName: string,
  organizationName: string,
  userId: string,
): [Identity, ...Identity[]] {
  const local = { userId, name: localName };
  const robin = { userId: 'user-robin', name: 'Robin' };
  const organization = { id: 'org-harbour', teamId: 'team-harbour', name: organizationName };
  return [
    { id: 'local', ...local },
    { id: 'local-harbour', ...local, organization },
    { id: 'robin', ...robin },
    { id: 'robin-harbour', ...robin, organization },
  ];
}

/** Returns the team that a request selects: null for the personal identity, undefined if it selects none. */
export function readTargetTeam(form: URLSearchParams): string | null | undefined {
  const target = form.get('target');
  if (!target) return undefined;
  return target === 'biz' ? (form.get('team_id') ?? '') : null;
}
