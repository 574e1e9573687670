import type { FeedbackScene } from '#renderer/platform/workbench/feedback-targets.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type {
  AnswerFeedbackForm,
  AnswerFeedbackPatch,
  AnswerFeedbackView,
} from '#shared/diagnostics/answer-feedback.ts';
import { FEEDBACK_EVENTS } from '#shared/tracking-events/feedback.ts';

export type Attitude = AnswerFeedbackView['attitude'];
type Opinion = 'like' | 'dislike';
type FeedbackSubject = 'turn' | 'artifact';
type Change = Omit<AnswerFeedbackPatch, 'expectedRevision' | 'requestId'>;
/** What the user has done, for the trace of the answer. */
export type FeedbackAction = 'comment' | `${'attitude' | 'artifact'}_${Opinion | 'cancel'}`;

export interface FeedbackAdapter {
  /** Returns null for an answer on which no feedback can be given. */
  read(signal: AbortSignal): Promise<AnswerFeedbackView | null>;
  readForm(signal: AbortSignal): Promise<AnswerFeedbackForm>;
  /** `isSaved` is false if the opinion was changed elsewhere. The view is that one then. */
  write(
    patch: AnswerFeedbackPatch,
    action: FeedbackAction,
    signal: AbortSignal,
  ): Promise<{ isSaved: boolean; view: AnswerFeedbackView }>;
}

export interface FeedbackEvent {
  event_type: (typeof FEEDBACK_EVENTS)[keyof typeof FEEDBACK_EVENTS];
  feedback_target?: FeedbackSubject;
  attitude?: Attitude;
  previous_attitude?: Attitude;
}

interface Deps {
  scene: FeedbackScene;
  adapter: FeedbackAdapter;
  createRequestId: () => string;
  track: (event: FeedbackEvent) => void;
  /** Tells the user that loading or saving has failed. */
  reportFailure: (error: unknown) => void;
  /** Returns whether the service has refused a request. Otherwise it may have received it. */
  isRefusal: (error: unknown) => boolean;
}

export interface FeedbackSnapshot {
  form?: AnswerFeedbackForm;
  view?: AnswerFeedbackView;
  /** What the user has written, while the stored opinion has changed elsewhere. */
  conflictDraft?: Change;
  /** True until the stored opinion has been read again. */
  blocked: boolean;
  saving: boolean;
  /** True if no feedback can be given on the answer. */
  isUnavailable?: boolean;
}

export interface FormDisplay {
  kind: 'text' | 'options';
  /** With "other", the comment belongs to the last reason. */
  commentMode: 'always' | 'other';
  otherOptionId?: string;
  commentMaxLength?: number;
}

interface WriteOptions {
  action: FeedbackAction;
  /** Repeats the change once if the opinion was changed elsewhere. */
  retriesConflict?: boolean;
  onResult?: (isSaved: boolean) => void;
}

interface WriteRequest extends Pick<WriteOptions, 'action' | 'onResult'> {
  signature: string;
  patch: AnswerFeedbackPatch;
  /** Set while the change may still be repeated. */
  previousView?: AnswerFeedbackView | null;
}

/** Keeps the user's opinion of one answer. Each change names the version that it changes, so none overwrites another. */
export class DesktopTurnFeedbackController {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  #abort = new AbortController();
  #snapshot: FeedbackSnapshot = { blocked: false, saving: false };
  #loading: Promise<void> | undefined;
  /** Increases with each change. What was read before is outdated then. */
  #mutationVersion = 0;
  /** True while it is not known whether the service has received the last change. */
  #isUnresolved = false;
  /** The form that was open when the opinion had to be read again. */
  #draftBinding: { formId: string; attitude: Attitude } | undefined;
  #request: WriteRequest | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly subscribe = (listener: () => void): Dispose => this.#changed.on(listener);

  readonly getSnapshot = (): FeedbackSnapshot => this.#snapshot;

  get active(): boolean {
    return !this.#abort.signal.aborted;
  }

  /** Returns the disposal, which ends all requests. The controller can be used again after the next call. */
  activate(): Dispose {
    if (!this.active) {
      this.#abort = new AbortController();
      this.#loading = undefined;
      this.#publish({ saving: false });
    }
    return () => this.#abort.abort();
  }

  getFormDisplay(): FormDisplay {
    const { form, view, conflictDraft } = this.#snapshot;
    const { options = [], templateKey, otherOptionId, commentMaxLength } = form ?? {};
    const isResult = this.#deps.scene === 'RESULT';
    const limits = { otherOptionId, commentMaxLength };
    if (isResult && (templateKey === 'turn_comment' || options.length === 0)) {
      return { kind: 'text', commentMode: 'always', ...limits };
    }
    const attitude = view?.attitude ?? 'none';
    const belongsToOther =
      attitude === 'like' || (attitude === 'none' && otherOptionId !== undefined);
    const commentMode = isResult && !conflictDraft && belongsToOther ? 'other' : 'always';
    return { kind: 'options', commentMode, ...limits };
  }

  /** Reads the stored opinion. With `isQuiet`, a failure is not shown to the user. */
  async loadState({ isQuiet = false } = {}): Promise<void> {
    if (!this.active || this.#snapshot.saving) return;
    const loading = (this.#loading ??= this.#load(isQuiet));
    await loading;
    if (this.#loading === loading) this.#loading = undefined;
  }

  async #load(isQuiet: boolean): Promise<void> {
    const version = this.#mutationVersion;
    const isOutdated = (): boolean => !this.active || version !== this.#mutationVersion;
    try {
      const view = await this.#deps.adapter.read(this.#abort.signal);
      if (isOutdated()) return;
      const { blocked, form } = this.#snapshot;
      if (blocked && form) {
        const { attitude = 'none' } = this.#snapshot.view ?? {};
        this.#draftBinding = { formId: form.formId, attitude };
      }
      if (view === null) {
        this.#publish({ isUnavailable: true, blocked: false });
        return;
      }
      this.#isUnresolved = false;
      this.#publish({
        view: { ...view },
        blocked: false,
        // The form depends on the opinion, which may be another one now.
        ...(this.#draftBinding && { form: undefined }),
      });
    } catch (error) {
      if (!isOutdated() && !isQuiet) this.#deps.reportFailure(error);
    }
  }

  /** Loads what the comment form asks for. Returns whether it can be shown. */
  async openForm(): Promise<boolean> {
    const { form, blocked } = this.#snapshot;
    if (form) return true;
    if (!this.active || blocked) return false;
    try {
      const loaded = await this.#deps.adapter.readForm(this.#abort.signal);
      if (!this.active) return false;
      // What was written for another form or opinion does not fit this one.
      const { attitude = 'none' } = this.#snapshot.view ?? {};
      const bound = this.#draftBinding;
      const fits = !bound || (bound.formId === loaded.formId && bound.attitude === attitude);
      this.#draftBinding = undefined;
      this.#publish({ form: loaded, ...(!fits && { conflictDraft: undefined }) });
      return true;
    } catch (error) {
      if (this.active) this.#deps.reportFailure(error);
      return false;
    }
  }

  /** Stores the opinion, or removes it if it is the stored one. Returns false if nothing was sent. */
  selectAttitude(
    attitude: Opinion,
    subject: FeedbackSubject = 'turn',
    onResult?: (isSaved: boolean) => void,
  ): boolean {
    const { scene, track } = this.#deps;
    const { view, blocked, saving } = this.#snapshot;
    if (!this.active || scene !== 'RESULT' || blocked || saving) return false;
    const previous = view?.attitude;
    const isCancel = previous === attitude;
    const next: Attitude = isCancel ? 'none' : attitude;
    track(describeClick({ attitude, subject, previous, isCancel }));
    return this.write({ attitude: next }, false, {
      action: `${subject === 'turn' ? 'attitude' : 'artifact'}_${isCancel ? 'cancel' : attitude}`,
      retriesConflict: subject === 'turn',
      onResult,
    });
  }

  /** Sends a change. Returns false if another one is on its way, so that nothing was sent. */
  write(change: Change, requireView: boolean, options: WriteOptions): boolean {
    const { view, blocked, saving } = this.#snapshot;
    if ((requireView && !view) || blocked || saving || !this.active) return false;
    const expectedRevision = view?.revision ?? 0;
    const signature = JSON.stringify({ ...change, expectedRevision });
    const isRepeated = signature === this.#request?.signature;
    if (this.#isUnresolved && !isRepeated) return false;
    const requestId = isRepeated ? this.#request!.patch.requestId : this.#deps.createRequestId();
    this.#request = {
      signature,
      patch: { ...change, expectedRevision, requestId },
      ...(options.retriesConflict && { previousView: view ?? null }),
      action: options.action,
      onResult: options.onResult,
    };
    void this.#save(this.#request);
    return true;
  }

  async #save(request: WriteRequest): Promise<void> {
    this.#mutationVersion += 1;
    this.#isUnresolved = true;
    this.#publish({ saving: true });
    try {
      const { isSaved, view } = await this.#deps.adapter.write(
        request.patch,
        request.action,
        this.#abort.signal,
      );
      this.#isUnresolved = false;
      this.#request = undefined;
      if (!this.active) return;
      if (isSaved) {
        this.#publish({ view, saving: false, conflictDraft: undefined });
        request.onResult?.(true);
      } else this.#resolveConflict(request, view);
    } catch (error) {
      if (!this.active) return;
      const isRefused = this.#deps.isRefusal(error);
      this.#isUnresolved = !isRefused;
      this.#publish({ saving: false, blocked: isRefused });
      this.#deps.reportFailure(error);
      request.onResult?.(false);
      // The refusal says that the page does not know the stored opinion.
      if (isRefused) void this.loadState({ isQuiet: true });
    }
  }

  #resolveConflict(request: WriteRequest, view: AnswerFeedbackView): void {
    const { previousView, action, onResult, patch } = request;
    const { expectedRevision: _revision, requestId: _id, ...change } = patch;
    this.#publish({ view, saving: false });
    if (previousView !== undefined) {
      // A click means the same whatever was stored, and is done if it is stored already.
      const isDone = view.attitude === change.attitude;
      if (isDone || !this.write(change, false, { action, onResult })) onResult?.(isDone);
      return;
    }
    this.#publish({ conflictDraft: change });
    onResult?.(false);
  }

  #publish(change: Partial<FeedbackSnapshot>): void {
    this.#snapshot = { ...this.#snapshot, ...change };
    this.#changed.emit();
  }
}

function describeClick({
  attitude,
  subject,
  previous,
  isCancel,
}: {
  attitude: Opinion;
  subject: FeedbackSubject;
  previous: Attitude | undefined;
  isCancel: boolean;
}): FeedbackEvent {
  if (isCancel) {
    const event_type = FEEDBACK_EVENTS.ATTITUDE_CANCEL_CLICK;
    return { event_type, feedback_target: subject, previous_attitude: previous };
  }
  if (subject === 'artifact') {
    return { event_type: FEEDBACK_EVENTS.ARTIFACT_ATTITUDE_CLICK, attitude };
  }
  const isLike = attitude === 'like';
  return {
    event_type: isLike
      ? FEEDBACK_EVENTS.ATTITUDE_LIKE_CLICK
      : FEEDBACK_EVENTS.ATTITUDE_DISLIKE_CLICK,
  };
}
