import { createHash, randomUUID } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { type AppDatabase, withDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { claimImportRecords } from '#main/lib/data/imports/claim-records.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import type { SelectiveDurability } from '#main/lib/system/identity-startup/durability.ts';
import { assertWorkspaceSpace } from '#main/lib/data-import/workflow/workspace-space.ts';
import { isClaimCancellation } from '#main/lib/selective-migration/claim-cancellation.ts';
import type { SelectiveMigrationPlan } from '#main/lib/selective-migration/plan-records.ts';
import { type ClaimComponentName, SELECTIVE_CLAIM_COMPONENTS } from '../claim-records.ts';
import type { ClaimComponent, ClaimItem, OpenClaimComponent } from '../components/component.ts';
import { type ClaimAttempt, IdentityClaimLedgerRepository } from '../ledger/claim-ledger.ts';
import { openClaimFileOperation } from '../permits/file-operation.ts';
import { ClaimIoDrain } from '../permits/io-drain.ts';
import { type ClaimPermit, ClaimPermitAuthority } from '../permits/permit-authority.ts';
import { timeStage } from '../plan/preparation-timing.ts';
import { assertProfileSharedTargets } from '../plan/shared-directories.ts';
import { createIdentityClaim } from './identity-claim.ts';
import type { SourceSnapshot } from './source-snapshot.ts';
import { discardMoves, finishMoves } from './staged-moves.ts';

const log = createCategoryLogger('Claims');

export interface SelectiveClaimOptions {
  jobId: string;
  plan: SelectiveMigrationPlan;
  planDigest: string;
  /** Whether the rows are changed in the old database. Otherwise they are copied from it. */
  isDirect: boolean;
  source: SourceSnapshot;
  databasePath: string;
  sourceRoots: SelectiveRoots;
  /** The roots that receive the files. */
  roots: SelectiveRoots;
  /** The database that receives the rows. */
  database: AppDatabase;
  components: Partial<Record<ClaimComponentName, OpenClaimComponent>>;
  durability: SelectiveDurability;
  /** Throws once another attempt has begun or this one was cancelled. */
  assertAttempt: () => void;
  signal: AbortSignal;
  /** Holds intermediate files. */
  temporaryParent: string;
  /** Runs as soon as nothing can undo the claim any more. */
  onCommitted: () => void;
  onProgress?: (progress: { done: number; total: number }) => void;
}

interface OpenedComponent {
  name: ClaimComponentName;
  identityKey: string;
  permit: ClaimPermit;
  component: ClaimComponent;
}

/**
 * Carries out a confirmed plan. All rows and the state "published" are committed in one transaction. What was copied before
 * is renamed to its place after it, by the next start if need be. Until then nobody sees any of it, and a claim that fails
 * or is cancelled leaves nothing behind.
 */
export class SelectiveClaim {
  readonly #options: SelectiveClaimOptions;
  readonly #ledger: IdentityClaimLedgerRepository;
  readonly #permits: ClaimPermitAuthority;
  readonly #temporaryDirectory: string;
  readonly #opened: OpenedComponent[] = [];
  readonly #drain: ClaimIoDrain<OpenedComponent>;
  readonly #progress = { done: 0, total: 0 };

  constructor(options: SelectiveClaimOptions) {
    const { database, durability, plan, planDigest, signal, isDirect, temporaryParent } = options;
    this.#options = options;
    this.#ledger = new IdentityClaimLedgerRepository(database, durability.assertExclusive);
    const targets = { identityKeys: plan.targetIdentities, planDigest };
    this.#permits = new ClaimPermitAuthority({
      signal,
      isDirect,
      readAuthorization: () => null,
      readCurrent: (jobId) => ({ attempt: this.#ledger.readAttempt(jobId), targets }),
    });
    // `removeUnfinishedWrites` finds such names at the next start, should the process be killed.
    this.#temporaryDirectory = path.join(temporaryParent, `claim-${randomUUID()}.tmp`);
    this.#drain = new ClaimIoDrain({
      assert: ({ permit, name }) => void this.#permits.assert(permit, name),
      assertLive: () => this.#assertLive(),
      fileOperation: ({ permit, name, identityKey }) =>
        openClaimFileOperation({
          permits: this.#permits,
          permit,
          component: name,
          expected: { jobId: options.jobId, identityKey },
          durability,
          assertCurrent: () => this.#assertLive(),
        }),
      checkpoint: ({ permit, name }) => this.#permits.renew(permit, name),
      cleanup: () => this.#cleanUp(),
    });
  }

  async run(): Promise<void> {
    const { jobId, plan, source, database, sourceRoots, roots } = this.#options;
    assertProfileSharedTargets(sourceRoots, roots);
    this.#ledger.prepareNewSelectiveJob();
    // Whatever is left belongs to an attempt that was killed.
    await discardMoves(database);
    this.#assertLive();
    this.#ledger.registerSelective(jobId, plan, source.manifestDigest);
    const attempt = this.#ledger.startAttempt(jobId, SELECTIVE_CLAIM_COMPONENTS);
    try {
      await this.#prepare(attempt);
      this.#publish(attempt);
      await this.#settle();
    } catch (error) {
      const state = isClaimCancellation(error) ? 'paused' : 'needs_attention';
      // On a full disk this fails too, and the user should learn the first reason.
      await this.#tolerate('suspend the job', () => this.#ledger.suspend(attempt, state));
      throw error;
    } finally {
      await this.#close();
    }
  }

  async #prepare(attempt: ClaimAttempt): Promise<void> {
    const { jobId, roots } = this.#options;
    await mkdir(this.#temporaryDirectory, { recursive: true, mode: 0o700 });
    await timeStage({ jobId }, 'component-inventory', () => this.#openComponents());
    this.#registerItems(attempt);
    const bytes = this.#opened.reduce((sum, { component }) => sum + component.copiedBytes, 0);
    await assertWorkspaceSpace(roots.sdkRoot, bytes);
    await this.#eachComponent('component-prepare', (component) => component.prepare());
    await this.#eachComponent('component-verify', async (component, { name }) => {
      const items = await component.verify();
      const { signal } = this.#options;
      this.#ledger.verifyItems(attempt, name, items, () => this.#assertLive(), signal);
    });
  }

  async #openComponents(): Promise<void> {
    const { jobId, plan, components, durability } = this.#options;
    const jobPermit = this.#permits.issue(jobId, SELECTIVE_CLAIM_COMPONENTS);
    for (const identityKey of plan.targetIdentities) {
      const permit = this.#permits.issueTargetPermit(
        jobId,
        identityKey,
        SELECTIVE_CLAIM_COMPONENTS,
        jobPermit,
      );
      const claim = createIdentityClaim(identityKey, {
        ...this.#options,
        temporaryDirectory: this.#temporaryDirectory,
        ledger: this.#ledger,
        permits: this.#permits,
        permit,
        assertExclusive: durability.assertExclusive,
        advance: (count) => this.#advance(count),
      });
      for (const name of SELECTIVE_CLAIM_COMPONENTS) {
        const component = await components[name]?.(claim);
        if (component) this.#opened.push({ name, identityKey, permit, component });
        this.#assertLive();
      }
    }
  }

  #registerItems(attempt: ClaimAttempt): void {
    const manifest = createHash('sha256');
    const { database } = this.#options;
    const describe = function* (items: Iterable<ClaimItem>, name: string): Generator<ClaimItem> {
      for (const item of items) {
        manifest.update(`${JSON.stringify([name, item.sourceKey, item.digest])}\n`);
        yield item;
      }
    };
    const counted = (items: Iterable<ClaimItem>) => this.#countItems(items);
    writeTransaction(() => {
      for (const { name, component } of this.#opened) {
        this.#ledger.registerItems(attempt, name, counted(describe(component.items, name)));
      }
      this.#ledger.recordManifest(attempt, manifest.digest('hex'));
    }, database);
  }

  *#countItems(items: Iterable<ClaimItem>): Generator<ClaimItem> {
    for (const item of items) {
      this.#progress.total += 1;
      yield item;
    }
  }

  async #eachComponent(
    stage: 'component-prepare' | 'component-verify',
    work: (component: ClaimComponent, opened: OpenedComponent) => Promise<void>,
  ): Promise<void> {
    const { jobId } = this.#options;
    for (const opened of this.#opened) {
      await timeStage({ jobId, component: opened.name }, stage, () =>
        this.#drain.operation(opened, () => work(opened.component, opened)),
      );
    }
  }

  #publish(attempt: ClaimAttempt): void {
    const { database, source, plan, signal, onCommitted } = this.#options;
    const assertCurrent = () => this.#assertLive();
    writeTransaction(
      () =>
        withDatabase(database, () => {
          assertCurrent();
          source.assertUnchanged();
          for (const { name, permit, component } of this.#opened) {
            this.#permits.assert(permit, name);
            this.#ledger.verifyItems(attempt, name, component.commit(), assertCurrent, signal);
          }
          for (const identityKey of plan.targetIdentities) {
            claimImportRecords(source.database, identityKey);
          }
          this.#ledger.ready(attempt);
          this.#ledger.publish(attempt);
        }),
      database,
    );
    onCommitted();
  }

  /** Puts the copies in their places. The claim has succeeded by now, whatever fails here. */
  async #settle(): Promise<void> {
    const { database } = this.#options;
    // The commit must be on the disk before anything is renamed because of it.
    await this.#tolerate('flush the database', () => {
      database.$client.pragma('wal_checkpoint(PASSIVE)');
    });
    await this.#tolerate('place the files', () => finishMoves(database));
    for (const { name, component } of this.#opened) {
      await this.#tolerate(`announce ${name}`, () => component.published?.());
    }
  }

  /** What cannot be removed now is removed by the next start. */
  async #close(): Promise<void> {
    for (const { name, component } of this.#opened.toReversed()) {
      await this.#tolerate(`close ${name}`, () => component.dispose?.());
    }
    await this.#tolerate('remove intermediate files', () => this.#drain.dispose());
  }

  /** Logs a failure that must not fail the claim. */
  async #tolerate(what: string, work: () => void | Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      log.warn(`Failed to ${what} after a migration`, { error });
    }
  }

  #assertLive(): void {
    const { signal, assertAttempt } = this.#options;
    if (signal.aborted) throw new IdentityClaimError('CLAIM_INTERRUPTED');
    assertAttempt();
  }

  #advance(count: number): void {
    const { done, total } = this.#progress;
    const next = Math.min(done + count, total);
    this.#progress.done = next;
    // Pages need no more than one message per percent.
    const percent = (value: number): number => Math.floor((value * 100) / total);
    if (percent(next) !== percent(done)) this.#options.onProgress?.({ ...this.#progress });
  }

  async #cleanUp(): Promise<void> {
    await rm(this.#temporaryDirectory, { recursive: true, force: true, maxRetries: 3 });
    await discardMoves(this.#options.database);
  }
}
