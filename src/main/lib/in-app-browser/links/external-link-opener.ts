import type { AuthManager } from '#main/auth/auth-manager.ts';
import type { AuthUser } from '#main/auth/credential/credential.ts';
import type { GrowthSource } from '#main/lib/observability/usage/growth-source.ts';
import { CodedError } from '#shared/errors.ts';
import type { PendingOrganizationTarget } from '#shared/in-app-browser/pending-organization.ts';
import {
  type AppendGrowthSource,
  type ResolutionContext,
  resolveExternalUrl,
  type SourceIdentity,
} from './resolve-external-url.ts';

/** Attributes visits of the pricing pages to the campaign that distributed this installation. */
export interface DesktopGrowth {
  getGrowthTargetOrigins(publicWebsiteUrl: string): readonly string[];
  getDesktopGrowthSource(): GrowthSource | undefined;
  /** Completes the source with what the growth service knows about it. */
  queryDesktopGrowthSource(source: GrowthSource): Promise<GrowthSource | undefined>;
  canAppendDesktopGrowthSource(url: URL, origins: readonly string[]): boolean;
  appendDesktopGrowthSource: AppendGrowthSource;
}

interface Deps {
  getAuthManager: () => Pick<
    AuthManager,
    | 'getUser'
    | 'getPendingOrgUser'
    | 'hasWebIdentitySession'
    | 'getWebIdentityRecoveryStatus'
    | 'getIdentityScopeStatus'
  >;
  publicWebsiteUrl: string;
  getCustomDomain: () => { raw: string; website: string } | undefined;
  openExternal: (url: string) => Promise<void>;
  growth?: DesktopGrowth;
}

/** Opens links in the user's browser. Those to the product's own sites tell who the user is. */
export class ExternalLinkOpener {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getResolutionContext(identity = this.#currentIdentity()): ResolutionContext {
    const { getAuthManager, getCustomDomain, publicWebsiteUrl, growth } = this.#deps;
    const { hostname } = new URL(publicWebsiteUrl);
    const customDomain = getCustomDomain();
    return {
      websiteDomain: hostname,
      customDomain: customDomain?.raw,
      resolvedWebsiteDomain: customDomain?.website,
      dovriEmail: getAuthManager().getUser()?.email,
      nuvikWork: {
        publicWebsiteDomain: hostname,
        identity,
        growthTargetOrigins: growth?.getGrowthTargetOrigins(publicWebsiteUrl),
        growthSource: growth?.getDesktopGrowthSource(),
      },
    };
  }

  /** Throws, and opens nothing, if the identity changes meanwhile. */
  async openResolvedExternal(
    link: string,
    getContext = (): ResolutionContext => this.getResolutionContext(),
  ): Promise<void> {
    const { growth } = this.#deps;
    let context = getContext();
    const source = context.nuvikWork?.growthSource;
    if (growth && source && this.#acceptsGrowth(link, context, growth)) {
      const refreshed = await growth.queryDesktopGrowthSource(source);
      const latest = getContext();
      const [before, after] = [context.nuvikWork?.identity, latest.nuvikWork?.identity];
      if (before?.userId !== after?.userId || before?.orgId !== after?.orgId) {
        throw new CodedError('EXTERNAL_LINK_IDENTITY_CHANGED', {
          message: 'external link identity changed while resolving attribution',
        });
      }
      context = withGrowthSource(latest, refreshed);
    }
    const url = resolveExternalUrl(link, context, growth?.appendDesktopGrowthSource);
    await this.#deps.openExternal(url);
  }

  /** Opens a link for a member whom their organisation has not admitted yet. */
  async openExternalWithPendingOrg(
    link: string,
    expected: PendingOrganizationTarget,
  ): Promise<void> {
    await this.openResolvedExternal(link, () =>
      this.getResolutionContext(this.#requirePendingIdentity(expected)),
    );
  }

  #acceptsGrowth(link: string, context: ResolutionContext, growth: DesktopGrowth): boolean {
    const { nuvikWork } = context;
    const plain = { ...context, nuvikWork: nuvikWork && { ...nuvikWork, growthSource: undefined } };
    const url = URL.parse(resolveExternalUrl(link, plain));
    const origins = nuvikWork?.growthTargetOrigins;
    return url !== null && !!origins && growth.canAppendDesktopGrowthSource(url, origins);
  }

  #currentIdentity(): SourceIdentity | undefined {
    const user = this.#deps.getAuthManager().getUser();
    return user && toSourceIdentity(user);
  }

  #requirePendingIdentity(expected: PendingOrganizationTarget): SourceIdentity {
    const manager = this.#deps.getAuthManager();
    const user = manager.getPendingOrgUser();
    if (!user?.orgId) {
      throw new CodedError('PENDING_ORGANIZATION_UNAVAILABLE', {
        message: 'pending organization identity is unavailable',
      });
    }
    const { orgId, teamId, userId, sessionGeneration, identityVersion } = expected;
    const isOther = user.orgId !== orgId || user.teamId !== teamId;
    if (isOther || (userId !== undefined && user.id !== userId)) {
      throw new CodedError('PENDING_ORGANIZATION_MISMATCH', {
        message: 'pending organization identity does not match expected target',
      });
    }
    const current = manager.getIdentityScopeStatus();
    const isCurrent =
      userId !== undefined &&
      sessionGeneration === current.sessionGeneration &&
      identityVersion === current.identityVersion &&
      // The missing seat blocks business requests only. A rejected credential blocks this too.
      manager.getWebIdentityRecoveryStatus() !== 'reauth_required';
    if (manager.hasWebIdentitySession() && !isCurrent) {
      throw new CodedError('PENDING_ORGANIZATION_STALE', {
        message: 'pending account operation is stale',
      });
    }
    return toSourceIdentity(user);
  }
}

function toSourceIdentity({ id, name, orgId, orgName }: AuthUser): SourceIdentity {
  return { userId: id, username: name, orgId: orgId ?? undefined, orgName: orgName ?? undefined };
}

function withGrowthSource(
  context: ResolutionContext,
  refreshed: GrowthSource | undefined,
): ResolutionContext {
  const { nuvikWork } = context;
  const isSame = refreshed && refreshed.attributionId === nuvikWork?.growthSource?.attributionId;
  return isSame ? { ...context, nuvikWork: { ...nuvikWork, growthSource: refreshed } } : context;
}
