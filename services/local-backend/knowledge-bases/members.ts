import * as z from 'zod';
import type { NotebookMember } from '#shared/knowledge-bases/records.ts';
import { type Call, json, HttpError } from '../core/call.ts';
import { readJson } from '../file-store/file-catalogue.ts';
import type { Identity } from '../sign-in/identities.ts';
import type { MemberRole, NotebookStore, StoredNotebook } from './notebook-store.ts';

const invitationSchema = z.object({
  /** Accounts have no mail addresses here, so their names stand in for them. */
  email: z.string().trim().min(1),
  role: z.enum(['editor', 'viewer']).default('viewer'),
});

interface MemberRequest {
  store: NotebookStore;
  notebook: StoredNotebook;
  call: Call;
}

export function describeMembers(
  members: readonly { identityId: string; role: MemberRole }[],
  identities: readonly Identity[],
): { members: NotebookMember[] } {
  return {
    members: members.flatMap(({ identityId, role }) => {
      const identity = identities.find(({ id }) => id === identityId);
      return identity ? [{ userId: identity.userId, name: identity.name, role }] : [];
    }),
  };
}

export function addMember(
  { store, notebook, call }: MemberRequest,
  identities: readonly Identity[],
) {
  const { email, role } = readJson(call, invitationSchema);
  const matches = identities.filter(({ userId, name }) =>
    [userId, name].some((value) => value.toLowerCase() === email.toLowerCase()),
  );
  if (matches.length === 0) throw refuse(404, `user not found: ${email}`);
  const identity = matches.find(
    ({ organization }) => (organization?.id ?? null) === notebook.orgId,
  );
  if (!identity) throw refuse(403, 'user does not belong to this organization');
  if (store.findNotebook(notebook.id, identity.id)) throw refuse(409, 'user is already a member');
  store.setMember(notebook.id, identity.id, role);
  return describeMembers(store.listMembers(notebook.id), identities);
}

export function removeMember(
  { store, notebook, call }: MemberRequest,
  identities: readonly Identity[],
) {
  const members = store.listMembers(notebook.id);
  const member = members.find(({ identityId, role }) => {
    const identity = identities.find(({ id }) => id === identityId);
    return role !== 'owner' && identity?.userId === call.params.userId;
  });
  if (member) store.removeMember(notebook.id, member.identityId);
  return describeMembers(store.listMembers(notebook.id), identities);
}

/** The service explains refusals in words, which clients recognise. */
export function refuse(status: number, message: string): HttpError {
  return new HttpError(message, json({ message }, status));
}
