import { Emitter } from '#shared/async/emitter.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type {
  SelectiveBlockingTask,
  SelectiveCategory,
  SelectiveConfirmation,
  SelectiveFilters,
  SelectivePage,
  SelectivePreviewView,
  SelectiveReply,
  SelectiveRequest,
  SelectiveStatus,
} from '#shared/data-import/selective-requests.ts';
import { expectReply, fetchAssignmentPages, unfiltered } from './assignment-pages.ts';
import { canStartWithoutChoices, isAssignmentIncomplete, itemKey } from './preview-rules.ts';

export type SelectiveStep =
  | 'closed'
  /** The user has nothing to choose, so the migration starts as soon as it is checked. */
  | 'starting'
  | 'account'
  | 'assign'
  | 'checking'
  | 'review'
  | 'running';

type ListedCategory = SelectiveCategory | 'all';

export interface SelectiveMigrationState extends SelectiveFilters {
  readonly step: SelectiveStep;
  readonly busy: boolean;
  readonly error: string | null;
  /** The task that has to end first. */
  readonly blockingTask: SelectiveBlockingTask | null;
  readonly status: SelectiveStatus | null;
  readonly view: SelectivePreviewView | null;
  readonly page: SelectivePage | null;
  readonly confirmation: SelectiveConfirmation | null;
  readonly category: ListedCategory;
  /** The keys of the selected items. */
  readonly selected: ReadonlySet<string>;
  /** The first items of each target. */
  readonly assignedPages: Readonly<Record<string, SelectivePage>>;
}

interface Host {
  request: (request: SelectiveRequest) => Promise<SelectiveReply>;
  onStatusChanged: (listener: (status: SelectiveStatus) => void) => Dispose;
  recordAction: (action: string) => void;
}

const initialState: SelectiveMigrationState = {
  ...unfiltered,
  step: 'closed',
  busy: false,
  error: null,
  blockingTask: null,
  status: null,
  view: null,
  page: null,
  confirmation: null,
  category: 'chats',
  selected: new Set(),
  assignedPages: {},
};

/**
 * Leads the user through moving the data that all accounts of the computer once shared. The main process holds the data and
 * the choices; this only asks, and ignores answers to questions that are no longer open.
 */
export class SelectiveMigrationController {
  readonly #host: Host;
  readonly #changed = new Emitter();
  #state = initialState;
  /** Grows with everything that makes earlier answers worthless. */
  #generation = 0;
  #openingGeneration = -1;
  /** A preview that the user has left and may continue. */
  #canceledPreviewId: string | null = null;
  #dismissedFailureAttempt: string | null = null;
  #isConfirming = false;
  #isCancelling = false;

  constructor(host: Host) {
    this.#host = host;
  }

  readonly onChanged = this.#changed.on;
  readonly getState = (): SelectiveMigrationState => this.#state;

  /** Follows the migration until disposed. */
  follow(): Dispose {
    void this.refreshStatus();
    return this.#host.onStatusChanged((status) => this.#applyStatus(status));
  }

  /** Why the last attempt has failed, unless the user knows already. */
  get failure(): string | null {
    const { status } = this.#state;
    if (status?.state !== 'failed' || status.jobId === this.#dismissedFailureAttempt) return null;
    return status.error;
  }

  /** Starts the migration at once if there is nothing to choose. */
  async open(): Promise<void> {
    const { busy, step, status } = this.#state;
    if (busy || step === 'running' || status?.running) return;
    this.#host.recordAction('open');
    if (status?.available) this.#dismissedFailureAttempt = status.jobId ?? null;
    const isOpened = await this.#perform({ kind: 'open' }, (reply) => {
      if (reply.kind === 'retry_open') {
        // The clean-up still goes on.
        this.#update({ error: 'SELECTIVE_ATTEMPT_IN_PROGRESS' });
        return;
      }
      const { view } = expectReply(reply, 'preview');
      this.#canceledPreviewId = null;
      this.#update({
        ...unfiltered,
        step: canStartWithoutChoices(view) ? 'starting' : 'account',
        view,
        page: null,
        confirmation: null,
        selected: new Set(),
        assignedPages: {},
      });
    });
    if (isOpened && this.#state.step === 'starting') await this.review();
  }

  /** Call it when the entry that opened the flow is no longer valid. */
  invalidatePendingEntry(): void {
    const { step, busy, error } = this.#state;
    if (step === 'starting') {
      this.cancel(null);
      return;
    }
    const isOpening = busy && this.#openingGeneration === this.#generation;
    if (step !== 'closed' || (!isOpening && error !== 'SELECTIVE_TASKS_RUNNING')) return;
    this.#generation += 1;
    this.#update({ busy: false, error: null, blockingTask: null });
  }

  /** Leaves the flow. With the default reason, the user can continue with the same choices later. */
  cancel(reason: string | null = 'cancel'): void {
    const { step, status, view } = this.#state;
    if (this.#isConfirming || step === 'running') return;
    if (reason !== null && step !== 'closed') this.#host.recordAction(reason);
    if (reason === 'cancel' && step === 'closed' && this.failure !== null) {
      this.#dismissedFailureAttempt = status?.jobId ?? null;
    }
    const previewId = view?.previewId ?? this.#canceledPreviewId;
    const discardDraft = reason !== 'cancel' || step === 'starting';
    this.#canceledPreviewId = discardDraft ? null : previewId;
    this.#generation += 1;
    this.#close();
    if (previewId !== null) this.#cancelPreview(previewId, discardDraft);
  }

  /** Shows a page of the items that can be assigned. */
  async loadPage(
    category = this.#state.category,
    offset = 0,
    filters: SelectiveFilters = this.#filters,
    force = false,
  ): Promise<void> {
    const { view, busy, step, assignedPages: held } = this.#state;
    if (!view || busy) return;
    const { previewId, targets } = view;
    const isRefreshing = force || step !== 'assign' || Object.keys(held).length === 0;
    let assignedPages = held;
    const fetchPages = async (): Promise<SelectiveReply> => {
      const fetched = await fetchAssignmentPages(this.#host.request, {
        list: { previewId, category, offset, filters },
        targetRefs: isRefreshing ? targets.map(({ targetRef }) => targetRef) : [],
      });
      if (isRefreshing) assignedPages = fetched.assigned;
      return fetched.reply;
    };
    await this.#perform(fetchPages, (reply) => {
      const { page } = expectReply(reply, 'assignment-page');
      const listed = new Set(page.items.map(itemKey));
      this.#update({
        ...filters,
        step: 'assign',
        category,
        page,
        view: page.view,
        selected: new Set([...this.#state.selected].filter((key) => listed.has(key))),
        assignedPages,
        confirmation: null,
      });
    });
  }

  select(keys: Iterable<string>): void {
    this.#update({ selected: new Set(keys) });
  }

  /** Gives the selected items to a target, or back to the default one. */
  async assign(targetRef: string | null): Promise<void> {
    const { view, busy, page, selected, category } = this.#state;
    if (!view || !page || busy || selected.size === 0) return;
    const items = page.items.filter((item) => selected.has(itemKey(item)));
    const request: SelectiveRequest = {
      kind: 'assign',
      previewId: view.previewId,
      items: items.map(({ category: itemCategory, id }) => ({ category: itemCategory, id })),
      targetRef,
    };
    const isAssigned = await this.#perform(request, (reply) => {
      const { view: next } = expectReply(reply, 'preview');
      this.#update({ view: next, confirmation: null, selected: new Set() });
    });
    if (isAssigned) await this.loadPage(category, page.offset, this.#filters, true);
  }

  /** Chooses who receives everything that is not assigned. */
  async setDefault(targetRef: string): Promise<void> {
    const { view, busy, category } = this.#state;
    if (!view || busy) return;
    const { previewId } = view;
    const isSet = await this.#perform({ kind: 'default', previewId, targetRef }, (reply) => {
      this.#update({
        view: expectReply(reply, 'preview').view,
        confirmation: null,
        page: null,
        assignedPages: {},
        selected: new Set(),
      });
    });
    if (isSet && this.#state.step === 'assign') {
      await this.loadPage(category, 0, this.#filters, true);
    }
  }

  /** Asks what would happen. If there was nothing to choose, it happens at once. */
  async review(): Promise<void> {
    const { view, busy, step } = this.#state;
    if (!view || busy || this.#isConfirming) return;
    if (isAssignmentIncomplete(view)) {
      this.#update({ error: 'SELECTIVE_ASSIGNMENT_INCOMPLETE' });
      return;
    }
    if (step === 'assign') this.#host.recordAction('review');
    const isDirect = step === 'starting';
    this.#update({ step: isDirect ? 'starting' : 'checking', confirmation: null });
    const { previewId, defaultTargetRef } = view;
    const isReviewed = await this.#perform({ kind: 'review', previewId }, (reply) => {
      const { confirmation } = expectReply(reply, 'review');
      const next = confirmation.view;
      const isUnchanged =
        canStartWithoutChoices(next) &&
        next.defaultTargetRef === defaultTargetRef &&
        next.previewId === previewId;
      if (isDirect && !isUnchanged) this.#update({ error: 'SELECTIVE_TARGETS_CHANGED' });
      else this.#update({ step: isDirect ? 'starting' : 'review', confirmation, view: next });
    });
    // An error leaves the user where they were, and not on a page that waits.
    if (!isReviewed && this.#state.step === 'checking') this.#update({ step });
    const { confirmation, busy: isBusy, step: current } = this.#state;
    if (isDirect && isReviewed && current === 'starting' && confirmation && !isBusy) {
      await this.confirm();
    }
  }

  /** Starts what the user has seen in the review. */
  async confirm(): Promise<void> {
    const { view, confirmation, busy } = this.#state;
    if (!view || !confirmation || busy || this.#isConfirming) return;
    this.#host.recordAction('confirm');
    this.#isConfirming = true;
    try {
      await this.#perform({ kind: 'confirm', previewId: view.previewId }, (reply) => {
        const { status } = expectReply(reply, 'status');
        this.#close();
        this.#applyStatus(status);
      });
    } finally {
      this.#isConfirming = false;
    }
  }

  /** Ends the running attempt. Whatever it has copied is removed. */
  async cancelAttempt(): Promise<void> {
    const { status, step } = this.#state;
    const { jobId, canCancel } = status ?? {};
    if (this.#isCancelling || !canCancel || jobId === undefined || step !== 'running') return;
    this.#isCancelling = true;
    this.#host.recordAction('cancel_attempt');
    this.#update({ busy: true, error: null });
    try {
      const reply = await this.#host.request({ kind: 'cancel_attempt', jobId });
      if (reply.kind === 'status') this.#applyStatus(reply.status);
      if (reply.kind === 'error') this.#update({ error: reply.code });
    } catch {
      this.#update({ error: 'SELECTIVE_HOST_UNAVAILABLE' });
    } finally {
      await this.refreshStatus();
      this.#isCancelling = false;
      this.#update({ busy: false });
    }
  }

  async refreshStatus(): Promise<void> {
    try {
      const reply = await this.#host.request({ kind: 'status' });
      if (reply.kind === 'status') this.#applyStatus(reply.status);
    } catch {
      // The next change brings the status.
    }
  }

  get #filters(): SelectiveFilters {
    const { keyword, projectId, from, to } = this.#state;
    return { keyword, projectId, from, to };
  }

  /** Sends a request, and hands its answer to `use` if nothing has superseded it. Returns whether it did. */
  async #perform(
    request: SelectiveRequest | (() => Promise<SelectiveReply>),
    use: (reply: SelectiveReply) => void,
  ): Promise<boolean> {
    this.#generation += 1;
    const generation = this.#generation;
    const isCurrent = (): boolean => generation === this.#generation;
    const isOpening = typeof request === 'object' && request.kind === 'open';
    if (isOpening) this.#openingGeneration = generation;
    this.#update({ busy: true, error: null, blockingTask: null });
    try {
      let reply =
        typeof request === 'function' ? await request() : await this.#host.request(request);
      if (isOpening && reply.kind === 'retry_open' && isCurrent()) {
        reply = await this.#host.request({ kind: 'open', afterCleanup: true });
      }
      if (!isCurrent()) {
        if (isOpening && reply.kind === 'preview') this.#cancelPreview(reply.view.previewId, true);
        return false;
      }
      if (reply.kind === 'error') {
        this.#update({ error: reply.code, blockingTask: reply.task ?? null });
        return false;
      }
      use(reply);
      return true;
    } catch {
      if (isCurrent()) this.#update({ error: 'SELECTIVE_HOST_UNAVAILABLE' });
      return false;
    } finally {
      if (isCurrent()) this.#update({ busy: false });
    }
  }

  #cancelPreview(previewId: string, discardDraft: boolean): void {
    this.#host.request({ kind: 'cancel', previewId, discardDraft }).catch(() => {});
  }

  #applyStatus(status: SelectiveStatus): void {
    const held = this.#state.status;
    if (held && status.sequence < held.sequence) return;
    this.#update({ status });
    const { step } = this.#state;
    if (status.running && step !== 'running') {
      // Another window has started it, or this page was reloaded meanwhile.
      this.#generation += 1;
      this.#close();
      this.#update({ step: 'running' });
    } else if (!status.running && step === 'running') {
      this.#update({ step: 'closed', error: null });
    }
  }

  #close(): void {
    this.#update({
      step: 'closed',
      busy: false,
      error: null,
      blockingTask: null,
      view: null,
      page: null,
      confirmation: null,
      selected: new Set(),
      assignedPages: {},
    });
  }

  #update(change: Partial<SelectiveMigrationState>): void {
    this.#state = { ...this.#state, ...change };
    this.#changed.emit();
  }
}
