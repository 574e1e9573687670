import { createHash, randomUUID } from 'node:crypto';
import { CodedError } from '#shared/errors.ts';
import { isEnterpriseShareId } from '#shared/skills/enterprise-share-id.ts';
import type { SharedInstallResult, SkillConflict } from '#shared/skills/market-records.ts';
import { decodeBase64Package } from './base64-package.ts';

export interface ShareInstallRequest {
  shareId: string;
  installToken: string;
  webContentsId: number;
  zipBase64: string;
  conflictResolution?: 'overwrite' | 'rename';
  targetFolderName?: string;
}

/** Permits one window to install one shared skill. */
export interface ShareGrant {
  shareId: string;
  installToken: string;
  webContentsId: number;
  /** In milliseconds since the epoch. */
  expiresAt: number;
  state: 'ready' | 'installing' | 'succeeded';
  /** For whom the first attempt was made. Later attempts must be made for the same account and market. */
  installScope?: string;
  /** Identifies the package of the first attempt. */
  requestDigest?: string;
  operation?: Promise<SharedInstallResult>;
  result?: SharedInstallResult;
  /** What is in the way of the skill. The page has asked the user before it sends the package. */
  conflict?: SkillConflict['type'];
}

type GrantRequest = Pick<ShareInstallRequest, 'shareId' | 'installToken' | 'webContentsId'>;

/** Installs the packages of shared skills. */
export interface ShareInstaller {
  /** Identifies the signed-in account, its organisation and the market. */
  getInstallScope: () => string;
  performEnterpriseSkillShareInstall: (
    request: ShareInstallRequest,
    grant: ShareGrant,
    bytes: Buffer,
  ) => Promise<SharedInstallResult>;
}

interface Deps extends ShareInstaller {
  now?: () => number;
}

export const ENTERPRISE_SHARE_GRANT_LIFETIME_MS = 30 * 60_000;

/**
 * Lets a page install the skill of a share link that the application has opened. A page cannot make up a grant, so a
 * web page alone never installs anything.
 */
export class EnterpriseSkillShareGrants {
  readonly #deps: Deps;
  readonly #grants = new Map<string, ShareGrant>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  createEnterpriseSkillShareGrant({
    shareId,
    webContentsId,
  }: Pick<ShareGrant, 'shareId' | 'webContentsId'>): { shareId: string; installToken: string } {
    assertShareId(shareId);
    assertWindowId(webContentsId);
    const now = this.#now();
    for (const { installToken, expiresAt } of this.#grants.values()) {
      if (expiresAt <= now) this.#grants.delete(installToken);
    }
    const installToken = randomUUID();
    const expiresAt = now + ENTERPRISE_SHARE_GRANT_LIFETIME_MS;
    this.#grants.set(installToken, {
      shareId,
      installToken,
      webContentsId,
      expiresAt,
      state: 'ready',
    });
    return { shareId, installToken };
  }

  /** Call it when the window has closed. */
  revokeEnterpriseSkillShareGrants(webContentsId: number): void {
    for (const grant of this.#grants.values()) {
      if (grant.webContentsId === webContentsId) this.#grants.delete(grant.installToken);
    }
  }

  /** Throws unless the request may use the grant. */
  validateGrant(
    grant: ShareGrant | undefined,
    request: GrantRequest,
    { requireBoundScope = true } = {},
  ): asserts grant is ShareGrant {
    assertWindowId(request.webContentsId);
    if (!grant || grant.expiresAt <= this.#now()) {
      throw new CodedError('SKILL_ENTERPRISE_SHARE_AUTH_REQUIRED');
    }
    const { shareId, webContentsId, installScope } = grant;
    const isSamePage = shareId === request.shareId && webContentsId === request.webContentsId;
    const isSameScope =
      installScope === undefined
        ? !requireBoundScope
        : installScope === this.#deps.getInstallScope();
    if (!isSamePage || !isSameScope) throw mismatch();
  }

  /** Records what a page was told to be in the way of the skill. */
  recordConflict(
    { shareId, installToken }: Pick<ShareGrant, 'shareId' | 'installToken'>,
    type: SkillConflict['type'],
  ): void {
    const grant = this.#grants.get(installToken);
    if (grant?.shareId === shareId && grant.expiresAt > this.#now()) grant.conflict = type;
  }

  /** Reserves the grant for this package, or returns the installation that is running or done. */
  reserveEnterpriseSkillShareGrant(
    request: GrantRequest & { requestDigest: string },
  ): { grant: ShareGrant } | { running: Promise<SharedInstallResult> } {
    const grant = this.#grants.get(request.installToken);
    this.validateGrant(grant, request, { requireBoundScope: false });
    grant.installScope ??= this.#deps.getInstallScope();
    this.validateGrant(grant, request);
    const { requestDigest = request.requestDigest, state, operation, result } = grant;
    if (requestDigest !== request.requestDigest) throw mismatch();
    if (state === 'installing') {
      if (operation) return { running: operation };
      throw new CodedError('SKILL_INSTALL_BUSY');
    }
    if (state === 'succeeded') {
      if (result) return { running: Promise.resolve(result) };
      throw new CodedError('SKILL_ENTERPRISE_SHARE_AUTH_REQUIRED');
    }
    grant.requestDigest = requestDigest;
    grant.state = 'installing';
    return { grant };
  }

  /** Installs the package once, however often the page asks. */
  async installEnterpriseSkillShare(request: ShareInstallRequest): Promise<SharedInstallResult> {
    assertShareId(request.shareId);
    const known = this.#grants.get(request.installToken);
    this.validateGrant(known, request, { requireBoundScope: false });
    const bytes = decodeBase64Package(request.zipBase64);
    const requestDigest = createHash('sha256')
      .update(request.shareId)
      .update('\0')
      .update(bytes)
      .digest('hex');
    const reserved = this.reserveEnterpriseSkillShareGrant({ ...request, requestDigest });
    if ('running' in reserved) return reserved.running;
    const { grant } = reserved;
    grant.operation = this.#install(request, grant, bytes);
    return grant.operation;
  }

  async #install(
    request: ShareInstallRequest,
    grant: ShareGrant,
    bytes: Buffer,
  ): Promise<SharedInstallResult> {
    try {
      const install = this.#deps.performEnterpriseSkillShareInstall;
      const result = await install(request, grant, bytes);
      this.#settle(grant, { state: 'succeeded', result });
      return result;
    } catch (error) {
      this.#settle(grant, { state: 'ready' });
      throw error;
    }
  }

  /** A grant that was revoked meanwhile stays as it is. */
  #settle(grant: ShareGrant, outcome: Pick<ShareGrant, 'state' | 'result'>): void {
    if (this.#grants.get(grant.installToken) !== grant) return;
    Object.assign(grant, outcome, { operation: undefined });
  }

  #now(): number {
    return this.#deps.now?.() ?? Date.now();
  }
}

function assertShareId(shareId: string): void {
  if (!isEnterpriseShareId(shareId)) throw new CodedError('SKILL_ENTERPRISE_SHARE_ID_INVALID');
}

function assertWindowId(id: number): void {
  if (!Number.isSafeInteger(id) || id <= 0) throw mismatch();
}

function mismatch(): CodedError {
  return new CodedError('SKILL_ENTERPRISE_SHARE_AUTH_MISMATCH');
}
