import { captureLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getProfileOverrideService } from '#main/lib/remote-config/profile-override/profile-override.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import { STANDARD_INDUSTRY_CODE } from '#shared/industry-editions/records.ts';
import type { ModeSnapshot } from '#shared/profile/override-payload.ts';

type Selection = Partial<Pick<ModeSnapshot, 'industryEditionSelection'>>;

/** For whom and for which industry a market is read. */
export interface PublicConnectorMarketContext {
  /** The industry code, which the requests name as the app mode. */
  code: string;
  cacheKey: string;
  isIdentityCurrent(): boolean;
  isCurrent(): boolean;
  /** Throws once the identity, the industry selection or the app mode has changed. */
  assertCurrent(): void;
}

interface Deps {
  readSnapshot: () => Selection &
    Pick<ModeSnapshot, 'identityEpoch' | 'industrySelectionRevision' | 'appModeId'>;
  /** Returns a signal that aborts when the selected industry ends, if there is one. */
  activation: () => AbortSignal | undefined;
  /** Returns the active identity. Throws if there is none. */
  captureScope: () => LocalIdentityScope;
}

/** Returns the industry that the public markets are limited to, if there is one. */
export function resolvePublicMarketIndustry(snapshot: Selection): string | undefined {
  const selected = snapshot.industryEditionSelection?.selectedIndustryCode;
  return selected && selected !== STANDARD_INDUSTRY_CODE ? selected : undefined;
}

/** Captures the context of one market operation. Its guard must pass after every wait. */
export function capturePublicConnectorMarketContext(
  industryCode?: string,
  deps: Deps = defaultDeps(),
): PublicConnectorMarketContext {
  const scope = deps.captureScope();
  const activation = industryCode ? deps.activation() : undefined;
  const captured = deps.readSnapshot();
  const { identityEpoch, industrySelectionRevision, appModeId } = captured;
  const industry = resolvePublicMarketIndustry(captured);
  const isIdentityCurrent = (): boolean => {
    if (deps.readSnapshot().identityEpoch !== identityEpoch) return false;
    try {
      return isSameIdentityScope(deps.captureScope(), scope);
    } catch {
      return false;
    }
  };
  // Some markets are read under the code of an app mode, which limits nothing.
  const isIndustryShown = (code: string): boolean =>
    industry === undefined || code === industry || code === appModeId;
  const isCurrent = (): boolean => {
    const now = deps.readSnapshot();
    return (
      !activation?.aborted &&
      isIdentityCurrent() &&
      now.industrySelectionRevision === industrySelectionRevision &&
      resolvePublicMarketIndustry(now) === industry &&
      (industryCode ? isIndustryShown(industryCode) : now.appModeId === appModeId)
    );
  };
  const assertCurrent = (): void => {
    activation?.throwIfAborted();
    if (!isCurrent()) throw new Error('Industry selection changed');
  };
  assertCurrent();
  const code = industryCode || appModeId;
  return {
    code,
    cacheKey: JSON.stringify([scope.identityKey, identityEpoch, industrySelectionRevision, code]),
    isIdentityCurrent,
    isCurrent,
    assertCurrent,
  };
}

function defaultDeps(): Deps {
  const overrides = getProfileOverrideService();
  return {
    readSnapshot: () => overrides.getCurrentPayload().snapshot,
    activation: () => overrides.getIndustryEditionActivation(),
    captureScope: () => captureLocalIdentityScope(getChatIdentityScope()),
  };
}
