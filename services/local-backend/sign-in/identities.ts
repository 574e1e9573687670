/** A user, either personally or as a member of an organisation. */
export interface Identity {
  /** The value that the sign-in page submits for this identity. */
  id: string;
  userId: string;
  name: string;
  organization?: { id: string; teamId: string; name: string };
}

const harbourStudio = { id: 'org-harbour', teamId: 'team-harbour', name: 'Harbour Studio' };

/** Returns the user of this computer, followed by the test accounts. */
export function createIdentities(localName: string): [Identity, ...Identity[]] {
  const local = { userId: 'user-local', name: localName };
  return [
    { id: 'local', ...local },
    { id: 'local-harbour', ...local, organization: harbourStudio },
    { id: 'robin', userId: 'user-robin', name: 'Robin' },
  ];
}

/** Returns the team that a request selects: null for the personal identity, undefined if it selects none. */
export function readTargetTeam(form: URLSearchParams): string | null | undefined {
  const target = form.get('target');
  if (!target) return undefined;
  return target === 'biz' ? (form.get('team_id') ?? '') : null;
}
