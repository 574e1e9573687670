import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type {
  SelectiveBlockingTask,
  SelectiveReply,
  SelectiveRequest,
  SelectiveStatus,
} from '#shared/data-import/selective-requests.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { SelectiveEnvironmentStore } from '#main/lib/selective-migration/environment-store.ts';
import { toDiagnosticCode } from '#main/lib/selective-migration/initialization-diagnostic.ts';
import { createSelectivePlan } from '../plan/create-plan.ts';
import type { SelectivePreview } from '../plan/preview.ts';
import { SelectiveMigrationReview } from '../plan/review.ts';
import type { MigrationRuntime } from './migration-runtime.ts';

const log = createCategoryLogger('Claims');

/** Who has opened the preview, and what they can choose from. */
export interface PreviewOpening {
  preview: SelectivePreview;
  accountRef: string;
  telemetryAccountRef: string | null;
  /** Throws once the account has changed. */
  assertAccount: () => void;
}

export interface MigrationControllerDeps {
  store: SelectiveEnvironmentStore;
  runtime: MigrationRuntime;
  /** Reads the source and the accounts. `id` continues a preview that is open. */
  openPreview: (id?: string) => Promise<PreviewOpening>;
  /** Returns the account that is signed in, by a name that does not reveal it. */
  getAccount: () => string | null;
  /** Returns whether there is old data that nobody has claimed. */
  hasUnclaimedData: () => boolean;
  findRunningTask: () => SelectiveBlockingTask | null;
  onChanged: (status: SelectiveStatus) => void;
}

type RequestOf<Kind extends SelectiveRequest['kind']> = Extract<SelectiveRequest, { kind: Kind }>;

const pageStates = {
  pending: 'pending',
  preparing: 'preparing',
  failed: 'failed',
  cancelled: 'cancelled',
  isolated: 'succeeded',
} as const;

/** Answers the pages on which the user divides the old data among their accounts. */
export class MigrationController {
  readonly #deps: MigrationControllerDeps;
  readonly #review: SelectiveMigrationReview;
  #opened: PreviewOpening | undefined;
  /** The choices of a preview that was closed and may be continued. */
  #draft: { preview: SelectivePreview; accountRef: string } | undefined;
  #sequence = 0;

  constructor(deps: MigrationControllerDeps) {
    this.#deps = deps;
    this.#review = new SelectiveMigrationReview({
      refreshForConfirmation: (previewId) => this.#refresh(previewId),
      onReviewMeasured: (measurement) => log.info('Migration review timing', measurement),
    });
  }

  /** Returns an error as an answer, with its task if one has to end first. */
  async request(request: SelectiveRequest): Promise<SelectiveReply> {
    try {
      return await this.#answer(request);
    } catch (error) {
      log.warn('A migration request has failed', { kind: request.kind, error });
      const task = hasErrorCode(error, 'SELECTIVE_TASKS_RUNNING') && this.#deps.findRunningTask();
      return { kind: 'error', code: toDiagnosticCode(error), ...(task && { task }) };
    }
  }

  getStatus(): SelectiveStatus {
    const { store, runtime, hasUnclaimedData, getAccount } = this.#deps;
    const state = store.read();
    const { status = 'pending', jobId = null } = state ?? {};
    const account = getAccount();
    const isRunning = runtime.isRunning;
    return {
      available: account !== null && (isRunning || hasUnclaimedData()),
      deferred: account !== null && store.isDeferredForAccount(account),
      running: isRunning,
      sequence: this.#sequence,
      state: pageStates[status],
      error: state?.attemptFailureReason ?? null,
      ready: typeof state?.isolatedReadyAt === 'number',
      ...(jobId !== null && {
        jobId,
        canCancel: isRunning && !state?.databaseCommitted && state?.attemptResult === null,
      }),
      ...(isRunning && runtime.progress && { progress: runtime.progress }),
    };
  }

  announce(): void {
    this.#sequence += 1;
    this.#deps.onChanged(this.getStatus());
  }

  async #answer(request: SelectiveRequest): Promise<SelectiveReply> {
    switch (request.kind) {
      case 'status':
        return this.#statusReply();
      case 'open':
        return this.#open(request);
      case 'cancel':
        return this.#cancel(request);
      case 'default':
        this.#requirePreview(request.previewId).setDefault(request.targetRef);
        return this.#previewReply();
      case 'assign':
        this.#requirePreview(request.previewId).assign(request.items, request.targetRef);
        return this.#previewReply();
      case 'page': {
        const { previewId, category, offset, filters, targetRef } = request;
        const page = this.#requirePreview(previewId).page(category, offset, filters, targetRef);
        return { kind: 'assignment-page', page };
      }
      case 'review':
        return { kind: 'review', confirmation: await this.#review.review(request.previewId) };
      case 'confirm':
        return this.#confirm(request);
      case 'cancel_attempt':
        this.#deps.runtime.cancel(request.jobId);
        return this.#statusReply();
    }
  }

  async #open({ afterCleanup }: RequestOf<'open'>): Promise<SelectiveReply> {
    const { runtime, store } = this.#deps;
    const { jobId = null } = store.read() ?? {};
    if (runtime.isRunning && jobId !== null && store.isAttemptCancelled(jobId)) {
      await runtime.whenFinished();
      if (!afterCleanup) return { kind: 'retry_open' };
    }
    if (!store.isMigrationAllowed()) throw new IdentityClaimError('SELECTIVE_ATTEMPT_IN_PROGRESS');
    this.#assertIdle();
    const opened = await this.#deps.openPreview();
    if (this.#draft?.accountRef === opened.accountRef) opened.preview.restore(this.#draft.preview);
    this.#opened = opened;
    return this.#previewReply();
  }

  #cancel({ previewId, discardDraft }: RequestOf<'cancel'>): SelectiveReply {
    const opened = this.#opened?.preview.id === previewId ? this.#opened : undefined;
    const isDraft = this.#draft?.preview.id === previewId;
    if (opened) this.#opened = undefined;
    if (discardDraft) {
      if (opened || isDraft) this.#draft = undefined;
    } else if (opened) {
      this.#draft = opened;
      const account = this.#deps.getAccount();
      if (account !== null) this.#deps.store.deferForAccount(account);
      this.announce();
    }
    return this.#statusReply();
  }

  async #confirm({ previewId }: RequestOf<'confirm'>): Promise<SelectiveReply> {
    const preview = await this.#refresh(previewId);
    if (!preview.isComplete) throw new IdentityClaimError('SELECTIVE_ASSIGNMENT_INCOMPLETE');
    this.#assertIdle();
    const { accountRef, telemetryAccountRef, assertAccount } = this.#opened!;
    this.#deps.runtime.start({
      createPlan: (facts) => createSelectivePlan(preview, { ...facts, accountRef }),
      assertAuthorized: assertAccount,
      accountRef: telemetryAccountRef,
    });
    this.#opened = undefined;
    this.#draft = undefined;
    return this.#statusReply();
  }

  /** Brings the draft up to date with the source and the accounts, whose list may have changed since. */
  async #refresh(previewId: string): Promise<SelectivePreview> {
    const draft = this.#requirePreview(previewId);
    const next = await this.#deps.openPreview(previewId);
    this.#requirePreview(previewId);
    if (next.preview.targets.digest !== draft.targets.digest) {
      throw new IdentityClaimError('SELECTIVE_TARGETS_CHANGED');
    }
    next.preview.restore(draft);
    this.#opened = next;
    return next.preview;
  }

  #requirePreview(previewId: string): SelectivePreview {
    const opened = this.#opened;
    if (opened?.preview.id !== previewId) throw new IdentityClaimError('SELECTIVE_PREVIEW_CLOSED');
    opened.assertAccount();
    return opened.preview;
  }

  #assertIdle(): void {
    if (this.#deps.findRunningTask()) throw new IdentityClaimError('SELECTIVE_TASKS_RUNNING');
  }

  #previewReply(): SelectiveReply {
    return { kind: 'preview', view: this.#opened!.preview.view() };
  }

  #statusReply(): SelectiveReply {
    return { kind: 'status', status: this.getStatus() };
  }
}
