import type {
  AuthRuntimeContextSnapshot,
  CommittedAuthContextSnapshot,
} from '#main/auth/signed-in-account.ts';
import { CodedError } from '#shared/errors.ts';

interface Accounts {
  getCommittedAuthContextSnapshot(): CommittedAuthContextSnapshot | null;
  matchesAuthRuntimeIdentity(snapshot: AuthRuntimeContextSnapshot): boolean;
}

/** The account for which connectors of the messaging product's hub are imported. */
export interface PellumIdentity {
  /** Identifies the account and the origin of its session. */
  key: string;
  /** Identifies this sign-in of the account. */
  activation: string;
  context: CommittedAuthContextSnapshot;
  /** Throws `PELLUM_IDENTITY_CHANGED` once another account is signed in. */
  assertCurrent: () => void;
}

export function capturePellumIdentity(accounts: Accounts | undefined): PellumIdentity {
  const context = accounts?.getCommittedAuthContextSnapshot();
  if (!accounts || !context) throw new CodedError('PELLUM_IDENTITY_UNAVAILABLE');
  const { authRealm, accountId, orgId, teamId, sessionOrigin } = context;
  const { authContextGeneration, identityVersion, profileGeneration } = context;
  const key = JSON.stringify([authRealm, accountId, orgId, teamId, sessionOrigin]);
  return {
    key,
    activation: JSON.stringify([key, authContextGeneration, identityVersion, profileGeneration]),
    context,
    assertCurrent: () => {
      if (!accounts.matchesAuthRuntimeIdentity(context)) {
        throw new CodedError('PELLUM_IDENTITY_CHANGED');
      }
    },
  };
}
