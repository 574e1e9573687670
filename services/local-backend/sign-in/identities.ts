/** What somebody can sign in as: a person, or the same person as a member of an organisation. */
export interface Identity {
  /** Names the choice on the sign-in page. */
  id: string;
  userId: string;
  name: string;
  organization?: { id: string; teamId: string; name: string };
}

const harbourStudio = { id: 'org-harbour', teamId: 'team-harbour', name: 'Harbour Studio' };

/** The user of this computer comes first; the others are there to try out and test switching. */
export function createIdentities(localName: string): [Identity, ...Identity[]] {
  const local = { userId: 'user-local', name: localName };
  return [
    { id: 'local', ...local },
    { id: 'local-harbour', ...local, organization: harbourStudio },
    { id: 'robin', userId: 'user-robin', name: 'Robin' },
  ];
}
