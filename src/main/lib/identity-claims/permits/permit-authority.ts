import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { BatchDurability } from '#main/lib/system/batch-processing/durable-batches.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import type { ClaimComponentName } from '../claim-records.ts';
import type { ClaimAttempt } from '../ledger/claim-ledger.ts';

const log = createCategoryLogger('Claims');

/** How long a permit of a signed-in identity lasts without being renewed. */
const permitLifetimeMs = 60_000;

/** The components that have rows only. */
const componentsWithoutFiles: readonly ClaimComponentName[] = ['cron', 'renderer'];

/** Allows its holder to write certain components of a claim. It has no content, so it cannot be forged. */
export type ClaimPermit = Readonly<{ kind: 'claim-permit' }>;

/** The right of a signed-in identity to claim data, as the account side grants it. */
export interface ClaimAuthorization {
  identityKey: string;
  identityVersion: number;
  authorizationId: string;
  validUntil: number;
}

/** The identities that receive data, and the digest of the confirmed choice of them. */
export interface ClaimTargets {
  identityKeys: readonly string[];
  planDigest: string;
}

interface PermitAuthorityDeps {
  /** Aborts when the user cancels the claim or the claim ends. */
  signal: AbortSignal;
  /** Whether the claim changes the source's rows in place instead of copying them. */
  isDirect: boolean;
  now?: () => number;
  readAuthorization: () => ClaimAuthorization | null;
  /** Reads the job's attempt and targets at the same moment. */
  readCurrent: (jobId: string) => { attempt: ClaimAttempt | null; targets: ClaimTargets | null };
}

type Binding =
  /** The claim of one identity, which must stay signed in. */
  | { kind: 'identity'; authorization: ClaimAuthorization }
  /** A claim that the user has confirmed. It continues if the user signs out. */
  | { kind: 'selective'; planDigest: string };

interface PermitRecord {
  binding: Binding;
  components: ReadonlySet<ClaimComponentName>;
  attempt: ClaimAttempt;
  target?: ClaimTarget;
  parent?: ClaimPermit;
  issuedAt: number;
  expiresAt: number;
  lastRenewedAt: number | null;
  renewalCount: number;
  expirationReported: boolean;
  revocation: AbortController;
}

interface ClaimTarget {
  identityKey: string;
  planDigest: string;
}

/** A file operation under a permit. Close it when its files are written. */
export interface ClaimFileOperation {
  readonly attempt: ClaimAttempt;
  assertLive(): void;
  /** Also verifies that this process still owns the data. */
  assertBoundary(): void;
  close(): void;
}

/** Issues the permits of one claim, and verifies them before each write. */
export class ClaimPermitAuthority {
  readonly #deps: PermitAuthorityDeps;
  readonly #records = new Map<ClaimPermit, PermitRecord>();

  constructor(deps: PermitAuthorityDeps) {
    this.#deps = deps;
  }

  get signal(): AbortSignal {
    return this.#deps.signal;
  }

  /** Returns a permit for the job's current attempt. */
  issue(jobId: string, components: Iterable<ClaimComponentName>): ClaimPermit {
    return this.#issue(jobId, components);
  }

  /** Returns a permit that covers only what one identity of the plan receives. */
  issueTargetPermit(
    jobId: string,
    identityKey: string,
    components: readonly ClaimComponentName[],
    parent?: ClaimPermit,
  ): ClaimPermit {
    if (parent) {
      for (const component of components) this.assert(parent, component);
      const record = this.#records.get(parent);
      if (record?.attempt.jobId !== jobId || record.target) throw invalid();
    }
    const { attempt, targets } = this.#deps.readCurrent(jobId);
    if (attempt?.jobId !== jobId || !targets?.identityKeys.includes(identityKey)) {
      throw new IdentityClaimError('CLAIM_TARGET_NOT_AUTHORIZED');
    }
    const target = { identityKey, planDigest: targets.planDigest };
    return this.#issue(jobId, components, { target, parent });
  }

  /** Returns the attempt that the permit belongs to, with the identity that receives the data. Throws if it is invalid. */
  assert(
    permit: ClaimPermit,
    component: ClaimComponentName,
    durability?: Pick<BatchDurability, 'assertExclusive'>,
  ): ClaimAttempt {
    durability?.assertExclusive();
    const record = this.#assertLiveRecord(permit, component);
    const { attempt, targets } = this.#deps.readCurrent(record.attempt.jobId);
    const isIdentityCurrent =
      record.binding.kind === 'selective' || attempt?.identityKey === record.attempt.identityKey;
    if (
      attempt?.jobId !== record.attempt.jobId ||
      !isIdentityCurrent ||
      attempt.attemptId !== record.attempt.attemptId ||
      !['preparing', 'ready_to_publish'].includes(attempt.state)
    ) {
      throw new IdentityClaimError('CLAIM_ATTEMPT_STALE');
    }
    assertTargets(record, targets);
    return Object.freeze({
      ...attempt,
      identityKey: record.target?.identityKey ?? attempt.identityKey,
    });
  }

  /** Works like `assert`, but refuses the permit of a claim that the user has not confirmed item by item. */
  assertSelectiveClaimant(permit: ClaimPermit, component: ClaimComponentName): ClaimAttempt {
    if (this.#records.get(permit)?.binding.kind !== 'selective') throw invalid();
    return this.assert(permit, component);
  }

  isDirect(permit: ClaimPermit): boolean {
    return this.#deps.isDirect && this.#records.get(permit)?.binding.kind === 'selective';
  }

  /** Extends the permit and its parent. An expired permit stays expired. */
  renew(permit: ClaimPermit, component: ClaimComponentName): void {
    this.assert(permit, component);
    const record = this.#records.get(permit);
    if (!record) throw invalid();
    if (record.parent) this.renew(record.parent, component);
    if (record.binding.kind === 'selective') return;
    if (this.#records.get(permit) !== record) throw invalid();
    this.#assertDeadline(record, component);
    record.lastRenewedAt = this.#now();
    record.expiresAt = this.#deadline(record.binding.authorization);
    record.renewalCount += 1;
  }

  /** Makes the permit and those derived from it invalid, and aborts the work that runs under them. */
  revoke(permit: ClaimPermit, reason?: unknown): void {
    const record = this.#records.get(permit);
    if (!record) return;
    this.#records.delete(permit);
    record.revocation.abort(reason ?? new IdentityClaimError('CLAIM_INTERRUPTED'));
    for (const [other, { parent }] of this.#records) {
      if (parent === permit) this.revoke(other, reason);
    }
  }

  /** Returns a signal that aborts once the claim, the permit or its parent is cancelled. */
  watchCancellation(permit: ClaimPermit): AbortSignal {
    const record = this.#records.get(permit);
    if (!record) throw invalid();
    return AbortSignal.any([this.signal, record.revocation.signal]);
  }

  /** Returns null if the component has no files. */
  beginFileOperation(
    permit: ClaimPermit,
    component: ClaimComponentName,
    durability: Pick<BatchDurability, 'assertExclusive'>,
  ): ClaimFileOperation | null {
    const attempt = this.assert(permit, component, durability);
    if (componentsWithoutFiles.includes(component)) return null;
    let isOpen = true;
    const check = (owner?: Pick<BatchDurability, 'assertExclusive'>): void => {
      if (!isOpen) throw invalid();
      this.assert(permit, component, owner);
    };
    return Object.freeze({
      attempt,
      assertLive: () => check(),
      assertBoundary: () => check(durability),
      close: () => void (isOpen = false),
    });
  }

  #issue(
    jobId: string,
    components: Iterable<ClaimComponentName>,
    derived: Pick<PermitRecord, 'target' | 'parent'> = {},
  ): ClaimPermit {
    const { attempt, targets } = this.#deps.readCurrent(jobId);
    if (!attempt) throw new IdentityClaimError('CLAIM_ATTEMPT_STALE');
    const issuedAt = this.#now();
    const binding = this.#bind(attempt, targets);
    const permit: ClaimPermit = Object.freeze({ kind: 'claim-permit' });
    this.#records.set(permit, {
      binding,
      components: new Set(components),
      attempt,
      ...derived,
      issuedAt,
      expiresAt: binding.kind === 'identity' ? this.#deadline(binding.authorization) : Infinity,
      lastRenewedAt: null,
      renewalCount: 0,
      expirationReported: false,
      revocation: new AbortController(),
    });
    return permit;
  }

  #bind(attempt: ClaimAttempt, targets: ClaimTargets | null): Binding {
    if (attempt.attemptId === undefined) {
      if (!targets) throw new IdentityClaimError('CLAIM_TARGET_AUTHORIZATION_STALE');
      return { kind: 'selective', planDigest: targets.planDigest };
    }
    const authorization = this.#deps.readAuthorization();
    if (!authorization) throw new IdentityClaimError('CLAIM_AUTHORIZATION_EXPIRED');
    if (authorization.identityKey !== attempt.identityKey) {
      throw new IdentityClaimError('CLAIM_PERMIT_STALE');
    }
    return { kind: 'identity', authorization };
  }

  #assertLiveRecord(permit: ClaimPermit, component: ClaimComponentName): PermitRecord {
    const record = this.#records.get(permit);
    if (!record?.components.has(component)) throw invalid();
    if (this.signal.aborted) throw new IdentityClaimError('CLAIM_INTERRUPTED');
    if (record.binding.kind === 'selective') return record;
    let failure: { error: unknown } | undefined;
    try {
      this.#readLiveAuthorization(record, record.binding.authorization, component);
    } catch (error) {
      failure = { error };
    }
    // Reading the authorization may have revoked the permit, which matters more than why the reading failed.
    if (this.#records.get(permit) !== record) throw invalid();
    if (failure) throw failure.error;
    return record;
  }

  #readLiveAuthorization(
    record: PermitRecord,
    issued: ClaimAuthorization,
    component: ClaimComponentName,
  ): void {
    this.#assertDeadline(record, component);
    const current = this.#deps.readAuthorization();
    this.#assertDeadline(record, component);
    if (!current || !Number.isFinite(current.validUntil) || current.validUntil <= this.#now()) {
      throw new IdentityClaimError('CLAIM_AUTHORIZATION_EXPIRED');
    }
    if (
      current.identityKey !== issued.identityKey ||
      current.identityVersion !== issued.identityVersion ||
      current.authorizationId !== issued.authorizationId
    ) {
      throw new IdentityClaimError('CLAIM_PERMIT_STALE');
    }
  }

  #assertDeadline(record: PermitRecord, component: ClaimComponentName): void {
    const now = this.#now();
    const { expiresAt, issuedAt, lastRenewedAt, renewalCount, attempt } = record;
    if (now < expiresAt) return;
    if (!record.expirationReported) {
      record.expirationReported = true;
      log.warn('Migration permit expired', {
        jobId: attempt.jobId,
        attemptId: attempt.attemptId,
        component,
        permitScope: record.target ? 'target' : 'job',
        hasParent: record.parent !== undefined,
        renewalCount,
        elapsedSinceIssueMs: now - issuedAt,
        elapsedSinceLastRenewalMs: lastRenewedAt === null ? null : now - lastRenewedAt,
        overdueMs: now - expiresAt,
        effectiveTtlMs: expiresAt - (lastRenewedAt ?? issuedAt),
      });
    }
    throw new IdentityClaimError('CLAIM_PERMIT_EXPIRED');
  }

  #deadline({ validUntil }: ClaimAuthorization): number {
    return Math.min(validUntil, this.#now() + permitLifetimeMs);
  }

  #now(): number {
    return (this.#deps.now ?? Date.now)();
  }
}

function assertTargets({ binding, target }: PermitRecord, targets: ClaimTargets | null): void {
  const planDigest = target?.planDigest ?? (binding.kind === 'selective' && binding.planDigest);
  if (!planDigest) return;
  const isListed = !target || targets?.identityKeys.includes(target.identityKey);
  if (targets?.planDigest !== planDigest || !isListed) {
    throw new IdentityClaimError('CLAIM_TARGET_AUTHORIZATION_STALE');
  }
}

function invalid(): IdentityClaimError {
  return new IdentityClaimError('CLAIM_PERMIT_INVALID');
}
